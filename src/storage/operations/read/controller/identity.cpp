// Which model a RAID controller is, what firmware it runs and how large it is.

#include "storage/operations/read/controller/publishers.hpp"
#include "storage/schema/controller_model.hpp"
#include "storage/schema/drive_map.hpp"

namespace Operations {

namespace {

using Core::as_flag;
using Core::as_number;
using Core::as_text;
using Core::bit;

constexpr std::uint64_t blocks_per_mib = 2048, kib_per_mib = 1024;

/// Whether the controller's firmware fills in the reply up to this member.
template <std::size_t Offset>
bool reaches(const Identify& i) {
  return i.dwFixedStructureLength > Offset;
}

bool has_stripe_limit(const Identify& i) { return i.dwMaximumSafeFullStripeSizeMB != 0; }

constexpr Core::Rule<Identify> raid_rules[] = {
    {names::ATTR_NAME_CONTROLLER_ZMR_MODE,
     [](const Identify& i) {
       return bit<&Identify::dwYetMoreControllerFlags, 5>(i) && bit<&Identify::bActiveROMStatus, 5>(i) &&
              i.bDaughterboardType == 0;
     }},
    {names::ATTR_NAME_MAX_SAFE_FULL_STRIPE_SIZE,
     [](const Identify& i) { return i.dwMaximumSafeFullStripeSizeMB * blocks_per_mib; }, has_stripe_limit},
    {names::ATTR_NAME_MAX_SAFE_FULL_STRIPE_SIZE_KB,
     [](const Identify& i) { return i.dwMaximumSafeFullStripeSizeMB * kib_per_mib; }, has_stripe_limit},
    {names::ATTR_NAME_RAID_01_STRIPE_SIZE, as_number<&Identify::wMaximumRAID01StripeSize>},
    {names::ATTR_NAME_RAID_45_STRIPE_SIZE, as_number<&Identify::wMaximumRAID45StripeSize>},
    {names::ATTR_NAME_RAID_6_STRIPE_SIZE, as_number<&Identify::wMaximumRAID6StripeSize>},
    {names::ATTR_NAME_HAS_SWAPPED_CABLE_FLAGS,
     [](const Identify& i) { return (i.bSwappedCableFlags | i.bMoreSwappedCableFlags) != 0; }},
    {names::ATTR_NAME_CONTROLLER_MEMORY_SIZE,
     [](const Identify& i) { return i.wTotalAvailableMemorySize * blocks_per_mib; }},
    {names::ATTR_NAME_CONTROLLER_MEMORY_SIZE_KB,
     [](const Identify& i) { return i.wTotalAvailableMemorySize * kib_per_mib; }},
    {names::ATTR_NAME_REDUNDANT_PATHS_TO_SOME_DRIVES, as_flag<&Identify::dwYetMoreControllerFlags, 6>},
    {names::ATTR_NAME_REDUNDANT_PATHS_TO_ALL_DRIVES, as_flag<&Identify::dwYetMoreControllerFlags, 8>},
    {names::ATTR_NAME_MINIMUM_MEMORY_RAID, as_flag<&Identify::dwYetMoreControllerFlags, 5>},
    {names::ATTR_NAME_NCQ_SUPPORTED, as_flag<&Identify::dwYetMoreControllerFlags, 9>},
    {names::ATTR_NAME_ALTERNATE_MKA_CACHE_ALGORITHM, as_flag<&Identify::dwYetMoreControllerFlags, 10>},
    {names::ATTR_NAME_ALTERNATE_MKA_SURFACE_DELAY_ALGORITHM, as_flag<&Identify::dwYetMoreControllerFlags, 11>},
    {names::ATTR_NAME_ALTERNATE_MKA_PREFERRED_PATH_ALGORITHM, as_flag<&Identify::dwYetMoreControllerFlags, 12>},
    {names::ATTR_NAME_MULTI_PATH_SUPPORTED, as_flag<&Identify::dwYetMoreControllerFlags, 17>},
    {names::ATTR_NAME_RECOVERY_ROM_SUPPORTED, as_flag<&Identify::bActiveROMStatus, 4, false>},
    {names::ATTR_NAME_RECOVERY_ROM_ACTIVE_IMAGE,
     [](const Identify& i) { return Core::Choice{bit<&Identify::bActiveROMStatus, 0>(i) ? "B" : "A"}; },
     bit<&Identify::bActiveROMStatus, 4, false>},
    {names::ATTR_NAME_DRIVES_PER_PORT, [](const Identify& i) { return i.bDrivesPerBus == 0 ? 256 : i.bDrivesPerBus; }},
};

constexpr auto has_option_rom = bit<&Identify::pbFeaturesSupported, 19>;
constexpr Core::Rule<Identify> old_family_rules[] = {
    {names::ATTR_NAME_FIRMWARE_SUPPORTS_OSTRAVEL_HOTPLUG, as_flag<&Identify::pbFeaturesSupported, 16>},
    {names::ATTR_NAME_FIRMWARE_ENABLES_OSTRAVEL_HOTPLUG, as_flag<&Identify::pbFeaturesSupported, 17>},
    {names::ATTR_NAME_QUORTEL_BASE_SUPPORT, as_flag<&Identify::pbFeaturesSupported, 19>},
    {names::ATTR_NAME_QUORTEL_OPTION_ROM_FW_REVISION, as_text<&Identify::sOptionRomFWRev>, has_option_rom},
    {names::ATTR_NAME_QUORTEL_OPTION_ROM_FW_BUILD, as_number<&Identify::wOptionRomFWBuild>, has_option_rom},
    {names::ATTR_NAME_QUORTEL_ACCEL_PCI_INSTALLED, as_flag<&Identify::pbFeaturesSupported, 20>},
    {names::ATTR_NAME_QUORTEL_ACCEL_PCI_FUNCTIONAL, as_flag<&Identify::pbFeaturesSupported, 21>},
    {names::ATTR_NAME_QUORTEL_I2C_FUNCTIONAL, as_flag<&Identify::pbFeaturesSupported, 22>},
    {names::ATTR_NAME_QUORTEL_SAS_SUPPORTED, as_flag<&Identify::pbFeaturesSupported, 23>},
    {names::ATTR_NAME_QUORTEL_SAS_ENABLED, as_flag<&Identify::pbFeaturesSupported, 24>},
    {names::ATTR_NAME_QUORTEL_CACHE_SUPPORTED, as_flag<&Identify::pbFeaturesSupported, 25>},
    {names::ATTR_NAME_QUORTEL_CACHE_INSTALLED, as_flag<&Identify::pbFeaturesSupported, 26>},
};

constexpr Core::Code pcie_generations[] = {{1, "GEN1"}, {2, "GEN2"}, {3, "GEN3"}, {4, "GEN4"}};
constexpr Core::Rule<Identify> pcie_rules[] = {
    {names::ATTR_NAME_PCIE_GEN, Core::as_choice<&Identify::bPCIEGeneration, pcie_generations>},
    {names::ATTR_NAME_PCIE_WIDTH, as_number<&Identify::bPCIEWidth>,
     [](const Identify& i) {
       return i.bPCIEWidth != 0 && !Core::meaning_of(i.bPCIEGeneration, pcie_generations).empty();
     }},
};

/// The field for a tag holds the version then.
constexpr auto has_long_version = bit<&Identify::dwExtraControllerFlags, 29>;

std::string_view tag_of(const Identify& i) {
  return !has_long_version(i) && reaches<offsetof(Identify, sFWTag)>(i) ? trimmed(field_text(i.sFWTag)) : "";
}

std::string compile_stamp(const Identify& i) {
  std::string stamp(trimmed(field_text(i.sFirmwareCompileTimeStamp)));
  if (!stamp.empty() && !tag_of(i).empty()) stamp.append(" ").append(tag_of(i));
  return stamp;
}

std::string_view ddff_version(const Identify& i) {
  const std::string_view version(i.sDDFFVersion, sizeof i.sDDFFVersion);
  return version == "0101" || version == "0201"   ? "SAS_ONLY"
         : version == "0102" || version == "0202" ? "SAS_AND_SATA"
                                                  : "";
}

constexpr Core::Code checksum_states[] = {{0, "OK"}, {1, "NO_BOARD_ID"}, {2, "USING_BACKUP"}, {3, "FAILED"}};
constexpr Core::Rule<Identify> rules[] = {
    {names::ATTR_NAME_BOOT_VOLUME_SUPPORTED, as_flag<&Identify::dwYetMoreControllerFlags, 28>},
    {names::ATTR_NAME_FIRMWARE_BUILD, as_number<&Identify::wFirmwareBuildNumber>,
     [](const Identify& i) { return !has_long_version(i) && i.wFirmwareBuildNumber != 0; }},
    {names::ATTR_NAME_FIRMWARE_TAG, [](const Identify& i) { return tag_of(i); }},
    {names::ATTR_NAME_FIRMWARE_COMPILE_STAMP, [](const Identify& i) { return compile_stamp(i); },
     reaches<offsetof(Identify, sFirmwareCompileTimeStamp)>},
    {names::ATTR_NAME_HARDWARE_REVISION,
     [](const Identify& i) {
       const bool letter = i.cMarketingRevision >= 'A' && i.cMarketingRevision <= 'Z';
       return letter ? std::string(1, i.cMarketingRevision) : std::string(names::ATTR_VALUE_HARDWARE_REVISION_UNKNOWN);
     }},
    {names::ATTR_NAME_INACTIVE_FIRMWARE_REVISION, as_text<&Identify::sROMInactiveRev>},
    {names::ATTR_NAME_FIRMWARE_PART_NUMBER, Core::as_trimmed_text<&Identify::sPartNumber>,
     reaches<offsetof(Identify, sPartNumber)>},
    {names::ATTR_NAME_CPLD_REVISION, as_number<&Identify::bCPLDRevision>},
    {names::ATTR_NAME_CPU_REVISION, as_number<&Identify::bCPURev>},
    {names::ATTR_NAME_DDFF_VERSION, [](const Identify& i) { return Core::Choice{ddff_version(i)}; }},
};

bool tells_product(const Identify& i) { return i.dwTotalStructureLength > offsetof(Identify, sProductID); }
constexpr Core::Rule<Identify> product_rules[] = {
    {names::ATTR_NAME_CONTROLLER_VENDOR_ID, as_text<&Identify::sVendorID>, tells_product},
    {names::ATTR_NAME_CONTROLLER_PRODUCT_ID, as_text<&Identify::sProductID>, tells_product},
    {names::ATTR_NAME_FAMILY_ID, as_text<&Identify::sFamilyID>, names::ATTR_NAME_FAMILY_ID_SUPPORTED},
    {names::ATTR_NAME_HARDWARE_REVISION_MINOR, as_number<&Identify::bMarketingRevisionMinor>,
     names::ATTR_NAME_CONTROLLER_SUPPORTS_MARKETING_REV_MINOR_FIELD},
};

/// One that is present and external counts once.
std::size_t drive_count(const ControllerReplies& replies) {
  using Schema::driveMap;
  const std::uint16_t units = replies.controller.maxPhysicalUnits();
  auto drives = driveMap<&Identify::pbBigDrivePresentMap, &Identify::wOffsetToExtendedDrivePresentMap>(
      replies.identifyReply, units);
  drives |= driveMap<&Identify::pbBigExternalDriveMap, &Identify::wOffsetToExtendedExternalDriveMap>(
      replies.identifyReply, units);
  return drives.size();
}

void publish_raid_info(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  const Identify& identify = replies.identify;
  Core::publish(controller, identify, raid_rules);
  controller.Publish(names::ATTR_NAME_LOGICAL_DRIVE_COUNT, replies.logicalDriveCount());
  const auto limit = [](std::uint16_t told, std::uint16_t otherwise) { return told != 0 ? told : otherwise; };
  controller.Publish(names::ATTR_NAME_MAX_DRIVES_PER_ARRAY,
                     limit(identify.wMaximumPhysicalDrivesPerLogicalUnit, controller.maxPhysicalUnits()));
  controller.Publish(names::ATTR_NAME_MAX_LOGICAL_VOLUMES,
                     limit(identify.wMaximumLogicalDevicesSupported, controller.maxLogicalUnits()));

  const bool ostravel = replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_OSTRAVEL});
  if (ostravel || replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_QUORTEL,
                                      names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL}))
    Core::publish(controller, identify, old_family_rules);
  controller.PublishFlag(names::ATTR_NAME_HOTPLUG_SUPPORTED,
                         !ostravel || bit<&Identify::pbFeaturesSupported, 17>(identify));
}

