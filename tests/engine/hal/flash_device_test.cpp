/*
 * Checks in which ways a drive's firmware can be written and how the program finds out that the
 * new firmware runs. Behind an array controller the question is whether the controller does the
 * flashing; behind a host bus adapter it is which buffer modes suit the drive, and in which order.
 * Both fixtures are Hardware objects themselves and hand this to the devices they hold, so a test
 * can change an attribute and ask again. set_online changes the environment of the whole process,
 * and its setting outlasts a test.
 */
#include "engine/hal/flash_device.hpp"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "engine/runtime/extensions.hpp"
#include "tests/support/hardware.hpp"
#include "tests/support/machine.hpp"

using namespace hal;

namespace {

using FlashType = FlashDeviceBase::FlashType;
constexpr FlashType ndu = FlashType::ndu, deferred = FlashType::deferred;

/// A drive on a port of a controller that flashes its drives itself.
struct DriveBehindController : testing::Test, Hardware {
  DriveBehindController() {
    set_online(true);
    add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, {{names::CtrlAttrImmediate, "1"}});
    add("drive", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE,
        {{names::PhysicalDriveAttrImmediate, "1"}, {names::ATTR_NAME_INTERFACE, names::ATTR_VALUE_INTERFACE_SAS}});
    add("port", names::ATTR_VALUE_TYPE_PORT);
    // The devices are optional members so that they can be made after their entries are in place.
    // As members they are destroyed before the Hardware base they point to.
    ctrl.emplace("ctrl", this);
    drive.emplace("drive", this);
    port.emplace("port", this);
    ctrl->addChild(*drive);
    drive->addAssociate(*port);
  }

  // The variable's presence means offline. The fixture's constructor clears it, since an earlier
  // test may have left it set.
  static void set_online(bool online) { online ? unsetenv("ZIDOVUD") : setenv("ZIDOVUD", "1", 1); }

  std::string& attribute(const std::string& id, std::string_view symbol) { return devices[id].attributes[symbol]; }

  std::optional<FlashDevice::Ctrl> ctrl;
  std::optional<FlashDevice::Disk> drive;
  std::optional<FlashDeviceBase> port;
};

// A host bus adapter mode, present or pending, on the controller, the port or the drive takes the
// drive away from the controller, and so do the 4kn types. Mixed mode does not, and
// CtrlAttrFlashDirect rules out ndu but not deferred.
TEST_F(DriveBehindController, IsFlashedByItUnlessTheHostOwnsTheDrive) {
  const struct {
    const char* device;
    std::string_view attribute;
    std::string_view value;
    // These two columns share their names with the constants above: each.ndu is the expected
    // answer, plain ndu the flash type asked about.
    bool ndu;
    bool deferred;
  } cases[] = {
      {"ctrl", names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_MIXED, true, true},
      {"ctrl", names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_HBA, false, false},
      {"ctrl", names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_UNKNOWN, false, false},
      {"ctrl", names::ATTR_NAME_PENDING_CONTROLLER_MODE, names::ATTR_VALUE_PENDING_CONTROLLER_MODE_HBA, false, false},
      {"ctrl", names::CtrlAttrFlashDirect, "1", false, true},
      {"ctrl", names::ATTR_NAME_CONTROLLER_ZMR_MODE, names::ATTR_VALUE_CONTROLLER_ZMR_MODE_TRUE, false, false},
      {"ctrl", names::ATTR_NAME_TYPE, names::ATTR_VALUE_TYPE_HBA, false, false},
      {"drive", names::ATTR_NAME_TYPE, names::PhysicalDrive4knAttrNameType, false, false},
      {"drive", names::ATTR_NAME_DRIVE_TYPE, names::PhysicalDriveAttrTypeValue4kn, false, false},
      {"drive", names::ATTR_NAME_DRIVE_TYPE, names::ATTR_VALUE_DRIVE_TYPE_HBA_MODE, false, false},
      {"drive", names::ATTR_NAME_DRIVE_TYPE, names::ATTR_VALUE_DRIVE_TYPE_HBA_MODE_PENDING, false, false},
      {"port", names::ATTR_NAME_PORT_MODE, names::ATTR_VALUE_PORT_MODE_HBA, false, false},
      {"port", names::ATTR_NAME_PENDING_PORT_MODE, names::ATTR_VALUE_PENDING_PORT_MODE_HBA, false, false},
      {"port", names::ATTR_NAME_PORT_MODE, names::ATTR_VALUE_PORT_MODE_MIXED, true, true},
  };
  for (const auto& each : cases) {
    std::string& attribute = this->attribute(each.device, each.attribute);
    // The old value is put back after the checks, so that a row's change does not reach the next
    // row.
    const std::string before = std::exchange(attribute, each.value);
    EXPECT_EQ(drive->useDDFF(ndu), each.ndu) << attribute;
    EXPECT_EQ(drive->useDDFF(deferred), each.deferred) << attribute;
    attribute = before;
  }
  // A pending mixed port mode together with an unassigned drive hands the drive to the host.
  attribute("port", names::ATTR_NAME_PENDING_PORT_MODE) = names::ATTR_VALUE_PENDING_PORT_MODE_MIXED;
  attribute("drive", names::ATTR_NAME_DRIVE_TYPE) = names::ATTR_VALUE_DRIVE_TYPE_UNASSIGNED;
  EXPECT_FALSE(drive->useDDFF(deferred));
}

