// What a RAID controller is and how it is, as a read of it tells.
#include "storage/core/capability_mask.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/schema/array_controller.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Fault;

// Simulated controllers are given answers here, the machine is read, and the attributes of the
// root's first child are compared with what those answers should yield. Many tests hand check a
// table whose rows give a change to the answers, the attributes expected and, where needed, words
// that describe another machine. The others build a Machine themselves in order to count logged
// commands, disturb some of them or read one controller repeatedly. Answers and faults must be in
// place before the read that is to meet them, so the order of setup, read and comparison matters.
std::vector<unsigned> opcodes(const Machine& machine, std::size_t from = 0) {
  std::vector<unsigned> found;
  for (const auto& passage : machine->traffic.log()) found.push_back(passage.block.at(6));
  found.erase(found.begin(), found.begin() + static_cast<std::ptrdiff_t>(from));
  return found;
}

// Clears the whole field first, so nothing of an earlier, longer text remains, then copies at most
// Width characters. A text as long as the field leaves no terminating zero, and a longer one is
// cut without notice.
template <std::size_t Width>
void put(char (&field)[Width], std::string_view text) {
  std::ranges::fill(field, '\0');
  text.copy(field, Width);
}

// The comparison covers order as well as content: a command that the first read adds, repeats or
// moves makes it fail.
TEST(ControllerIdentity, IsAskedForOnce) {
  const Machine machine{"controller"};
  const auto root = read(machine);
  // opcodes takes byte 6 of every command block. These two requests hold 0 there, so they appear
  // as the two zeros that end the expected list.
  constexpr unsigned list_of_devices = 0, list_of_volumes = 0;  // no controller commands
  EXPECT_EQ(opcodes(machine), (std::vector<unsigned>{identify, subsystem, cache, parameters, surface_analysis,
                                                     idle_checks, sensors, list_of_devices, list_of_volumes}));
  auto& controller = machine->device<KestroArray>("controller");
  EXPECT_EQ(controller.disk_searches, 1);
  Core::DeviceOperation search(OPERATION_WRITE_BUS_RESCAN_TYPE);
  // Discovery is turned off first and on second, with a refresh after each. The count may go from
  // 1 to 2 over both, so just one of the two refreshes searches for disks.
  for (const std::string_view type :
       {ATTR_VALUE_BUS_RESCAN_TYPE_DISCOVERY_DISABLED, ATTR_VALUE_BUS_RESCAN_TYPE_ALL_ENABLED}) {
    search.SetArgument(ATTR_NAME_BUS_RESCAN_TYPE, type);
    EXPECT_TRUE(root->perform(search));
    root->children().front()->Refresh();
  }
  EXPECT_EQ(controller.disk_searches, 2);
}

// A failed read must not wipe what an earlier one learned: the version stays 5.00 while status and
// state report the lost communication. The next refresh that gets an answer has to clear both
// again.
TEST(ControllerIdentity, IsKeptAndNotTrustedWhileTheControllerDoesNotAnswer) {
  const Machine machine{"controller firmware=5.00"};
  const auto root = read(machine);
  Core::Device& controller = *root->children().front();
  const auto expect = [&](std::string_view version, std::string_view status, std::string_view state) {
    EXPECT_EQ(controller.getValueFor(ATTR_NAME_FIRMWARE_VERSION), version);
    EXPECT_EQ(value_of(controller, ATTR_NAME_STATUS), status);
    EXPECT_EQ(value_of(controller, ATTR_NAME_CONTROLLER_STATE), state);
  };
  expect("5.00", "OK", "");
  // It takes two faults to fail one refresh, because a failed command is sent once more. The first
  // refresh uses up both and the second one finds the controller answering; a single fault would
  // be hidden by the repeat.
  machine->traffic.disturb(Fault::failed, simulator::bmic(identify), 2);
  EXPECT_FALSE(controller.Refresh().front());
  expect("5.00", "NOT_OK", "CONTROLLER_COMMUNICATION_ERROR");
  controller.Refresh();
  expect("5.00", "OK", "");
}

TEST(ControllerIdentity, IsReadWithoutHarmFromNonsense) {
  const Machine machine{"controller"};
  const auto root = read(machine);
  // Each pass asks for one more nonsense answer than the last, so garbage can reach later steps of
  // the refresh. The machine and its devices stay the same, so a refresh also starts from whatever
  // the previous garbage left behind. The values read don't matter here, only that Refresh comes
  // back with a result.
  for (unsigned commands = 1; commands <= 50; ++commands) {
    machine->traffic.disturb(Fault::nonsense, simulator::any_command(), commands);
    EXPECT_FALSE(root->children().front()->Refresh().empty());
  }
}