/// One family leaves out the point: "0150" is version 1.50, and "1502" is 15.02.
std::string firmware_version(const ControllerReplies& replies, std::string_view version) {
  std::string digits(trimmed(version));
  if (digits.size() != 4 || digits.find('.') != digits.npos ||
      !replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MKA_GORVEL}))
    return std::string(version);
  digits.insert(2, ".");
  return digits.starts_with('0') ? digits.substr(1) : digits;
}

const Schema::ControllerModel* model_of(const Core::AttributeSource& controller) {
  return Schema::controllerModel(controller.getValueFor(names::ATTR_NAME_CONTROLLER_NAME));
}

/// A controller that no table names is called by what it tells of itself.
std::string marketing_name(const Core::AttributeSource& controller) {
  if (const Schema::ControllerModel* const model = model_of(controller)) return std::string(model->marketingName);
  std::string name;
  for (const std::string_view part :
       {names::ATTR_NAME_CONTROLLER_VENDOR_ID, names::ATTR_NAME_FAMILY_ID, names::ATTR_NAME_CONTROLLER_PRODUCT_ID})
    if (const std::string_view text = trimmed(controller.getValueFor(part)); !text.empty())
      name.append(name.empty() ? "" : " ").append(text);
  return name.empty() ? "Kestro Array" : name;
}

}  // namespace

