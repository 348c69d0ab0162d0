// What a controller tells of one of its drives, and what becomes of it when the drive is read.
#include "base/checksum.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/schema/controller_quirks.hpp"
#include "storage/schema/drive_quirks.hpp"
#include "tests/storage/operations/told_drive.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::put;

// One row of a table for check_drive: the change made to what the controller tells of the drive,
// the attributes that the next read must give, and what the controller itself is to say meanwhile.
// The last is empty by default, so a row without it shows the result when the controller claims no
// extra support.
struct DriveCase {
  std::function<void(DriveStatus&)> tells;
  Attributes expected;
  Attributes of_controller = {};  ///< set by hand, so that each can be tried alone
};

// Each case gets a drive of its own, so nothing told in one row reaches the next. The drive is
// read once to bring it into the tree, then cleared, so that an expected value can come only from
// the second read.
void check_drive(std::initializer_list<DriveCase> cases) {
  // The number counts rows from 1 and goes into the trace, so a failed expectation names its row
  // in the table.
  for (int number = 1; const auto& [tells, expected, of_controller] : cases) {
    SCOPED_TRACE("case " + std::to_string(number++));
    OneDrive drive("controller", "sas-drive serial=S1");
    drive.read().Clear();
    // The controller's attributes are set before readAgain, since they decide which fields of the
    // drive's record the second read takes up. "TRUE" is published as a flag; another value, such
    // as a model name or a subsystem ID, is received as text.
    for (const auto& [name, value] : of_controller)
      value == "TRUE" ? drive.controllerInTree().PublishFlag(name, true)
                      : drive.controllerInTree().Receive(name, value);
    // Some rows pass an empty function here, to read the drive with its record unchanged.
    drive.tells(tells);
    expect(drive.readAgain(), expected);
  }
}

TEST(ReadDrive, TellsAllOfAHealthyOne) {
  // The firmware revision keeps its trailing blanks. The short unique ID is 8 bytes, written as 16
  // hex digits, and the long one is 16 bytes with zeros after those same 8.
  expect(OneDrive("controller", "sas-drive serial=S1 bay=7").read(),
         {{ATTR_NAME_INTERFACE, "SAS"},
          {ATTR_NAME_PROTOCOL, "SAS"},
          {ATTR_NAME_MEDIA_TYPE, "HDD"},
          {ATTR_NAME_DRIVE_TYPE, "UNASSIGNED"},
          {ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_E, "TRUE"},
          {ATTR_NAME_PORT, "1I"},
          {ATTR_NAME_BOX, "0"},
          {ATTR_NAME_BAY, "7"},
          {ATTR_NAME_MULTI_DOMAIN_STATUS, "OK"},
          {ATTR_NAME_SERIAL_NUMBER, "S1"},
          {ATTR_NAME_SERIAL_NUMBER_MISMATCH, "FALSE"},
          {ATTR_NAME_FIRMWARE_REVISION, "SA01    "},
          {ATTR_NAME_DRIVE_REQUIRES_FW_UPDATE, "FALSE"},
          {ATTR_NAME_WWID, "5000510000000002"},
          {ATTR_NAME_DRIVE_UNIQUE_ID, "5000510000000002"},
          {ATTR_NAME_DRIVE_UNIQUE_ID_LONG, "50005100000000020000000000000000"},
          {ATTR_NAME_TOTAL_BLOCKS, "1758174768"},
          {ATTR_NAME_ROTATIONAL_SPEED, "10000"},
          {ATTR_NAME_CURRENT_TEMPERATURE, "31"},
          {ATTR_NAME_LAST_FAILURE_REASON, "NO_FAILURE"},
          {ATTR_NAME_DRIVE_SED_SECURITY_STATUS, ""},
          {ATTR_NAME_ARRAY_DRIVE, "SAS_HDD"}});
}

TEST(ReadDrive, TellsWhatItsLineInTheHostFileSays) {
  // With blocks of 4096 bytes the count is an eighth of the 1758174768 that the healthy drive has
  // with 512: 1758174768 / 8 = 219771846. A solid-state drive gives no rotational speed.
  expect(OneDrive("controller", "sas-drive self-encrypting=locked medium=solid-state blocks=4096").read(),
         {{ATTR_NAME_INTERFACE, "SAS_SSD_4K"},
          {ATTR_NAME_TOTAL_BLOCKS, "219771846"},
          {ATTR_NAME_ROTATIONAL_SPEED, ""},
          {ATTR_NAME_DRIVE_FEATURE_SED, "TRUE"},
          {ATTR_NAME_DRIVE_SED_SECURITY_STATUS, "LOCKED"}});
  // A drive that can encrypt itself but isn't locked has the feature, yet its security status
  // stays empty.
  expect(OneDrive("controller", "sata-drive self-encrypting=yes").read(), {{ATTR_NAME_INTERFACE, "SATA"},
                                                                           {ATTR_NAME_NCQ_ENABLED, "TRUE"},
                                                                           {ATTR_NAME_DRIVE_FEATURE_SED, "TRUE"},
                                                                           {ATTR_NAME_DRIVE_SED_SECURITY_STATUS, ""}});
}