TEST(ControllerIdentity, NamesItsFirmware) {
  const auto older = [](std::uint32_t length) {  // the version stands in a field for four characters
    return [=](KestroArray& c) {
      // With these flags cleared the build number is told apart from the version: 17 is expected
      // at length 456, whereas the first row also sets 17 but keeps the flags and expects no
      // build.
      identity(c).dwExtraControllerFlags = 0;
      // The length decides which later fields count, and 455 and 456 sit on either side of a
      // limit: at 455 a pending 5.10 is expected with the mark that it comes from the ROM.
      identity(c).dwFixedStructureLength = length;
      identity(c).wFirmwareBuildNumber = 17;
      // The outer blanks must not show. At length 325 the stamp is "Jan 01 2020", at 456 the
      // version follows it as "Jan 01 2020 5.00", and at 244 no stamp is expected.
      put(identity(c).sFirmwareCompileTimeStamp, " Jan 01 2020 ");
    };
  };
  // In the rows with a pci identity, four digits get a point after the second and lose a leading
  // zero: 0150 becomes 1.50 and 1502 becomes 15.02. A version that already has its point, 1.70,
  // stays as it is. So does 150, whose fourth character is the blank that pads the field.
  check({
      {[](KestroArray& c) { identity(c).wFirmwareBuildNumber = 17; },
       {{ATTR_NAME_FIRMWARE_VERSION, "5.00-123"},
        {ATTR_NAME_FIRMWARE_VERSION_PENDING, "5.10"},
        {ATTR_NAME_FIRMWARE_VERSION_PENDING_FROM_ROM, "FALSE"},
        {ATTR_NAME_FIRMWARE_BUILD, ""},
        {ATTR_NAME_FIRMWARE_TAG, ""}},
       "firmware=5.00-123 pending=5.10"},
      {older(456),
       {{ATTR_NAME_FIRMWARE_VERSION, "5.00"},
        {ATTR_NAME_FIRMWARE_VERSION_PENDING, ""},
        {ATTR_NAME_FIRMWARE_BUILD, "17"},
        {ATTR_NAME_FIRMWARE_COMPILE_STAMP, "Jan 01 2020 5.00"}}},
      {older(455),
       {{ATTR_NAME_FIRMWARE_VERSION_PENDING, "5.10"}, {ATTR_NAME_FIRMWARE_VERSION_PENDING_FROM_ROM, "TRUE"}},
       "pending=5.10"},
      {[](KestroArray& c) { identity(c).dwFixedStructureLength = 455; },  // four characters can't match its version
       {{ATTR_NAME_FIRMWARE_VERSION, "5.00-123"}, {ATTR_NAME_FIRMWARE_VERSION_PENDING, ""}},
       "firmware=5.00-123 pending=5.10"},
      {older(325),
       {{ATTR_NAME_FIRMWARE_VERSION_PENDING, "5.10"},
        {ATTR_NAME_FIRMWARE_TAG, ""},
        {ATTR_NAME_FIRMWARE_COMPILE_STAMP, "Jan 01 2020"}},
       "pending=5.10"},
      {older(244), {{ATTR_NAME_FIRMWARE_COMPILE_STAMP, ""}}},
      {{},
       {{ATTR_NAME_FIRMWARE_VERSION, "1.50"}, {ATTR_NAME_FIRMWARE_VERSION_PENDING, "15.02"}},
       "pci=103C:0001:103C:3233 firmware=0150 pending=1502"},
      {{}, {{ATTR_NAME_FIRMWARE_VERSION_PENDING, "1.70"}}, "pci=103C:0001:103C:3233 pending=1.70"},
      {older(244),
       {{ATTR_NAME_FIRMWARE_VERSION, "1.50"}, {ATTR_NAME_FIRMWARE_VERSION_PENDING, "15.02"}},
       "pci=103C:0001:103C:3233 firmware=0150 pending=1502"},
      {older(244), {{ATTR_NAME_FIRMWARE_VERSION, "15.02"}}, "pci=103C:0001:103C:3233 firmware=1502"},
      {older(244), {{ATTR_NAME_FIRMWARE_VERSION, "150 "}}, "pci=103C:0001:103C:3233 firmware=150"},
  });
}