void publishModelInfo(Schema::ArrayController& controller) {
  const Schema::ControllerModel* const model = model_of(controller);
  controller.Publish(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY,
                     model ? model->family : names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_UNKNOWN);
  controller.Publish(names::ATTR_NAME_CONTROLLER_OEM_ID,
                     model ? model->oemId : names::ATTR_VALUE_CONTROLLER_OEM_ID_PMC);
  controller.PublishChoice(names::ATTR_NAME_ADAPTER_TYPE, !model                  ? "GENERIC_ARRAY_CONTROLLER"
                                                          : model->hostBusAdapter ? "KESTRO_HBA"
                                                                                  : "KESTRO_ARRAY");
}

void publishFirmwareVersion(const ControllerReplies& replies) {
  const Identify& identify = replies.identify;
  const std::string_view running =
      has_long_version(identify) ? trimmed(field_text(identify.sFWTag)) : field_text(identify.sRAMFirmwareRev);
  replies.controller.Publish(names::ATTR_NAME_FIRMWARE_VERSION, firmware_version(replies, running));
  // Older controllers tell what waits in four characters, which can't be compared with a long version.
  const bool from_rom = !reaches<offsetof(Identify, sPendingFirmwareVersion)>(identify);
  if (from_rom && has_long_version(identify)) return;
  const std::string_view pending =
      from_rom ? field_text(identify.sROMFirmwareRev) : field_text(identify.sPendingFirmwareVersion);
  replies.controller.Publish(names::ATTR_NAME_FIRMWARE_VERSION_PENDING, firmware_version(replies, trimmed(pending)));
  replies.controller.PublishFlag(names::ATTR_NAME_FIRMWARE_VERSION_PENDING_FROM_ROM, from_rom);
}