TEST_F(DriveBehindController, TakesFirmwareAtOnceOnlyWhenBothCan) {
  attribute("drive", names::PhysicalDriveAttrSuppWrBufModes) = "8";
  EXPECT_EQ(drive->toStr(ndu), "NDU DDFF");
  EXPECT_EQ(drive->toStr(deferred), "Deferred DDFF");
  // Behind this controller even the question for deferred yields mode 7 marked as ndu, twice in a
  // row.
  const std::vector<FlashDevice::Disk::_WriteBufferModeDesc> twice(2, {ndu, 0x07, 0});
  EXPECT_EQ(drive->getWriteBufferModeDescs(deferred), twice);
  for (const auto& [device, symbol] :
       {std::pair("ctrl", names::CtrlAttrImmediate), {"drive", names::PhysicalDriveAttrImmediate}}) {
    attribute(device, symbol) = "0";
    // With false as second argument an unsupported type is refused and the stored one stays
    // unknown. With true, as for ctrl below, the type is stored although the answer is false.
    EXPECT_FALSE(drive->setFlashType(ndu, false));
    EXPECT_EQ(drive->getFlashType(), FlashType::unknown);
    attribute(device, symbol) = "1";
  }
  EXPECT_TRUE(drive->setFlashType(ndu, false));
  EXPECT_FALSE(ctrl->setFlashType(ndu, true));
  EXPECT_EQ(ctrl->getFlashType(), ndu);
}

/// A drive behind a host bus adapter.
struct Drive : Hardware {
  Drive(std::string_view interface, Attributes attributes = {}) {
    // Set last, so it replaces an interface given in attributes.
    attributes[names::ATTR_NAME_INTERFACE] = interface;
    add("hba", names::ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA);
    add("drive", names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE, attributes);
    hba.emplace("hba", this);
    drive.emplace("drive", this);
    hba->addChild(*drive);
  }

  std::optional<FlashDevice::Ctrl> hba;
  std::optional<FlashDevice::Disk> drive;
};

constexpr std::string_view sas = names::ATTR_VALUE_INTERFACE_SAS_SSD, sata = names::ATTR_VALUE_INTERFACE_SATA,
                           nvme = names::ATTR_VALUE_INTERFACE_NVME_SSD, other = names::ATTR_VALUE_INTERFACE_NVME_HDD;

TEST(Drive, TellsTheWaysToFlashIt) {
  const struct {
    std::string_view interface;
    const char *standard, *activation, *resets;
    // The supported mask is decimal text. In it 8 allows mode 07 and 16 allows mode 05, so 24
    // gives both in the first deferred row. A text that is no number leaves no way at all.
    const char *fast, *supported, *transparent;
    FlashType type;
    const char* ways;
    // In the one offline row a drive with transparent 0 gets the full list, which is cut down to
    // mode 07 when online.
    bool online = true;
  } cases[] = {
      {sas, "5", "", "", "", "16", "1", ndu, "05 05 "},
      {sas, "7", "2", "", "8", "3", "1", ndu, "07 0e "},
      {sas, "5", "", "", "8", "31", "1", ndu, "07 07 0e 05 05 0d "},
      {sas, "5", "", "", "8", "31", "0", ndu, "07 07 "},
      {sas, "5", "", "", "8", "31", "0", ndu, "07 07 0e 05 05 0d ", false},
      {sata, "", "", "", "0", "31", "1", ndu, "07 0e 0d 05 "},
      {nvme, "7", "1", "", "0", "31", "1", ndu, "0e 05 "},
      {other, "6", "0", "", "0", "31", "1", ndu, "07 0e 0d 05 "},
      {other, "6", "2", "", "0", "31", "1", ndu, "0e 0d "},
      {sas, "6", "2", "", "0", "24", "0", deferred, "07 05 "},
      {sas, "6", "1", "1", "0", "31", "0", deferred, "0e 0d/6 "},
      {sata, "", "", "", "0", "3", "0", deferred, ""},
      {sas, "5", "", "", "", "many", "1", ndu, ""},
  };
  for (const auto& each : cases) {
    DriveBehindController::set_online(each.online);
    Drive host(each.interface);
    auto& attributes = host.devices["drive"].attributes;
    attributes[names::PhysicalDriveAttrSPCRev] = each.standard;
    attributes[names::PhysicalDriveAttrActivateUcode] = each.activation;
    attributes[names::PhysicalDriveAttrPOA_SUP] = attributes[names::PhysicalDriveAttrHRA_SUP] = each.resets;
    attributes[names::PhysicalDriveAttrFastWrBufModes] = each.fast;
    attributes[names::PhysicalDriveAttrSuppWrBufModes] = each.supported;
    attributes[names::PhysicalDriveAttrTFWDL] = each.transparent;
    std::string ways;
    for (const auto& way : host.drive->getWriteBufferModeDescs(each.type)) {
      EXPECT_EQ(way.flash_type, each.type);
      // The leading 0 makes a one-digit mode two digits wide, and /6 marks a way that has mode
      // specific bits.
      ways += "0" + Extensions::Number::toHex(way.mode) + (way.mode_specific ? "/6 " : " ");
    }
    EXPECT_EQ(ways, each.ways);
    EXPECT_EQ(host.drive->supportFlashType(each.type), !ways.empty());
    EXPECT_EQ(host.drive->useDownloadMicrocode(), each.interface == sata);
  }
}