TEST(ControllerIdentity, TellsWhichModelItIs) {
  // A reference to global state, not a copy. Whatever is set here outlives the test, which is why
  // the last line sets it to false again.
  bool& any = Interface::StorageMod::GlobalCapabilityMaskClass::m_EnableGenericControllerSupport;
  any = true;
  const std::string_view unknown = "pci=1234:5678:1234:5678";
  // The last two rows share the unknown identity. Bit 28 of dwExtraControllerFlags replaces
  // CONTROLLER_NOT_RECOGNIZED with DIRTY_CACHE_NEEDS_FIRMWARE_DOWNGRADE, so that state takes
  // precedence.
  check({
      {{},
       {{ATTR_NAME_ADAPTER_TYPE, "KESTRO_ARRAY"},
        {ATTR_NAME_CONTROLLER_OEM_ID, "PMC"},
        {ATTR_NAME_MARKETING_NAME, "Kestro Array ZANTRO 0800"},
        {ATTR_NAME_HARDWARE_REVISION_MINOR, ""}}},
      {[](KestroArray& c) {
         // The value 4 is bit 2 of the page's flags. The first row has neither this page nor a
         // minor revision set, and expects none.
         add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_4_ID_CONTROLLER>(c, {.bFlags1 = 4});
         identity(c).bMarketingRevisionMinor = 2;
       },
       {{ATTR_NAME_HARDWARE_REVISION_MINOR, "2"}}},
      {{},
       {{ATTR_NAME_STATUS, "NOT_OK"},
        {ATTR_NAME_CONTROLLER_STATE, "CONTROLLER_NOT_RECOGNIZED"},
        {ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, "UNKNOWN"},
        {ATTR_NAME_ADAPTER_TYPE, "GENERIC_ARRAY_CONTROLLER"},
        {ATTR_NAME_MARKETING_NAME, "KESTRO Kestro Array 8i"},
        {ATTR_NAME_PHYSICAL_DRIVE_COUNT, ""}},
       unknown},
      {[](KestroArray& c) { identity(c).dwExtraControllerFlags = 1 << 28; },
       {{ATTR_NAME_CONTROLLER_STATE, "DIRTY_CACHE_NEEDS_FIRMWARE_DOWNGRADE"}},
       unknown},
  });
  any = false;
}

TEST(ControllerIdentity, TellsItsPartsAndLimits) {
  // Sets byte 2 of the feature bytes as a whole, so bits not named in the argument are cleared.
  // For ostravel, 1 gives no hotplug and 3 does, so bit 1 decides; for voskel, 1 is already
  // enough. Bit 3, the value 8, brings the option ROM build.
  const auto features = [](std::uint8_t byte) {
    return [=](KestroArray& c) { identity(c).pbFeaturesSupported[2] = byte; };
  };
  const std::string_view ostravel = "pci=103C:0001:103C:3206", voskel = "pci=1022:7916:1590:02F1";
  // The third row puts the controller in mode 1: the logical drive count, the configuration status
  // and the surface analysis delay disappear, while physical drives are still counted, here 0.
  check({
      {[](KestroArray& c) {
         auto& told = identity(c);
         // 0xFF in this one-byte count means that the real number stands in
         // wExtendedLogicalUnitCount, hence the 300 expected. It is told as it is, although the
         // same row expects a maximum of 64 volumes.
         told.bConfiguredLogicalDrives = 0xFF;
         told.wExtendedLogicalUnitCount = 300;
         // Megabytes are told as blocks of 512 bytes, 2048 to a megabyte: 4294967295 * 2048 =
         // 8796093020160. The largest value of the field shows that the product is worked out in
         // more than 32 bits.
         told.dwMaximumSafeFullStripeSizeMB = 0xFFFFFFFF;
         // Megabytes again, told as kilobytes: 4096 * 1024 = 4194304, which no longer fits the 16
         // bits of the field.
         told.wTotalAvailableMemorySize = 4096;
         told.bActiveROMStatus = 1;
         told.cMarketingRevision = 'B';
         told.bPCIEGeneration = 3;
         told.bPCIEWidth = 8;
         told.dwEvenMoreControllerFlags = 1 << 7 | 2;
         put(told.sDDFFVersion, "0202");
       },
       {{ATTR_NAME_LOGICAL_DRIVE_COUNT, "300"},
        {ATTR_NAME_MAX_LOGICAL_VOLUMES, "64"},
        {ATTR_NAME_MAX_DRIVES_PER_ARRAY, "256"},
        {ATTR_NAME_DRIVES_PER_PORT, "256"},
        {ATTR_NAME_MAX_SAFE_FULL_STRIPE_SIZE, "8796093020160"},
        {ATTR_NAME_CONTROLLER_MEMORY_SIZE_KB, "4194304"},
        {ATTR_NAME_RECOVERY_ROM_ACTIVE_IMAGE, "B"},
        {ATTR_NAME_HARDWARE_REVISION, "B"},
        {ATTR_NAME_PCIE_GEN, "GEN3"},
        {ATTR_NAME_PCIE_WIDTH, "8"},
        {ATTR_NAME_NVRAM_CHECKSUM_STATUS, "USING_BACKUP"},
        {ATTR_NAME_IS_KIRN_SUPPORTED, "TRUE"},
        {ATTR_NAME_DDFF_VERSION, "SAS_AND_SATA"},
        {ATTR_NAME_HOTPLUG_SUPPORTED, "TRUE"},
        {ATTR_NAME_QUORTEL_BASE_SUPPORT, ""}}},
      {[](KestroArray& c) {
         // With a fixed structure of only 268 bytes the later fields don't count. The next line
         // sets the same two flags as the first row, yet IS_KIRN_SUPPORTED is now FALSE and no
         // checksum status is expected.
         identity(c).dwFixedStructureLength = 268;
         identity(c).dwEvenMoreControllerFlags = 1 << 7 | 2;
         identity(c).bActiveROMStatus = 0x11;
         identity(c).bPCIEGeneration = 5;
         identity(c).bPCIEWidth = 8;
       },
       {{ATTR_NAME_MAX_SAFE_FULL_STRIPE_SIZE, ""},
        {ATTR_NAME_RECOVERY_ROM_ACTIVE_IMAGE, ""},
        {ATTR_NAME_HARDWARE_REVISION, "UNKNOWN"},
        {ATTR_NAME_PCIE_WIDTH, ""},
        {ATTR_NAME_NVRAM_CHECKSUM_STATUS, ""},
        {ATTR_NAME_IS_KIRN_SUPPORTED, "FALSE"}}},
      {[](KestroArray& c) { identity(c).bCurrentControllerMode = 1; },
       {{ATTR_NAME_LOGICAL_DRIVE_COUNT, ""},
        {ATTR_NAME_CONTROLLER_DISABLED_CONFIG_STATUS, ""},
        {ATTR_NAME_SURFACE_ANALYSIS_DELAY, ""},
        {ATTR_NAME_PHYSICAL_DRIVE_COUNT, "0"}}},
      {features(1), {{ATTR_NAME_HOTPLUG_SUPPORTED, "FALSE"}}, ostravel},
      {features(3), {{ATTR_NAME_HOTPLUG_SUPPORTED, "TRUE"}}, ostravel},
      {features(1),
       {{ATTR_NAME_HOTPLUG_SUPPORTED, "TRUE"},
        {ATTR_NAME_FIRMWARE_SUPPORTS_OSTRAVEL_HOTPLUG, "TRUE"},
        {ATTR_NAME_QUORTEL_OPTION_ROM_FW_BUILD, ""}},
       voskel},
      {features(8), {{ATTR_NAME_QUORTEL_OPTION_ROM_FW_BUILD, "0"}}, voskel},
  });
  // One drive of each kind, so a count that left out either SAS or SATA would give 1.
  const Machine machine{"controller", "sas-drive", "sata-drive"};
  EXPECT_EQ(read(machine)->children().front()->getValueFor(ATTR_NAME_PHYSICAL_DRIVE_COUNT), "2");
}

