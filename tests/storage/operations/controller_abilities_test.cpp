// What a RAID controller can do with its drives, arrays and logical drives, as it tells itself.
#include "storage/core/capability_mask.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;

/// A controller that passes its drives on instead of making arrays of them.
void passes_on(KestroArray& c) { identity(c).bCurrentControllerMode = 1; }

/// A controller that is too old for the last words of flags.
void is_old(KestroArray& c) { identity(c).dwFixedStructureLength = 286; }

// Makes a setup step that adds a feature page cut to length, and then runs more if there is one.
// The length doesn't count the page header, so 0 still leaves a page that is present but tells
// nothing. As the captures are copies, the step can outlive the arguments.
template <class Page>
Told with(Page page, std::size_t length = sizeof(Page) - sizeof page.PageHeader, const Told& more = {}) {
  return [=](KestroArray& c) {
    add(c, page, length);
    if (more) more(c);
  };
}

// The same page is offered in three lengths to show that a flag counts only if the page reaches
// it. With 2 bytes the parity abilities are there, while roaming spares and RAID 60 are still
// FALSE.
TEST(ControllerAbilities, TellWhichArraysItMakes) {
  using Page = payload::SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1;
  // With the bits set throughout, a FALSE below can come only from the cut and not from the page's
  // contents.
  const Page everything{{}, 0xFF, 0xFF, 0xFF, {}, 0xFFFFFFFF};
  // The codes test both edges of a range: 0xBF is still outside, 0xC0 and 0xC9 are inside, and
  // 0xCA is outside again.
  const auto double_parity = [](std::uint8_t code) {
    return [=](KestroArray& c) { identity(c).bRAID6Support = code; };
  };
  // Needs flags in several words at once. The extra flags are ORed in, so bits that were set
  // before stay.
  const auto splits_mirrors = [](KestroArray& c) {
    identity(c).pbFeaturesSupported[0] = 1 << 6;
    identity(c).pbFeaturesSupported[4] = 1 << 6;
    identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 24;
    identity(c).wMinParityStripSize = 16;
  };
  check({
      {with(everything, 0), {{ATTR_NAME_MPG_SUPPORTED, "FALSE"}, {ATTR_NAME_PARITY_RAID_SUPPORTED, "FALSE"}}},
      {with(everything, 2),
       {{ATTR_NAME_MPG_SUPPORTED, "TRUE"},
        {ATTR_NAME_4K_RAID_SUPPORTED, "TRUE"},
        {ATTR_NAME_ROAMING_SPARES_SUPPORTED, "FALSE"},
        {ATTR_NAME_RAID_60_SUPPORTED, "FALSE"}}},
      {with(everything),
       {{ATTR_NAME_ROAMING_SPARES_SUPPORTED, "TRUE"},
        {ATTR_NAME_NWAY_MIRRORING_SUPPORTED, "TRUE"},
        {ATTR_NAME_NWAY_MIRRORING_ENABLED, "TRUE"},
        {ATTR_NAME_MIN_RAID_0_1_STRIP_SIZE, "0"}}},
      {[](KestroArray& c) { identity(c).pbFeaturesSupported[5] = 1; },
       {{ATTR_NAME_NWAY_MIRRORING_SUPPORTED, "TRUE"}, {ATTR_NAME_NWAY_MIRRORING_ENABLED, "FALSE"}}},
      {splits_mirrors,
       {{ATTR_NAME_SPLIT_MIRROR_SUPPORTED, "TRUE"},
        {ATTR_NAME_ONLINE_SPLIT_MIRROR_SUPPORTED, "TRUE"},
        {ATTR_NAME_PARITY_RAID_SUPPORTED, "TRUE"},
        {ATTR_NAME_4K_RAID_SUPPORTED, "FALSE"},
        {ATTR_NAME_MIN_PARITY_STRIP_SIZE, "16"}}},
      {[&](KestroArray& c) {  // a driver makes its arrays, and none with parity
         // Starts from the abilities of the case before, then shortens the structure and sets the
         // flags of a driver that makes the arrays. The abilities have to vanish although the bits
         // for them are still set.
         splits_mirrors(c);
         is_old(c);
         identity(c).dwYetMoreControllerFlags = 1 << 20 | 1 << 26 | 1;
       },
       {{ATTR_NAME_SPLIT_MIRROR_SUPPORTED, "FALSE"},
        {ATTR_NAME_ONLINE_SPLIT_MIRROR_SUPPORTED, "FALSE"},
        {ATTR_NAME_PARITY_RAID_SUPPORTED, "FALSE"},
        {ATTR_NAME_MIN_PARITY_STRIP_SIZE, ""}}},
      {double_parity(0xBF), {{ATTR_NAME_IS_QRV_SUPPORTED, "FALSE"}}},
      {double_parity(0xC0), {{ATTR_NAME_IS_QRV_SUPPORTED, "TRUE"}}},
      {double_parity(0xC9), {{ATTR_NAME_INCONSISTENCY_REPAIR_POLICY_SUPPORTED, "TRUE"}}},
      {double_parity(0xCA), {{ATTR_NAME_IS_QRV_SUPPORTED, "FALSE"}}},
  });
}