TEST(ReadDrive, TellsItsKind) {
  // Sets the four fields that the kind depends on together, so that a row can't inherit one of
  // them from the simulated SAS drive. The flag for rotating becomes bit 0 of bDeviceFlags.
  const auto is = [](std::uint8_t type, std::uint32_t rpm, bool rotates = true, std::uint16_t block_size = 512) {
    return [=](DriveStatus& s) {
      s.bDeviceType = type;
      s.dwRPM = rpm;
      s.bDeviceFlags = rotates;
      s.wLogicalBlockSize = block_size;
    };
  };
  // A speed of 1 stands for solid state, and a speed of 0 leaves the choice to the rotating flag:
  // type 1 with 0 is an HDD if the flag is set and OTHER if not. For type 9 the speed 10000 still
  // makes it NVME_HDD, but the speed itself is not told.
  check_drive({
      {is(1, 0), {{ATTR_NAME_INTERFACE, "SATA"}, {ATTR_NAME_MEDIA_TYPE, "HDD"}}},
      {is(1, 0, false), {{ATTR_NAME_INTERFACE, "SATA_UNKNOWN"}, {ATTR_NAME_MEDIA_TYPE, "OTHER"}}},
      {is(9, 10000), {{ATTR_NAME_INTERFACE, "NVME_HDD"}, {ATTR_NAME_ROTATIONAL_SPEED, ""}}},
      {is(9, 1, true, 4096), {{ATTR_NAME_INTERFACE, "NVME_SSD_4K"}, {ATTR_NAME_ARRAY_DRIVE, "NVME_SSD_4K"}}},
      {is(6, 1), {{ATTR_NAME_INTERFACE, "SEP"}, {ATTR_NAME_MEDIA_TYPE, "OTHER"}, {ATTR_NAME_PROTOCOL, "OTHER"}}},
      {is(0, 0), {{ATTR_NAME_INTERFACE, "UNKNOWN"}, {ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID"}}},
      {[](DriveStatus& s) {
         // 0x3000 sets bits 12 and 13 together, which reads as HM; a later test sets bit 13 alone
         // and gets DM. With 0x14 the drive supports write buffer mode D and no longer E.
         s.bMultiLUNDeviceLUNCount = 2;
         s.dwMiscDriveFlags = 0x3000 | 0x14;
       },
       {{ATTR_NAME_MULTI_ACTUATOR_LUN_COUNT, "2"},
        {ATTR_NAME_SHINGLED_MAGNETIC_RECORDING_SUPPORT, "HM"},
        {ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_D, "TRUE"},
        {ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_E, ""}}},
  });
}

TEST(ReadDrive, TellsWhetherItIsGenuineEncryptedAndLocked) {
  // Both bytes are told in each row, but they count only if the controller supports
  // authentication: 0x80 gives NOT_APPLICABLE_OK with that flag and nothing without it. The
  // drive's 0x81 reads as FAIL and the carrier's 2 as NO_COMMUNICATION.
  const auto authentication = [](std::uint8_t drive, std::uint8_t carrier) {
    return [=](DriveStatus& s) {
      s.bDriveAuthentication = drive;
      s.bKestroCarrierAuthentication = carrier;
    };
  };
  const Attributes authenticates = {{ATTR_NAME_DRIVE_AND_CARRIER_AUTHENTICATION_SUPPORT, "TRUE"}};
  // Both rows use 0x44 for the flags and differ only in bit 1 of the misc flags. With that bit the
  // bad key and the key's name are told; without it the drive is not an encrypted one and both
  // stay empty. The name starts with a blank, to show that it is trimmed.
  const auto encryption = [](std::uint8_t flags, std::uint32_t misc_flags) {
    return [=](DriveStatus& s) {
      s.bEncryptionFlags = flags;
      s.dwMiscDriveFlags = misc_flags;
      put(s.sEncryptionKeyName, " key");
    };
  };
  const Attributes encrypts = {{ATTR_NAME_ENCRYPTION_ENABLED, "TRUE"}};
  // Bit 0 has to be set for the lock to count: 0x21 is LOCKED, 0x20 tells nothing. The status also
  // needs the controller's flag, while the qualifier doesn't: 0x121 without the flag has no status
  // but is IN_PROGRESS. 0x110C1 and 0x10001 share bits 16 and 0, so bits 6, 7 and 12 make the
  // difference between needing a reset key and not.
  const auto features = [](std::uint32_t flags) { return [=](DriveStatus& s) { s.dwDriveFeatureFlags = flags; }; };
  const Attributes knows_seds = {{ATTR_NAME_SED_INFO_SUPPORTED, "TRUE"}};
  check_drive({
      {authentication(0x80, 0),
       {{ATTR_NAME_DRIVE_AUTHENTICATION_STATUS, "NOT_APPLICABLE_OK"},
        {ATTR_NAME_CARRIER_AUTHENTICATION_STATUS, "NOT_APPLICABLE_OK"}},
       authenticates},
      {authentication(0x81, 2),
       {{ATTR_NAME_DRIVE_AUTHENTICATION_STATUS, "FAIL"}, {ATTR_NAME_CARRIER_AUTHENTICATION_STATUS, "NO_COMMUNICATION"}},
       authenticates},
      {authentication(0x80, 1), {{ATTR_NAME_DRIVE_AUTHENTICATION_STATUS, ""}}},

      {encryption(0x44, 2),
       {{ATTR_NAME_ENCRYPTION_ENABLED_DRIVE_HAS_BAD_KEY, "TRUE"},
        {ATTR_NAME_ENCRYPTION_KEK_NOT_FOUND, "TRUE"},
        {ATTR_NAME_ENCRYPTION_UNABLE_TO_DECRYPT_KEK, ""},
        {ATTR_NAME_ENCRYPTION_DRIVE_KEY_NAME, "key"}},
       encrypts},
      {encryption(0x44, 0),
       {{ATTR_NAME_ENCRYPTION_ENABLED_DRIVE_HAS_BAD_KEY, ""},
        {ATTR_NAME_ENCRYPTION_ENCRYPTED_DRIVE, "FALSE"},
        {ATTR_NAME_ENCRYPTION_DRIVE_KEY_NAME, ""}},
       encrypts},

      {features(0x21),
       {{ATTR_NAME_DRIVE_SED_SECURITY_STATUS, "LOCKED"},
        {ATTR_NAME_DRIVE_MANAGED_SED_IS_OPAL, "FALSE"},
        {ATTR_NAME_DRIVE_SED_QUAL, ""}},
       knows_seds},
      {features(0x20), {{ATTR_NAME_DRIVE_SED_SECURITY_STATUS, ""}}, knows_seds},
      {features(0x121), {{ATTR_NAME_DRIVE_SED_SECURITY_STATUS, ""}, {ATTR_NAME_DRIVE_SED_QUAL, "IN_PROGRESS"}}},
      {features(0x110C1),
       {{ATTR_NAME_DRIVE_MANAGED_SED_FOREIGN_DRIVE_NEEDS_RESET_KEY, "TRUE"},
        {ATTR_NAME_DRIVE_MANAGED_SED_RESET_FOREIGN_MASTER_KEY_IDENTIFIER, "Reset Foreign Master Key Identifier"},
        {ATTR_NAME_DRIVE_SED_QUAL, "FAILED_LOCKING_ENABLED"}},
       knows_seds},
      {features(0x10001),
       {{ATTR_NAME_DRIVE_MANAGED_SED_FOREIGN_DRIVE_NEEDS_RESET_KEY, "FALSE"},
        {ATTR_NAME_DRIVE_MANAGED_SED_FOREIGN_MASTER_KEY_IDENTIFIER, ""}},
       knows_seds},
  });
}

TEST(ReadDrive, TellsWhereItSitsAndWhatLeadsToIt) {
  // Gives three sources for the port that disagree: the plain port 1I, the long name 2I in slot 1,
  // and the box connector C. The rows then show the order of preference: C if the controller
  // supports both kinds of long names, 2I if only the first, 1I if neither.
  const auto names_its_connectors = [](DriveStatus& s) {
    put(s.bLongConnectorName[1].text, " 2I");
    s.bLongBoxConnectorName[0] = 'C';
    s.bActivePathNumber = 1;
  };
  // The two maps hold one bit for each path: 3 and 2 mean that paths 0 and 1 are there and path 1
  // has failed. Slot 1 gets its own port and box, so path 1 reads as 2I:2:1, that is port, box and
  // bay, while path 0 keeps 1I:0:1.
  const auto has_paths = [](std::uint8_t present, std::uint8_t failed, std::uint8_t active) {
    return [=](DriveStatus& s) {
      s.bRedundantPathPresentMap = present;
      s.bRedundantPathFailureMap = failed;
      s.bActivePathNumber = active;
      put(s.bMultiPathPort[1].text, "2I");
      s.bMultiPathBox[1] = 2;
    };
  };
  // The hint depends on three things at once: the controller's subsystem ID, box 0, and bay 6 or
  // 7. The rows change one at a time, so bay 7 gives NONE without the ID, and also in box 1.
  const auto beside_memory = [](std::uint8_t bay) {
    return [=](DriveStatus& s) {
      s.bPhysicalBox = 0;
      s.bPhysicalBay = bay;
    };
  };
  const Attributes long_names = {{ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED, "TRUE"}};
  const Attributes box_names = {{ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED, "TRUE"},
                                {ATTR_NAME_LONG_BOX_CONNECTOR_NAME_SUPPORTED, "TRUE"}};
  const Attributes several_paths = {{ATTR_NAME_MULTI_PATH_SUPPORTED, "TRUE"}};
  // This isn't "TRUE", so check_drive hands it to the controller as text rather than as a flag.
  const Attributes special_model = {{ATTR_NAME_SUBSYSTEM_ID, "272380490"}};
  // An active path number of 8 lies past the eight paths, 0 to 7, so the port falls back to 1I. A
  // number of 200 likewise must not disturb the count of paths, which comes from the map.
  check_drive({
      {names_its_connectors, {{ATTR_NAME_PORT, "1I"}}},
      {names_its_connectors, {{ATTR_NAME_PORT, "2I"}}, long_names},
      {names_its_connectors, {{ATTR_NAME_PORT, "C"}}, box_names},
      {[](DriveStatus& s) { s.bActivePathNumber = 8; }, {{ATTR_NAME_PORT, "1I"}}, long_names},
      {[](DriveStatus& s) {
         // Neither a port that isn't a readable name nor 0xFF for box and bay may be passed on as
         // a place; each becomes UNKNOWN.
         put(s.sPhysicalPort, "??");
         s.bPhysicalBox = s.bPhysicalBay = 0xFF;
       },
       {{ATTR_NAME_PORT, "UNKNOWN"}, {ATTR_NAME_BOX, "UNKNOWN"}, {ATTR_NAME_BAY, "UNKNOWN"}}},
      {has_paths(3, 2, 1),
       {{ATTR_NAME_MULTI_DOMAIN_PATHS, " "},  // two
        {ATTR_NAME_MULTI_DOMAIN_PATH_TOTAL_PATHS, "2"},
        {ATTR_NAME_MULTI_DOMAIN_PATH_ACTIVE_PATH, "1"},
        {ATTR_NAME_MULTI_DOMAIN_PATH_0, "1I:0:1"},
        {ATTR_NAME_MULTI_DOMAIN_PATH_1, "2I:2:1"},
        {ATTR_NAME_MULTI_DOMAIN_STATUS, "PATH_FAILURE"}},
       several_paths},
      {has_paths(1, 0, 200),
       {{ATTR_NAME_MULTI_DOMAIN_PATHS, ""}, {ATTR_NAME_MULTI_DOMAIN_PATH_TOTAL_PATHS, "1"}},
       several_paths},
      {beside_memory(6), {{ATTR_NAME_LOCATION_HINT, "FARTHEST_FROM_MEMORY"}}, special_model},
      {beside_memory(7), {{ATTR_NAME_LOCATION_HINT, "CLOSEST_TO_MEMORY"}}, special_model},
      {beside_memory(7), {{ATTR_NAME_LOCATION_HINT, "NONE"}}},
      {[](DriveStatus& s) { s.bPhysicalBox = 1, s.bPhysicalBay = 7; },
       {{ATTR_NAME_LOCATION_HINT, "NONE"}},
       special_model},
  });
}

TEST(ReadDrive, TellsItsSize) {
  // The reserved blocks and the exponent are the same in each row: 3 * 512 = 1536 bytes, which is
  // cut down to 1 KB, and 512 << 3 = 4096 for the native block.
  const auto size = [](std::uint32_t blocks, std::uint16_t block_size = 512, std::uint64_t large = 0) {
    return [=](DriveStatus& s) {
      s.dwTotalBlocks = blocks;
      s.wLogicalBlockSize = block_size;
      s.qwBIGTotalBlockCount = large;
      s.dwReservedBlocks = 3;
      s.bLogicalBlocksPerPhysicalBlockExponent = 3;
    };
  };
  // The highest 32-bit count says that the real one is in the 64-bit field. That field is used
  // only if the controller knows drives beyond 2 TiB; otherwise 4294967295 itself is told.
  constexpr std::uint32_t many = 0xFFFFFFFF;
  const Attributes knows_large_ones = {{ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED, "TRUE"}};
  // 1953525168 blocks of 512 bytes are 976762584 KB, or about 1.0002 * 10^12 bytes; the marketing
  // size is 2147483648 blocks, exactly 2^40 bytes, so 1 TB is counted as 1 TiB. A block size of 0
  // gives 0 KB and no marketing size. In the last row the blocks times their size would not fit in
  // 64 bits, and the count must still come out whole.
  check_drive({
      {size(1953525168),
       {{ATTR_NAME_TOTAL_KB, "976762584"},
        {ATTR_NAME_MARKETING_BLOCKS, "2147483648"},
        {ATTR_NAME_RIS_KB, "1"},
        {ATTR_NAME_NATIVE_BLOCK_SIZE, "4096"}}},
      {size(many, 512, 7814037168),
       {{ATTR_NAME_TOTAL_BLOCKS, "7814037168"}, {ATTR_NAME_MARKETING_BLOCKS, "8589934592"}},
       knows_large_ones},
      {size(many, 512, 7814037168), {{ATTR_NAME_TOTAL_BLOCKS, "4294967295"}}},
      {size(1000), {{ATTR_NAME_MARKETING_BLOCKS, "1030"}}},
      {size(286749487), {{ATTR_NAME_MARKETING_BLOCKS, "307861920"}}},  // 146.8 GB
      {size(1000, 0), {{ATTR_NAME_TOTAL_KB, "0"}, {ATTR_NAME_MARKETING_BLOCKS, ""}}},
      {size(many, 0xFFFF, ~0ull), {{ATTR_NAME_TOTAL_BLOCKS, "18446744073709551615"}}, knows_large_ones},
  });
}

TEST(ReadDrive, TellsWhichOneItIs) {
  // The model is set along with the revisions because the quirk is looked up by it. The vendor
  // takes 8 characters, padded with blanks, so the text must match the quirk's entry blank for
  // blank.
  const auto firmware = [](std::string_view running, std::string_view needed) {
    return [=](DriveStatus& s) {
      put(s.sDriveModel, "ATA     MODEL");
      put(s.sDriveFirmwareRevision, running);
      put(s.sMinimumGoodFirmwareRevision, needed);
    };
  };
  // Type 9 uses all 16 bytes for its unique ID if the second half isn't zero, and the first 8
  // otherwise; type 2 keeps to the first 8. If those 8 are zero, as in the last of these rows, no
  // ID is told although byte 15 is set.
  const auto has_id = [](std::uint8_t type, std::uint8_t first, std::uint8_t last) {
    return [=](DriveStatus& s) {
      s.bDeviceType = type;
      s.bDeviceUniqueID[0] = s.bWWID[0] = first;
      std::fill(std::begin(s.bDeviceUniqueID) + 1, std::end(s.bDeviceUniqueID), 0);
      std::fill(std::begin(s.bWWID) + 1, std::end(s.bWWID), 0);
      s.bDeviceUniqueID[15] = last;
    };
  };
  // The table of quirks is shared by the whole program, so it is filled before the reads and
  // emptied at the end of the test.
  Schema::driveQuirks() = {{"ATA     MODEL", Schema::DriveQuirk::firmware_qng6_needed}};
  // R10 counts as older than R6, as in a comparison by characters, where 1 comes before 6. The
  // quirk supplies QNG6 when QNG2 names no needed revision, but QNG5 gets none. The first row
  // changes only the serial number in the controller's record, so it no longer agrees with the one
  // the drive gives.
  check_drive({
      {[](DriveStatus& s) { s.sDriveSerialNumber[0] = 'X'; }, {{ATTR_NAME_SERIAL_NUMBER_MISMATCH, "TRUE"}}},
      {[](DriveStatus& s) { s.bLongProductID[0] = 'L'; },
       {{ATTR_NAME_DRIVE_MODEL, "L"}},
       {{ATTR_NAME_DRIVE_LONG_PRODUCT_ID_SUPPORT, "TRUE"}}},
      {has_id(2, 0xAB, 1),
       {{ATTR_NAME_DRIVE_UNIQUE_ID, "AB00000000000000"},
        {ATTR_NAME_DRIVE_UNIQUE_ID_LONG, "AB000000000000000000000000000001"},
        {ATTR_NAME_WWID, "AB00000000000000"}}},
      {has_id(9, 0xAB, 1), {{ATTR_NAME_DRIVE_UNIQUE_ID, "AB000000000000000000000000000001"}}},
      {has_id(9, 0xAB, 0), {{ATTR_NAME_DRIVE_UNIQUE_ID, "AB00000000000000"}}},
      {has_id(2, 0, 1), {{ATTR_NAME_DRIVE_UNIQUE_ID, ""}, {ATTR_NAME_WWID, ""}}},
      {firmware("R10", "R6"),
       {{ATTR_NAME_MIN_GOOD_FIRMWARE_REVISION, "R6"}, {ATTR_NAME_DRIVE_REQUIRES_FW_UPDATE, "TRUE"}}},
      {firmware("R6", "R6"), {{ATTR_NAME_DRIVE_REQUIRES_FW_UPDATE, "FALSE"}}},
      {firmware("QNG2", ""), {{ATTR_NAME_MIN_GOOD_FIRMWARE_REVISION, "QNG6"}}},
      {firmware("QNG2", "QNG1"), {{ATTR_NAME_DRIVE_REQUIRES_FW_UPDATE, "FALSE"}}},
      {firmware("QNG5", ""), {{ATTR_NAME_MIN_GOOD_FIRMWARE_REVISION, ""}}},
  });
  // Without this the quirk would still apply to drives of this model in later tests.
  Schema::driveQuirks().clear();
}

TEST(ReadDrive, TellsTheNumbersOfAnotherVendor) {
  OneDrive drive("controller", "sas-drive serial=S1");
  drive.read();
  drive.controllerInTree().PublishFlag(ATTR_NAME_EXTENDED_DRIVE_DATA_SUPPORTED, true);
  // The reference is to what the simulated controller will answer, so the changes below take
  // effect at the next read.
  auto& numbers = drive.machine->device<KestroArray>("controller").tells<payload::EXTENDED_DRIVE_DATA>(0x84, 1);
  std::ranges::fill(numbers.pSKU, 'S');
  numbers.pPartNumber[0] = 'P';
  // The controller's support isn't enough: nothing is told until the drive's own record names the
  // OEM ID 1.
  expect(drive.readAgain(), {{ATTR_NAME_PHYSICAL_DRIVE_OEM_ID_1_SKU, ""}});
  // The SKU fills its field to the end with no terminator, so the expected text also shows that
  // reading stops at the field's edge.
  drive.tells([](DriveStatus& s) { s.bExtendedDriveDataOEMID = 1; });
  expect(drive.readAgain(), {{ATTR_NAME_PHYSICAL_DRIVE_OEM_ID_1_SKU, "SSSSSSSSSSSSS"},
                             {ATTR_NAME_PHYSICAL_DRIVE_OEM_ID_1_PART_NUMBER, "P"}});
}

TEST(ReadDrive, TellsItsConditionAndWhyItFailed) {
  // Speeds are rounded to the nearest hundred, and a half goes up: 15049 becomes 15000 and 15050
  // becomes 15100.
  const auto rotates = [](std::uint32_t rpm) { return [=](DriveStatus& s) { s.dwRPM = rpm; }; };
  // 255 means that no temperature is known, so it isn't told as a number, and the maximum of 50 is
  // told regardless. The same maximum is held back when the controller's name has the quirk.
  const auto temperatures = [](std::uint8_t now, std::uint8_t most) {
    return [=](DriveStatus& s) {
      s.bCurrentTemperature = now;
      s.bMaximumTemperature = most;
    };
  };
  const auto failed = [](std::uint8_t reason) { return [=](DriveStatus& s) { s.bLastFailureReason = reason; }; };
  // Added at the end, so that the entries already there stay and the pop_back below removes just
  // this one. The text must equal the controller name that the row sets.
  Schema::controllerQuirks().push_back({"vague model", Schema::ControllerQuirk::no_maximum_temperature});
  check_drive({
      {rotates(15049), {{ATTR_NAME_ROTATIONAL_SPEED, "15000"}}},
      {rotates(15050), {{ATTR_NAME_ROTATIONAL_SPEED, "15100"}}},
      {temperatures(255, 50), {{ATTR_NAME_CURRENT_TEMPERATURE, ""}, {ATTR_NAME_MAXIMUM_TEMPERATURE, "50"}}},
      {temperatures(1, 50),
       {{ATTR_NAME_CURRENT_TEMPERATURE, "1"}, {ATTR_NAME_MAXIMUM_TEMPERATURE, ""}},
       {{ATTR_NAME_CONTROLLER_NAME, "vague model"}}},
      {failed(0x37), {{ATTR_NAME_LAST_FAILURE_REASON, "SMART_ERROR_REPORTED"}}},
      {failed(0x2C), {{ATTR_NAME_LAST_FAILURE_REASON, "UNKNOWN"}}},
      {[](DriveStatus& s) {
         // The fields are assigned whole, so their other bits become zero. A SATA drive that isn't
         // capable of NCQ says so, but says nothing of whether NCQ is enabled.
         s.bDeviceType = 1;
         s.bEvenMoreDeviceFlags = 0x80;
         s.wExtraDeviceFlags = 1 << 14;
       },
       {{ATTR_NAME_NCQ_CAPABLE, "FALSE"}, {ATTR_NAME_NCQ_ENABLED, ""}, {ATTR_NAME_RPI_CAPABLE, "TRUE"}},
       {{ATTR_NAME_RAPID_PARITY_INITIALIZATION_SUPPORTED, "TRUE"}}},
  });
  // Takes off the entry pushed above; nothing else may be added to the table in between.
  Schema::controllerQuirks().pop_back();
}

TEST(ReadDrive, TellsWhetherTheHostSeesIt) {
  // These are bits of dwMiscDriveFlags. Bit 7 masks the drive, bit 8 passes it on, and bit 14
  // settles the matter directly, but only on a controller that says it supports that bit.
  constexpr std::uint32_t masked = 1 << 7, passed_on = 1 << 8, exposed = 1 << 14;
  const auto says_it = std::pair(ATTR_NAME_BIT14_MISCFLAGS_ID_PHYS_DRIVE_SUPPORT, "TRUE");
  const auto by_connector = std::pair(ATTR_NAME_HBA_MIXED_MODE_SUPPORTED, "TRUE");
  const auto hba = std::pair(ATTR_NAME_CONTROLLER_MODE, ATTR_VALUE_CONTROLLER_MODE_HBA);
  // In plain mode the drive must be passed on and not masked; in HBA mode it need only be
  // unmasked. With mixed mode the connector decides: 2 exposes an unmasked drive, and 3 hides it
  // even with bits 8 and 14 set. Where bit 14 is supported it overrides the mask, but not
  // connector 3.
  const struct {
    std::uint32_t flags;
    std::uint8_t connector;
    Attributes of_controller;
    std::string_view is_exposed;
  } cases[] = {{passed_on, 0, {}, "TRUE"},
               {passed_on | masked, 0, {}, "FALSE"},
               {exposed | masked, 0, {says_it}, "TRUE"},
               {0, 0, {hba}, "TRUE"},
               {exposed | passed_on | masked, 0, {hba}, "FALSE"},
               {0, 2, {by_connector}, "TRUE"},  // it has no data
               {masked, 2, {by_connector}, "FALSE"},
               {exposed | masked, 2, {by_connector, says_it}, "TRUE"},
               {passed_on | exposed, 3, {by_connector, says_it}, "FALSE"}};
  // Each row makes its own call of check_drive, because the second expected value is worked out
  // from the flags. The trace therefore says "case 1" for each of them.
  for (const auto& [flags, connector, of_controller, is_exposed] : cases)
    check_drive({{[&](DriveStatus& s) {
                    s.dwMiscDriveFlags = flags;
                    s.bConnectorMode = connector;
                  },
                  {{ATTR_NAME_DRIVE_EXPOSED_TO_OS, is_exposed},
                   {ATTR_NAME_MASKED_FROM_HBA_HAS_RIS, flags & masked ? "TRUE" : "FALSE"}},
                  of_controller}});
}

TEST(ReadDrive, TellsWhetherArraysCanBeMadeOfIt) {
  // Large blocks and NVMe each need a flag of the controller before arrays can be made, so each
  // appears twice, without the flag and with it.
  const auto has_large_blocks = [](DriveStatus& s) { s.wLogicalBlockSize = 4096; };
  const auto is_nvme = [](DriveStatus& s) { s.bDeviceType = 9; };
  // Bit 13 alone marks a shingled drive as DM, which rules out arrays but still gives it an array
  // type. The boot target is found by the long unique ID: the primary names another drive, and the
  // secondary has the 32 digits that the healthy drive tells.
  check_drive({
      {has_large_blocks, {{ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID"}}},
      {has_large_blocks,
       {{ATTR_NAME_DRIVE_TYPE, "UNASSIGNED"}, {ATTR_NAME_ARRAY_DRIVE, "SAS_HDD_4K"}},
       {{ATTR_NAME_4K_RAID_SUPPORTED, "TRUE"}}},
      {is_nvme, {{ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID"}}},
      {is_nvme, {{ATTR_NAME_DRIVE_TYPE, "UNASSIGNED"}}, {{ATTR_NAME_CONTROLLER_SUPPORTS_NVME_CONFIGURATION, "TRUE"}}},
      {[](DriveStatus& s) { s.dwMiscDriveFlags = 1 << 13; },
       {{ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID"}, {ATTR_NAME_ARRAY_DRIVE, "SAS_HDD_SMR_DM"}}},
      {[](DriveStatus& s) { s.bMKASupport = 7; }, {{ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID"}}},
      {[](DriveStatus& s) { s.dwDriveFeatureFlags = 0x4001; },
       {{ATTR_NAME_ARRAY_DRIVE, "SAS_HDD_ENTERPRISE_SED"}},
       {{ATTR_NAME_SED_INFO_SUPPORTED, "TRUE"}, {ATTR_NAME_CONTROLLER_MANAGED_SED_ENABLED, "TRUE"}}},
      {{},
       {{ATTR_NAME_BOOT_TARGET, "TRUE"}},
       {{ATTR_NAME_BOOT_VOLUME_PRIMARY, "another"},
        {ATTR_NAME_BOOT_VOLUME_SECONDARY, "50005100000000020000000000000000"}}},
      {{}, {{ATTR_NAME_BOOT_TARGET, ""}}, {{ATTR_NAME_BOOT_VOLUME_PRIMARY, "another"}}},
  });

  // A single drive is used here in place of a table row, and it isn't cleared between the reads.
  OneDrive drive("controller", "sas-drive serial=S1");
  drive.read();
  drive.tells([](DriveStatus& s) {
    s.bMKASupport = 4;
    s.wDriveUnsupportedReason = 0x0122;
  });
  drive.readAgain();
  EXPECT_EQ(value_of(drive.inTree(), ATTR_NAME_DRIVE_UNSUPPORTED_REASON), "SECURITY UNKNOWN");
}

/// What stays from an earlier read tells which drive has the problem. What may have changed since doesn't stay.
TEST(ReadDrive, KeepsWhoItIsWhenTheControllerCannotTell) {
  OneDrive drive("controller", "sas-drive serial=S1");
  drive.read();
  // The first read succeeded and nothing is cleared, so each value below is either kept or
  // withdrawn on purpose: the serial number and bay survive, while the temperature, known from the
  // first read, must go.
  drive.machine->traffic.disturb(simulator::Fault::timed_out, simulator::bmic(0x15), 100);
  expect(drive.readAgain(), {{ATTR_NAME_SERIAL_NUMBER, "S1"},
                             {ATTR_NAME_BAY, "1"},
                             {ATTR_NAME_INTERFACE, "UNKNOWN"},
                             {ATTR_NAME_DRIVE_TYPE, "UNSUPPORTED_FOR_RAID"},
                             {ATTR_NAME_DRIVE_SUPPORTS_WRITE_BUFFER_MODE_E, ""},
                             {ATTR_NAME_CURRENT_TEMPERATURE, ""}});
}

TEST(ReadDrive, BoundsWhatItIsTold) {
  // Each of these flags lets the read take up fields that it would otherwise pass over. They are
  // set together so that the filled record reaches as much of the reading code as it can.
  const std::string_view gates[] = {ATTR_NAME_LONG_CONNECTOR_NAMES_SUPPORTED,
                                    ATTR_NAME_MULTI_PATH_SUPPORTED,
                                    ATTR_NAME_HBA_MIXED_MODE_SUPPORTED,
                                    ATTR_NAME_DRIVE_AND_CARRIER_AUTHENTICATION_SUPPORT,
                                    ATTR_NAME_ENCRYPTION_ENABLED,
                                    ATTR_NAME_SED_INFO_SUPPORTED,
                                    ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED,
                                    ATTR_NAME_DRIVE_LONG_PRODUCT_ID_SUPPORT};
  OneDrive drive("controller", "sas-drive serial=S1");
  drive.read();
  for (const std::string_view gate : gates) drive.controllerInTree().PublishFlag(gate, true);
  // With each byte 0xFF no text has a terminator and each count and index is at its highest. The
  // serial number must end at its field's 40 characters, and the paths at 8, one for each bit of
  // the map.
  drive.tells([](DriveStatus& s) { s = record_at<DriveStatus>(std::vector<std::uint8_t>(sizeof s, 0xFF)); });
  drive.readAgain();
  EXPECT_EQ(drive.inTree().getValueFor(ATTR_NAME_SERIAL_NUMBER).size(), 40);
  expect(drive.inTree(), {{ATTR_NAME_BAY, "UNKNOWN"},
                          {ATTR_NAME_MULTI_DOMAIN_PATH_TOTAL_PATHS, "8"},
                          {ATTR_NAME_CURRENT_TEMPERATURE, ""}});
}

TEST(ReadDrive, TakesNoSerialNumberForAnotherThatTheDriveDidNotTell) {
  OneDrive drive("controller", "sas-drive serial=S1");
  drive.read();
  // Clears the mismatch that the first read told, so that an empty value afterwards comes from the
  // second read.
  drive.inTree().Clear();
  // 0x12 is INQUIRY, with which the drive tells its own serial number. When it fails, the number
  // in the controller's record is still used, but there is nothing to compare it with, so neither
  // TRUE nor FALSE is told.
  drive.machine->traffic.disturb(simulator::Fault::timed_out, simulator::scsi(0x12), 100);
  expect(drive.readAgain(), {{ATTR_NAME_SERIAL_NUMBER, "S1"}, {ATTR_NAME_SERIAL_NUMBER_MISMATCH, ""}});
}

/// The record that a controller leaves on a drive, in 48 blocks from the last one on that READ(10) can name.
class RecordOnDrive {
 public:
  // Builds a record that is complete but for its checksum. The pieces with zero bytes give their
  // length, since a plain literal would end at the first zero. The four bytes at 40 are 0x5F00 in
  // big-endian order, the length that seal covers. The serial number is followed by more text, to
  // show that only 16 characters are taken. Box 2 and bay 5 go into entry 3 of a table of 32-byte
  // entries, at 21296 + 96 + 21 = 21413.
  RecordOnDrive() : bytes(48 * 512) {
    bytes[0] = 3;
    put(16, "QNKA_RIS");
    put(24, {"\0\x09", 2});
    put(40, {"\0\0\x5F\0", 4});
    put(4232, "CONTROLLER-00016and more");
    put(21296 + 3 * 32 + 21, "\2\5");
  }
  // The place and the length of the text together must stay within the 24576 bytes.
  void put(std::size_t place, std::string_view text) { std::ranges::copy(text, &bytes[place]); }
  // The checksum covers bytes 16 to 0x5F00 and is stored at 8, outside that range, so storing it
  // doesn't alter it. It has to be called after the last put, or the record no longer matches.
  void seal() { std::ranges::copy(bytes_of(be32(checksum(std::span(bytes).subspan(16, 0x5F00 - 16)))), &bytes[8]); }

  /// The drive as it is read when it has this record.
  Core::Device& read(OneDrive& one) {
    // The 48 blocks are fetched as 6 pieces of 8 blocks, or 4096 bytes. The first piece ends at
    // block 0xFFFFFFFF, the last that a 32-bit address can hold.
    one.tells([](DriveStatus& s) {
      s.qwRISStartingLBA = 0xFFFFFFF8;
      s.dwRISSize = 48;
    });
    // READ(10) is answered with the first piece whatever address it names; the pieces after it
    // need READ(16).
    one.machine->traffic.answer(simulator::scsi(0x28), {{bytes.begin(), bytes.begin() + 4096}});
    for (std::size_t piece = 1; piece < 6; ++piece)
      one.machine->traffic.answer(
          [=](const simulator::Passage& each) {
            // Byte 2 of READ(16) starts the 64-bit block address. Since piece is a size_t the sum
            // doesn't wrap: piece 1 is expected at 0x100000000.
            return each.block[0] == 0x88 && record_at<be64>(each.block, 2) == 0xFFFFFFF8 + 8 * piece;
          },
          {{bytes.begin() + 4096 * piece, bytes.begin() + 4096 * (piece + 1)}});
    return one.read();
  }

  simulator::Bytes bytes;
};

TEST(ReadDrive, FindsTheControllerThatMadeItPartOfAnArray) {
  using Mask = Interface::StorageMod::GlobalCapabilityMaskClass;
  const Attributes known = {{ATTR_NAME_RIS_VALID, "TRUE"},
                            {ATTR_NAME_CREATING_CONTROLLER_SERIAL_NUMBER, "CONTROLLER-00016"},
                            {ATTR_NAME_CREATING_CONTROLLER_DRIVE_BOX, "2"},
                            {ATTR_NAME_CREATING_CONTROLLER_DRIVE_BAY, "5"},
                            {ATTR_NAME_CREATING_CONTROLLER_DRIVE_INDEX, "3"}};
  const Attributes unknown = {{ATTR_NAME_RIS_VALID, "FALSE"}, {ATTR_NAME_CREATING_CONTROLLER_SERIAL_NUMBER, ""}};
  // Counts the reads of blocks in the log so far, READ(10) and READ(16) alike. The log keeps
  // growing, so a later count includes the earlier ones.
  const auto reads = [](const OneDrive& one) {
    return std::ranges::count_if(one.machine->traffic.log(), [](const auto& each) {
      return each.device == "sas-drive" && (each.block[0] == 0x28 || each.block[0] == 0x88);
    });
  };
  RecordOnDrive record;
  record.seal();
  {
    // The mask is off here, so even a valid record must cost no read of the drive.
    OneDrive one("controller", "sas-drive");
    expect(record.read(one), {{ATTR_NAME_RIS_VALID, ""}});
    EXPECT_EQ(reads(one), 0) << "nobody asked for it";
  }
  // This switch is shared by the whole program; it stays on for the rest of the test and is turned
  // off at its end.
  Mask::m_PDriveControllerInfo = true;
  OneDrive one("controller", "sas-drive");
  expect(record.read(one), known);
  EXPECT_EQ(reads(one), 6);
  // The second read sends its READ(10), then a READ(16) that fails, and stops: 6 + 2 = 8. The
  // record is then no longer valid, but the bay from the first read stays.
  one.machine->traffic.disturb(simulator::Fault::failed, simulator::scsi(0x88));
  expect(one.readAgain(), {{ATTR_NAME_RIS_VALID, "FALSE"}, {ATTR_NAME_CREATING_CONTROLLER_DRIVE_BAY, "5"}});
  EXPECT_EQ(reads(one), 8) << "none after the one that failed";

  // Each row spoils one thing: the signature at 16, the version at 25, the length at 40, and the
  // content at 5000.
  for (const auto& [place, text] : {std::pair{16u, "X"}, {25u, "\x08"}, {40u, "\1"}, {5000u, "X"}}) {
    RecordOnDrive broken = record;
    broken.put(place, text);
    // The first three are sealed again, so that the checksum agrees and only the spoiled field can
    // be the cause. The one at 5000 is left unsealed, so there the checksum is the cause.
    if (place != 5000) broken.seal();
    OneDrive other("controller", "sas-drive");
    expect(broken.read(other), unknown);
  }
  // Sizes that must be refused before any block is read. 0x800001 blocks of 512 bytes are 4 GiB
  // and 512 bytes, which would wrap to 512 in a 32-bit count.
  for (const std::uint32_t blocks : {0u, 0x800001u, 0xFFFFFFFFu}) {
    OneDrive other("controller", "sas-drive");
    other.tells([=](DriveStatus& s) { s.dwRISSize = blocks; });
    expect(other.read(), unknown);
    EXPECT_EQ(reads(other), 0) << blocks;
  }
  Mask::m_PDriveControllerInfo = false;
}

}  // namespace