TEST(ControllerIdentity, TellsWhatIsWrongWithItsDrives) {
  // The three arguments fill three separate flag fields, so one call can combine bits from
  // different fields and show which of them wins.
  const auto flags = [](std::uint8_t first, std::uint8_t second = 0, std::uint16_t third = 0) {
    return [=](KestroArray& c) {
      identity(c).bSwappedCableFlags = first;
      identity(c).bMoreSwappedCableFlags = second;
      identity(c).wYetMoreSwappedCableFlags = third;
    };
  };
  const auto drive = [](std::uint8_t count, std::uint8_t status) {
    return [=](KestroArray& c) {
      identity(c).bConfiguredLogicalDrives = count;
      // A logical drive needs at least one assigned drive, or its status is not asked for and the
      // unit status below would go unnoticed.
      c.tells<payload::LOGICAL_DRIVE_CONFIG>(drive_configuration).wAssignedDrives = 1;
      c.tells<payload::LOGICAL_DRIVE_STATUS>(drive_status).bUnitStatus = status;
    };
  };
  // The controller's own status is expected to be OK in every row, whatever is wrong with its
  // drives.
  const auto found = [](std::string_view configuration, std::string_view abnormal = "") {
    return decltype(Case::expected){{ATTR_NAME_CONTROLLER_DISABLED_CONFIG_STATUS, configuration},
                                    {ATTR_NAME_HAS_LOGICAL_DRIVE_WITH_ABNORMAL_STATE, abnormal},
                                    {ATTR_NAME_STATUS, "OK"}};
  };
  // Only one configuration status is told, so rows with several bits fix the precedence. Bit 2
  // alone gives HAS_UNSUPPORTED_CONFIG, but with bits 6 and 7 beside it the answer is
  // MAX_PDRIVES_REACHED. In the drive rows, unit status 7 is abnormal and 5 is not, and with a
  // count of 0 even 7 goes unseen.
  check({
      {{}, found("OK")},
      {flags(1 << 2), found("HAS_UNSUPPORTED_CONFIG")},
      {flags(1 << 2 | 1 << 6 | 1 << 7), found("MAX_PDRIVES_REACHED")},
      {flags(1 << 5 | 1 << 6), found("MAX_VOLUMES_REACHED")},
      {flags(1 << 5, 1 << 4), found("HAS_UNSUPPORTED_PARITY_RAID")},
      {flags(0, 1 << 3 | 1 << 6), found("REDUNDANT_PATHS_NOT_SUPPORTED")},
      {flags(0, 1 << 6, 1 << 12), found("HAS_UNFLUSHABLE_CACHE_FROM_LOCKED_SED", "TRUE")},
      {flags(0, 0, 1 << 11), found("OK", "TRUE")},
      {drive(1, 7), found("OK", "TRUE")},
      {drive(1, 5), found("OK")},
      {drive(0, 7), found("OK")},
  });
}