// An ability that no longer applies has to lose its value on a refresh instead of keeping the old
// one or turning FALSE. The last line shows that this is no clean sweep: clearing the
// configuration remains possible without arrays.
TEST(ControllerAbilities, ThatNeedArraysAreForgottenWhenItPassesItsDrivesOn) {
  const Machine machine{"controller"};
  const auto root = read(machine, with(payload::SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1{.bFlags = 3, .bFlags2 = 1 << 5}));
  Core::Device& controller = *root->children().front();
  EXPECT_EQ(value_of(controller, ATTR_NAME_4K_RAID_SUPPORTED), "TRUE");
  // Changes the simulated controller behind the back of the device that was read, which learns of
  // it only through Refresh.
  passes_on(machine->device<KestroArray>("controller"));
  controller.Refresh();
  EXPECT_EQ(value_of(controller, ATTR_NAME_4K_RAID_SUPPORTED), "");
  EXPECT_EQ(value_of(controller, ATTR_NAME_MPG_SUPPORTED), "");
  EXPECT_EQ(value_of(controller, ATTR_NAME_CLEAR_CONTROLLER_CONFIG_SUPPORTED), "TRUE");
}

// Erasing is told in two ways, by a flag of the identity and by a page of its own. With the flag 1
// << 11 alone it works on RAID but not on HBA, and nothing is said about locks.
TEST(ControllerAbilities, TellHowItErasesDrives) {
  using Page = payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1;
  using Erasure = payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_2_ERASE;
  // Sets the general flag for sanitizing, without the page that tells the details.
  const auto sanitizes = with(Page{.bFlags1 = 1 << 2});
  // The three bytes after the header tell different things. The first, 0b010, allows HBA but not
  // RAID. With a length of 1 the other two are cut off, so mixed mode has no value and the freeze
  // lock is FALSE.
  const auto erases = [&](std::size_t length) { return with(Erasure{{}, 0b010, 0b101, 1}, length, sanitizes); };
  check({
      {[](KestroArray& c) { identity(c).dwExtraControllerFlags = 1 << 11; },
       {{ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED, "TRUE"},
        {ATTR_NAME_LOGICAL_DRIVE_ERASE_SUPPORTED, "TRUE"},
        {ATTR_NAME_DRIVE_ERASE_ON_RAID, "TRUE"},
        {ATTR_NAME_DRIVE_ERASE_ON_HBA, "FALSE"},
        {ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED, ""}}},
      {[](KestroArray& c) { identity(c).dwExtraControllerFlags = 1 << 6; },
       {{ATTR_NAME_LOGICAL_DRIVE_ERASE_SUPPORTED, "FALSE"}}},
      {is_old, {{ATTR_NAME_LOGICAL_DRIVE_ERASE_SUPPORTED, "FALSE"}}},
      {erases(3),
       {{ATTR_NAME_DRIVE_ERASE_ON_RAID, "FALSE"},
        {ATTR_NAME_DRIVE_ERASE_ON_HBA, "TRUE"},
        {ATTR_NAME_SANITIZE_ON_MIXED, "TRUE"},
        {ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED, "TRUE"},
        {ATTR_NAME_SANITIZE_LOCK_ANTIFREEZE_SUPPORTED, "TRUE"}}},
      {erases(1),
       {{ATTR_NAME_DRIVE_ERASE_ON_HBA, "TRUE"},
        {ATTR_NAME_SANITIZE_ON_MIXED, ""},
        {ATTR_NAME_SANITIZE_LOCK_FREEZE_SUPPORTED, "FALSE"}}},
      {with(Erasure{}, 0,
            [&](KestroArray& c) {
              // The erase page is there but has length 0. Its mere presence keeps sanitizing TRUE
              // for a controller that passes its drives on, while where erasing works remains
              // untold.
              sanitizes(c);
              passes_on(c);
            }),
       {{ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED, "TRUE"}, {ATTR_NAME_DRIVE_ERASE_ON_HBA, ""}}},
      {[&](KestroArray& c) {
         // The same controller without the erase page: now sanitizing has no value at all.
         sanitizes(c);
         passes_on(c);
       },
       {{ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED, ""}, {ATTR_NAME_BMIC_SENSOR_SUPPORTED, "FALSE"}}},
  });
  // A static switch shared by the tests of this program. While it is off, neither the page nor the
  // identity flag can make sanitizing TRUE.
  Mask::m_SanitizeSupport = false;
  check({{sanitizes, {{ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED, "FALSE"}}},
         {[](KestroArray& c) { identity(c).dwExtraControllerFlags = 1 << 11; },
          {{ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED, "FALSE"}}}});
  // Has to be set back, or later tests in the same process would see sanitizing switched off.
  Mask::m_SanitizeSupport = true;
}