void publishIdentifyInfo(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  controller.InitializeSupport(replies.identify, replies.senseFeature, replies.senseFeatureSupported);
  controller.Publish(names::ATTR_NAME_PHYSICAL_DRIVE_COUNT, drive_count(replies));
  if (controller.support.isKestroArrayMode) publish_raid_info(replies);
  publishEncryptionInfo(replies);
  if (replies.isOfFamily(newFamilies) || replies.isOfFamily({names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MIRVOSTAN}))
    Core::publish(controller, replies.identify, pcie_rules);
  controller.Clear(names::ATTR_NAME_FIRMWARE_BUILD);
  Core::publish(controller, replies.identify, rules);
  controller.PublishFlag(names::ATTR_NAME_IS_KIRN_SUPPORTED,
                         bit<&Identify::dwEvenMoreControllerFlags, 7>(replies.known));
  if (replies.knows(offsetof(Identify, dwEvenMoreControllerFlags)))
    controller.PublishChoice(names::ATTR_NAME_NVRAM_CHECKSUM_STATUS,
                             Core::meaning_of(replies.identify.dwEvenMoreControllerFlags & 3, checksum_states));
}

void publishProductInfo(const ControllerReplies& replies) {
  Core::publish(replies.controller, replies.identify, product_rules);
  replies.controller.Publish(names::ATTR_NAME_MARKETING_NAME, marketing_name(replies.controller));
}

}  // namespace Operations