TEST(ControllerIdentity, TellsHowManyLogicalDrivesToLookFor) {
  // A question that fails, is refused or times out is put once more, and then the search ends:
  // drive 0 once and drive 1 twice make 3 questions, drive 2 is never reached, and only drive 0
  // has its status read. A count of 60000 stops at 64 questions, and as those drives have nothing
  // assigned, no status is read.
  const struct {
    unsigned told;
    bool has_drives;
    std::optional<Fault> at_second;  ///< what becomes of the question for drive 1
    std::size_t asked, looked_at;
  } cases[] = {{0, true, {}, 0, 0},
               {3, true, {}, 3, 3},
               {3, true, Fault::failed, 3, 1},
               {3, true, Fault::refused, 3, 1},
               {3, true, Fault::timed_out, 3, 1},
               {3, true, Fault::not_ready, 1 + 61, 1},  // and is asked again for two minutes
               {60000, false, {}, 64, 0}};
  for (const auto& [told, has_drives, at_second, expected, looked_at] : cases) {
    const Machine machine{"controller"};
    // Matches the question by its command and by byte 1 of the block, the drive number, so drive 0
    // still gets its answer.
    const auto second = [](const simulator::Passage& passage) {
      return simulator::bmic(drive_configuration)(passage) && passage.block.at(1) == 1;
    };
    // 100 faults outlast the longest row, where drive 1 is asked 61 times, so no repeat gets
    // through by chance. They have to be set before the read, which is where the questions are
    // asked.
    if (at_second) machine->traffic.disturb(*at_second, second, 100);
    read(machine, [&, count = told, assigned = has_drives](KestroArray& c) {
      // 0xFF makes the 16-bit count below the one that is used, since 60000 would not fit here.
      identity(c).bConfiguredLogicalDrives = 0xFF;
      identity(c).wExtendedLogicalUnitCount = static_cast<std::uint16_t>(count);
      c.tells<payload::LOGICAL_DRIVE_CONFIG>(drive_configuration).wAssignedDrives = assigned;
    });
    EXPECT_EQ(asked(machine, drive_configuration).size(), expected) << told;
    EXPECT_EQ(asked(machine, drive_status).size(), looked_at) << told;
  }
}