// The one maker's controller gets TRUE for the rapid setup of all RAID levels when the page ends
// after one byte. A full page speaks for itself, and its zero bits give FALSE even there.
TEST(ControllerAbilities, TellHowItSetsUpAndRebuildsLogicalDrives) {
  using Page = payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1;
  const std::string_view one_maker = "pci=9005:028F:1137:01A1";
  // Two bits of one byte, so a page length of 1 is enough to carry both rapid initialization and
  // its enhanced form.
  const Page page{.bFlags1 = 0b100010};
  check({
      {with(page, 1),
       {{ATTR_NAME_RAPID_PARITY_INITIALIZATION_SUPPORTED, "TRUE"},
        {ATTR_NAME_ENHANCED_RPI_SUPPORTED, "TRUE"},
        {ATTR_NAME_ALL_RAID_RPI_SUPPORTED, "FALSE"},
        {ATTR_NAME_REBUILD_PRIORITY, "RAPID_HIGH"}}},
      {with(page, 1), {{ATTR_NAME_ALL_RAID_RPI_SUPPORTED, "TRUE"}}, one_maker},
      {with(page), {{ATTR_NAME_ALL_RAID_RPI_SUPPORTED, "FALSE"}}, one_maker},
  });
}

TEST(ControllerAbilities, TellOfItsFirmware) {
  using Page = payload::SENSE_FEATURE_PAGE_C_MISC_SUB_PAGE_1;
  using IoPage = payload::SENSE_FEATURE_PAGE_8_IO_SUB_PAGE_1;
  // Flags are spread over several bytes so that the lengths 2, 4 and 8 uncover them step by step:
  // signed firmware is told from 2, the family name counts from 4, and the persistent event log is
  // found with 8.
  const Page page{.bFlags2 = 0x21, .bFlags3 = 2, .bFlags4 = 1};
  // The name is in the identity from the start, but it is told only if the page is long enough to
  // vouch for it.
  const auto named = [](KestroArray& c) { identity(c).sFamilyID[0] = 'F'; };
  // The older way to tell of the bypass, by a flag of the identity instead of a page.
  const auto bypasses = [](KestroArray& c) { identity(c).dwEvenMoreControllerFlags = 1 << 17; };
  check({
      {with(page, 2, named),
       {{ATTR_NAME_SIGNED_FIRMWARE_REQUIRED, "TRUE"},
        {ATTR_NAME_VOD_ENABLED, "TRUE"},
        {ATTR_NAME_QUEUE_DEPTH, "AUTOMATIC"},
        {ATTR_NAME_FAMILY_ID, ""}}},
      {with(page, 4, named), {{ATTR_NAME_FAMILY_ID, "F"}, {ATTR_NAME_PERSISTENT_EVENT_LOG_SUPPORTED, "FALSE"}}},
      {with(page, 8, passes_on),
       {{ATTR_NAME_PERSISTENT_EVENT_LOG_SUPPORTED, "TRUE"},
        {ATTR_NAME_VOD_SUPPORTED, ""},
        {ATTR_NAME_IO_BYPASS_SUPPORTED, ""}}},
      {{}, {{ATTR_NAME_VOD_SUPPORTED, "FALSE"}, {ATTR_NAME_SIGNED_FIRMWARE_REQUIRED, ""}}},
      {{}, {{ATTR_NAME_VOD_SUPPORTED, "TRUE"}, {ATTR_NAME_VOD_ENABLED, "TRUE"}}, "pci=103C:0001:103C:3223"},
      {bypasses, {{ATTR_NAME_IO_BYPASS_SUPPORTED, "TRUE"}}},
  });
  // Off, this static switch silences the identity flag but not the page, so the second case is
  // still TRUE.
  Mask::m_KestroPathSupport = false;
  check({{bypasses, {{ATTR_NAME_IO_BYPASS_SUPPORTED, "FALSE"}}},
         {with(IoPage{.bFlags = 2}), {{ATTR_NAME_IO_BYPASS_SUPPORTED, "TRUE"}}}});
  // Put back for the tests that follow in the same process.
  Mask::m_KestroPathSupport = true;
}