Hardware::Bytes inquiry(std::string_view revision) {
  Hardware::Bytes bytes(95);
  // SCSI inquiry data has the product revision from byte 32 on.
  std::ranges::copy(revision, bytes.begin() + 32);
  return bytes;
}

Hardware::Bytes identity(std::string_view revision) {
  Hardware::Bytes bytes(512);
  // ATA identify data has the firmware revision from word 23, which is byte 46, with the two bytes
  // of each word swapped, so ABCD is stored as BADC. The text needs at least eight characters.
  for (std::size_t i = 0; i < 8; ++i) bytes[46 + (i ^ 1)] = revision[i];
  return bytes;
}

TEST(Drive, RunsTheFirmwareThatItReports) {
  const Machine machine{};
  const struct {
    std::string_view interface;
    // A SAS drive has to report the whole version, and for NVMe the version has to end with the
    // revision. For SATA, XY1234 matches ABCD1234, as both end in 1234, while HPG123 is matched
    // from its start.
    const char *revision, *version;
    bool runs;
  } cases[] = {
      {sata, "ABCD1234", "XY1234", true},
      {sata, "ABCD1234", "ABCD", false},
      {sata, "  12    ", "1234", false},
      {sata, "HPG123  ", "HPG1", true},
      {sata, "HPG123  ", "HPG123", true},
      {sata, "HPG123  ", "HPG2", false},
      {sata, "ABCD1234", "", false},
      {sas, "HPD1", "HPD1", true},
      {sas, "HPD1", "HPD2", false},
      {sas, "HPD1", "HPD", false},
      {sas, "", "", false},
      {sas, "    ", "    ", false},
      {nvme, "HPK1", "XYHPK1", true},
      {nvme, "HPK1", "HPK1XY", false},
  };
  for (const auto& each : cases) {
    Drive host(each.interface);
    // SATA drives are asked with identify and the others with inquiry, so the answer is stored
    // under the command that will come.
    if (each.interface == sata)
      host.answers["ATA_IdentifyDevice drive"] = identity(each.revision);
    else
      host.answers["SCSI_Inquiry drive"] = inquiry(each.revision);
    EXPECT_EQ(host.drive->isNDUStatusOk(each.version), each.runs) << each.revision << " as " << each.version;
  }
}

TEST(Drive, IsGivenTimeToChangeOver) {
  const Machine machine{};
  for (const auto& [online, attempts] : {std::pair(true, 5), {false, 15}}) {
    DriveBehindController::set_online(online);
    Drive host(sas);
    host.answers["SCSI_Inquiry drive"] = inquiry("HPD1");
    // A drive that goes on reporting the old revision is asked 5 times, or 15 when offline, and
    // then the answer is false. That is not the same as nullopt, the result below for a drive that
    // gives no answer.
    EXPECT_EQ(host.drive->isNDUStatusOk("HPD2"), false);
    EXPECT_EQ(host.calls.size(), attempts);

    host.answers.clear();
    const auto start = machine->steady_now();
    EXPECT_EQ(host.drive->isNDUStatusOk("HPD2"), std::nullopt);
    // The exact time can be expected because the clock is read from machine.
    EXPECT_EQ(machine->steady_now() - start, std::chrono::minutes(2));

    host.calls.clear();
    // The new revision appears during the third call and before its answer is taken, so that call
    // already succeeds. The calls are cleared first to make the count start at zero.
    host.on_call = [&](const std::string& call) {
      if (host.calls.size() == 3) host.answers[call] = inquiry("HPD2");
    };
    EXPECT_EQ(host.drive->isNDUStatusOk("HPD2"), true);
    EXPECT_EQ(host.calls.size(), 3u);
  }
}

}  // namespace