TEST(ControllerIdentity, TellsItsPlaceInTheMachine) {
  const auto machine_tells = [](KestroArray& c) {
    auto& told = c.tells<payload::SUBSYSTEM_PARAMETERS>(subsystem);
    put(told.sChassisSerialNumber, "ABC");
    put(told.sControllerSerialNumber, "12345678901234567890123456789012");
    put(told.sCacheSerialNumber, "  ");
    // Only the machine with driver=native-pqi is expected to tell this version. The default one
    // reports 70.4000.0.100 and leaves this answer aside.
    put(told.sDriverVersion, "2.1.0");
    // The other seven bytes of the name stay zero, and all eight are written out as hex:
    // 5000000000000000. Without any byte set, no name is expected.
    told.bPortName[0] = 0x50;
    // With the 7 external ports below this makes 257, and PORTS is expected to be 1: the sum is
    // kept in eight bits, 257 - 256 = 1.
    told.bInternalPortCount = 250;
    told.bExternalPortCount = 7;
    // Counts only once bit 12 of dwExtraControllerFlags is set. Then 2 stands for HBA without
    // RAID; until then the port is reported as RAID only.
    told.additionalInternalPortInfo[7].bConnModeSupport = 2;
    told.bControllerTemperature = 45;
    told.bCacheModuleTemperature = 40;
    told.bSupercapTemperature = 30;
    cache_of(c).bRequiredBackupPowerType = 1;
  };
  const auto with = [&](const Told& more) {
    // Captures by value, so the row keeps its own copies after the argument is gone. machine_tells
    // runs first because more has to override it: the other way round, the backup power type would
    // go back to 1.
    return [=](KestroArray& c) {
      machine_tells(c);
      more(c);
    };
  };
  const std::string_view ardenvik = "pci=103C:323B:103C:3354", voskel = "pci=1022:7916:1590:02F1";
  // Power type 1 is SUPERCAP and comes with a temperature, 2 is BATTERY and comes without. On
  // ardenvik the temperature is expected even with type 0. On voskel only the controller's own
  // temperature remains of the three.
  check({
      {{}, {{ATTR_NAME_WWN_PORT, ""}, {ATTR_NAME_HOST_SERIAL_NUMBER, ""}, {ATTR_NAME_CONTROLLER_TEMPERATURE, ""}}},
      {machine_tells,
       {{ATTR_NAME_WWN_PORT, "5000000000000000"},
        {ATTR_NAME_HOST_SERIAL_NUMBER, "ABC"},
        {ATTR_NAME_CONTROLLER_SERIAL_NUMBER, "12345678901234567890123456789012"},
        {ATTR_NAME_DRIVER_VERSION, "70.4000.0.100"},
        {ATTR_NAME_PORTS, "1"},
        {ATTR_NAME_CONTROLLER_TEMPERATURE, "45"},
        {ATTR_NAME_CACHE_MODULE_TEMPERATURE, "40"},
        {ATTR_NAME_BACKUP_POWER_TYPE, "SUPERCAP"},
        {ATTR_NAME_SUPERCAP_TEMPERATURE, "30"},
        {ATTR_NAME_CONTROLLER_PORT_SUPPORTS_RAID, "TRUE"},
        {ATTR_NAME_CONTROLLER_PORT_SUPPORTS_HBA, "FALSE"}}},
      {with([](KestroArray& c) {
         cache_of(c).bRequiredBackupPowerType = 2;
         identity(c).dwExtraControllerFlags = 1 << 12;  // each port has a mode of its own
       }),
       {{ATTR_NAME_BACKUP_POWER_TYPE, "BATTERY"},
        {ATTR_NAME_SUPERCAP_TEMPERATURE, ""},
        {ATTR_NAME_CONTROLLER_PORT_SUPPORTS_RAID, "FALSE"},
        {ATTR_NAME_CONTROLLER_PORT_SUPPORTS_HBA, "TRUE"}}},
      {machine_tells, {{ATTR_NAME_DRIVER_VERSION, "2.1.0"}}, "driver=native-pqi"},
      {with([](KestroArray& c) { cache_of(c).bRequiredBackupPowerType = 0; }),
       {{ATTR_NAME_SUPERCAP_TEMPERATURE, "30"}},
       ardenvik},
      {machine_tells,
       {{ATTR_NAME_CONTROLLER_TEMPERATURE, "45"},
        {ATTR_NAME_CACHE_MODULE_TEMPERATURE, ""},
        {ATTR_NAME_BACKUP_POWER_TYPE, ""}},
       voskel},
  });
}

TEST(ControllerIdentity, TellsWhatItDoesWhileIdle) {
  const auto scans = [](std::uint16_t delay, std::uint32_t length = 0, std::uint8_t most = 0) {
    return [=](KestroArray& c) {
      auto& told = c.tells<payload::SURFACE_STATUS>(surface_analysis);
      // The plain delay is a tenth of this with the rest dropped, and the extended one is the
      // value itself: 1 gives 0 and 1, and 65535 gives 6553.
      told.wSurfaceDelay = delay;
      // The parallel scan fields count from length 1448 on. At 1447 a limit of 4 is ignored and
      // the feature is reported as not supported.
      told.dwFixedStructureLength = length;
      // A limit of 1 means no parallel scan: even at length 1448 it is expected as FALSE.
      told.bMaxParallelScanLimit = most;
      told.bCurrentParallelScanLimit = 2;
    };
  };
  const auto software = [](std::uint8_t drives) {
    return [=](KestroArray& c) {
      // Sets bit 26 and keeps the others that the simulated controller already had. The scans rows
      // leave the bit alone, and the first of them expects no MNP delay.
      identity(c).dwYetMoreControllerFlags = identity(c).dwYetMoreControllerFlags | 1 << 26;
      identity(c).bConfiguredLogicalDrives = drives;
      // Believed only if there is a logical drive: with one drive 5 is expected, with none 60
      // whatever is told here.
      c.tells<payload::MNP_STATUS>(idle_checks).wMNPDelay = 5;
    };
  };
  check({
      {scans(1, 1447, 4),
       {{ATTR_NAME_SURFACE_ANALYSIS_DELAY, "0"},
        {ATTR_NAME_SURFACE_ANALYSIS_DELAY_EXTENDED, "1"},
        {ATTR_NAME_SURFACE_ANALYSIS_MODE_AGGRESSIVE, "TRUE"},
        {ATTR_NAME_PARALLEL_SURFACE_SCAN_SUPPORTED, "FALSE"},
        {ATTR_NAME_MAX_PARALLEL_SURFACE_SCAN_COUNT, ""},
        {ATTR_NAME_MNP_DELAY, ""}}},
      {scans(65535, 1448, 4),
       {{ATTR_NAME_SURFACE_ANALYSIS_DELAY, "6553"},
        {ATTR_NAME_CURRENT_PARALLEL_SURFACE_SCAN_COUNT, "2"},
        {ATTR_NAME_MAX_PARALLEL_SURFACE_SCAN_COUNT, "4"}}},
      {scans(20, 1448, 1), {{ATTR_NAME_PARALLEL_SURFACE_SCAN_SUPPORTED, "FALSE"}}},
      {software(0), {{ATTR_NAME_MNP_DELAY, "60"}}},
      {software(1), {{ATTR_NAME_MNP_DELAY, "5"}}},
  });
}