TEST(ControllerAbilities, TellHowItsDrivesUseTheirWriteCaches) {
  using Drives = payload::SENSE_FEATURE_PAGE_6_DRIVE_SUB_PAGE_1;
  using Nvme = payload::SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1;
  // The flag for enabled caches is set in both uses, but with no logical drive the answer is
  // DISABLED nevertheless. So the count of logical drives has to be part of the setup.
  const auto one_setting = [](std::uint8_t logical_drives) {
    return [=](KestroArray& c) {
      identity(c).bConfiguredLogicalDrives = logical_drives;
      c.tells<payload::CONTROLLER_PARAMETERS>(parameters).bDriveConfigurationFlags = 1;
    };
  };
  // Here the caches have a policy per kind of drive instead of one setting, so the general
  // attribute has no value.
  const auto by_kind = [](bool by_port) {
    return with(Drives{.bFlags2 = 1 << 3}, 3, [=](KestroArray& c) {
      // Two bits hold the policy for each state of a drive, lowest first: configured,
      // unconfigured, HBA. 0x24 is 0b100100 and so means default, enable, disable. 0x3F has 3
      // throughout, which is unchanged for configured drives and default for the other two.
      auto& policies = c.tells<payload::CONTROLLER_PARAMETERS>(parameters).bDriveWriteCachePolicy;
      policies[0] = 0x3F;
      policies[3] = policies[5] = 0x24;
      c.tells<payload::SUBSYSTEM_PARAMETERS>(subsystem).additionalInternalPortInfo[0].bConnModeSupport = 7;
      // Without this flag the connection modes of the port set above don't count, and the policies
      // for unconfigured and HBA drives have no value.
      if (by_port) identity(c).dwExtraControllerFlags = identity(c).dwExtraControllerFlags | 1 << 12;
    });
  };
  check({
      {one_setting(1), {{ATTR_NAME_DRIVE_WRITE_CACHE, "ENABLED"}, {ATTR_NAME_DWC_POLICY_SUPPORTS_SAS, ""}}},
      {one_setting(0), {{ATTR_NAME_DRIVE_WRITE_CACHE, "DISABLED"}}},
      {by_kind(false),
       {{ATTR_NAME_DRIVE_WRITE_CACHE, ""},
        {ATTR_NAME_DWC_POLICY_SUPPORTS_CONFIGURED, "TRUE"},
        {ATTR_NAME_DWC_POLICY_SUPPORTS_HBA, "FALSE"},
        {"ATTR_NAME_DWC_POLICY_SAS_HDD_CONFIGURED", ATTR_VALUE_DWC_POLICY_DWC_UNCHANGED},
        {"ATTR_NAME_DWC_POLICY_SAS_HDD_UNCONFIGURED", ""}}},
      {[&](KestroArray& c) {
         // The policies for NVMe drives need this additional page. The next case has the same
         // policies without it and gets none for them.
         by_kind(true)(c);
         add<Nvme>(c, {.bNVMeFlags = 3});
       },
       {{"ATTR_NAME_DWC_POLICY_SAS_HDD_UNCONFIGURED", ATTR_VALUE_DWC_POLICY_DWC_DEFAULT},
        {"ATTR_NAME_DWC_POLICY_SAS_HDD_HBA", ATTR_VALUE_DWC_POLICY_DWC_DEFAULT},
        {"ATTR_NAME_DWC_POLICY_NVME_SSD_CONFIGURED", ATTR_VALUE_DWC_POLICY_DWC_DEFAULT},
        {"ATTR_NAME_DWC_POLICY_NVME_SSD_UNCONFIGURED", ATTR_VALUE_DWC_POLICY_DWC_ENABLE},
        {"ATTR_NAME_DWC_POLICY_NVME_SSD_HBA", ATTR_VALUE_DWC_POLICY_DWC_DISABLE}}},
      {by_kind(true),
       {{ATTR_NAME_DWC_POLICY_SATA_SSD_UNCONFIGURED, ATTR_VALUE_DWC_POLICY_DWC_ENABLE},
        {ATTR_NAME_DWC_POLICY_SUPPORTS_NVME, "FALSE"},
        {"ATTR_NAME_DWC_POLICY_NVME_SSD_HBA", ""}}},
  });
}

}  // namespace