TEST(ControllerIdentity, TellsHowItCanRearrangeDrives) {
  const auto told = [](bool supported) {
    return [=](KestroArray& c) {
      if (supported) identity(c).dwYetMoreControllerFlags = identity(c).dwYetMoreControllerFlags | 1 << 22;
      // Told in both passes, so the answer alone doesn't make a transformer. Bit 22 above decides
      // whether it shows up in the attributes at all.
      c.tells<payload::SENSE_EXPANSION_ABILITY>(expansion).dwSupportFlags = 1 << 5 | 1 << 1;
    };
  };
  for (const bool supported : {false, true}) {
    const Machine machine{"controller"};
    const auto root = read(machine, told(supported));
    // The cast to a reference throws if the first child isn't an ArrayController, so a wrong type
    // ends the test here.
    auto& controller = dynamic_cast<Schema::ArrayController&>(*root->children().front());
    EXPECT_EQ(controller.isATransformer(), supported);
    EXPECT_EQ(value_of(controller, ATTR_NAME_SENSE_SUPPORT_STRIPE_MIGRATION), supported ? "TRUE" : "");
  }
}

TEST(ControllerIdentity, TellsWhyTheHostHasToBeRebooted) {
  // Builds a new machine on every call, so no reason carries over from one expectation to the
  // next.
  const auto reasons = [](std::uint32_t told, std::uint32_t power = 0, std::uint8_t next_interface = 0) {
    const Machine machine{"controller"};
    const auto root = read(machine, [&](KestroArray& c) {
      // These three pages announce what the controller supports. They are added on every call, so
      // that the power mode and the message interface can add reasons of their own to those in
      // dwRebootReasons.
      add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_4_ID_CONTROLLER>(c, {.bFlags1 = 2});
      add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_3_OOB_COMMAND>(c, {.bSubcommandsSupported = 1 << 4});
      add<payload::SENSE_FEATURE_PAGE_9_POWER_MANAGEMENT_SUB_PAGE_1>(c, {.bPowerModeSupportBitmap = 1});
      identity(c).dwRebootReasons = told;
      c.tells<payload::GET_POWER_MODE>(power_mode, 1).dwWarningMap = power;
      c.tells<payload::OOB_MESSAGE_INTERFACE>(out_of_band, 0x60000).bPendingInterface = next_interface;
    });
    const Core::Device& controller = *root->children().front();
    const bool is_cold = controller.hasAttributeAndIsTrue(ATTR_NAME_CONTROLLER_COLD_REBOOT_REQUIRED);
    // The prefix is "cold " or a lone blank, which is why the expected texts without a cold reboot
    // begin with a space.
    return (is_cold ? "cold " : " ") + value_of(controller, ATTR_NAME_CONTROLLER_REBOOT_STATUS);
  };
  EXPECT_EQ(reasons(0), " NOT_REQUIRED");
  // Bit 31 asks for a cold reboot but names no cause, so alone it reads REQUIRED_UNKNOWN. As soon
  // as bit 0 adds a cause, the unknown one drops out.
  EXPECT_EQ(reasons(1u << 31), "cold REQUIRED_UNKNOWN");
  EXPECT_EQ(reasons(1u << 31 | 1), "cold REQUIRED_FW_UPDATE");
  // 0x3FF sets the ten lowest bits, and each yields one reason, listed from the lowest bit up.
  EXPECT_EQ(reasons(0x3FF),
            " REQUIRED_FW_UPDATE REQUIRED_CPLD_UPDATE REQUIRED_POWER_MODE REQUIRED_BACKPLANE_DISCOVERY_PROTOCOL"
            " REQUIRED_OOB_MESSAGING_CHANGE REQUIRED_UNLOCKED_SED_WITH_RIS REQUIRED_PCIE_RELAXED_ORDERING"
            " REQUIRED_PCIE_MRSS_OVERRIDE_SET REQUIRED_UEFI_KMS_ENCRYPTION_ENABLEMENT"
            " REQUIRED_UEFS_KMS_MASTER_KEY_REKEY_RESET");
  // The warning map makes the power reason more exact instead of adding a second one: bit 2 alone
  // would read REQUIRED_POWER_MODE, and 0x60 turns it into the performance form and makes the
  // reboot cold.
  EXPECT_EQ(reasons(1 << 2, 0x60), "cold REQUIRED_POWER_MODE_PERFORMANCE");
  // The warning map can also call for the reboot without any bit in dwRebootReasons. Its bit 0
  // does so, as the next line shows, and bit 4 on top of it names the savings mode.
  EXPECT_EQ(reasons(0, 0x11), " REQUIRED_POWER_MODE_SAVINGS");
  EXPECT_EQ(reasons(0, 1), " REQUIRED_POWER_MODE");
  EXPECT_EQ(reasons(0, 0, 1), " REQUIRED_OOB_MESSAGING_CHANGE");
}

TEST(ControllerIdentity, TellsHowFarTheActivationOfNewFirmwareIs) {
  using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA;
  using Status = payload::OFA_INITIATE_STATUS_DATA;
  // The defaults describe a controller that supports and has enabled the activation: without bit 0
  // of support nothing is told, and without bit 1 the status is NOT_ENABLED. A page length of 2
  // instead of 3 also leaves everything out.
  const auto told = [](std::uint8_t state, std::uint8_t support = 0b011, std::size_t length = 3) {
    return [=](KestroArray& c) {
      add<Page>(c, {.bOFASupport = support, .bOFAVersion = 3}, length);
      // The same 40 percent and delay of 30 are given for every state, so the state alone decides
      // which of them is told.
      c.tells<Status>(activation, 3) = {state, 40, 30, 0, {}};
    };
  };
  const auto expected = [](std::string_view status, std::string_view percentage = "", std::string_view delay = "") {
    return decltype(Case::expected){{ATTR_NAME_OFA_STATUS, status},
                                    {ATTR_NAME_OFA_STATUS_PERCENT_COMPLETE, percentage},
                                    {ATTR_NAME_OFA_DELAY_TIME_SET, delay},
                                    {ATTR_NAME_OFA_DELAY_TIME_REMAINING, delay.empty() ? "" : "1"}};
  };
  // The percentage goes with 3, 0 and 0xFB, and the delay with 0xFB and 0xFD. For 0xFC and 0xFF
  // neither is expected, although the controller still sends both numbers.
  check({
      {{}, expected("")},
      {told(3, 0b110), expected("")},
      {told(3, 0b011, 2), expected("")},
      {told(3, 0b001), expected("NOT_ENABLED")},
      {told(3), expected("FINAL_CHECK", "40")},
      {told(0), expected("UNKNOWN", "40")},
      {told(0xFB), expected("INITIATE_DELAYING", "40", "30")},
      {told(0xFC), expected("NOT_RUNNING_LAST_ATTEMPT_ABORTED")},
      {told(0xFD), expected("INITIATE_PENDING", "", "30")},
      {told(0xFF), expected("NOT_RUNNING")},
  });

  const Machine machine{"controller"};
  const auto root = read(machine, told(0xFF));
  Core::Device& controller = *root->children().front();
  EXPECT_FALSE(Schema::willActivateFirmware(controller));
  // This changes the simulated controller only. The attributes still say NOT_RUNNING until the
  // operation below asks again.
  machine->device<KestroArray>("controller").tells<Status>(activation, 3).bCurrentStatus = 6;
  Core::DeviceOperation status(OPERATION_READ_CONTROLLER_OFA_STATUS);
  EXPECT_TRUE(controller.perform(status));
  EXPECT_TRUE(Schema::willActivateFirmware(controller));
  controller.Refresh();
  EXPECT_TRUE(Schema::willActivateFirmware(controller)) << "and it is read all the same";
  // Two faults again, for the command and its repeat. Unlike the firmware version, which outlives
  // a failed read, the activation status is removed, so no stale progress is left to act on.
  machine->traffic.disturb(Fault::failed, simulator::bmic(activation), 2);
  EXPECT_FALSE(controller.perform(status));
  EXPECT_FALSE(controller.hasAttribute(ATTR_NAME_OFA_STATUS));
}

}  // namespace
