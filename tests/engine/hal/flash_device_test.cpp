#include "engine/hal/flash_device.hpp"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "engine/runtime/extensions.hpp"
#include "tests/support/hardware.hpp"
#include "tests/support/machine.hpp"

using namespace hal;

namespace {

using S = AttributeSymbols;
using FlashType = FlashDeviceBase::FlashType;
constexpr FlashType ndu = FlashType::ndu, deferred = FlashType::deferred;

/// A drive on a port of a controller that flashes its drives itself.
struct DriveBehindController : testing::Test, Hardware {
  DriveBehindController() {
    set_online(true);
    add("ctrl", CtrlAttrNameType, {{CtrlAttrImmediate, "1"}});
    add("drive", PhysicalDriveAttrNameType,
        {{PhysicalDriveAttrImmediate, "1"}, {PhysicalDriveAttrInterface, PhysicalDriveAttrInterfaceValueSAS}});
    add("port", PortAttrNameType);
    ctrl.emplace("ctrl", this);
    drive.emplace("drive", this);
    port.emplace("port", this);
    ctrl->addChild(*drive);
    drive->addAssociate(*port);
  }

  static void set_online(bool online) { online ? unsetenv("ZIDOVUD") : setenv("ZIDOVUD", "1", 1); }

  std::string& attribute(const std::string& id, Symbol symbol) { return devices[id].attributes[this->*symbol]; }

  std::optional<FlashDevice::Ctrl> ctrl;
  std::optional<FlashDevice::Disk> drive;
  std::optional<FlashDeviceBase> port;
};

TEST_F(DriveBehindController, IsFlashedByItUnlessTheHostOwnsTheDrive) {
  const struct {
    const char* device;
    Symbol attribute;
    Symbol value;  ///< none: "1"
    bool ndu;
    bool deferred;
  } cases[] = {
      {"ctrl", &S::CtrlAttrControllerMode, &S::CtrlAttrControllerModeValueMixed, true, true},
      {"ctrl", &S::CtrlAttrControllerMode, &S::CtrlAttrControllerModeValueHba, false, false},
      {"ctrl", &S::CtrlAttrControllerMode, &S::CtrlAttrControllerModeValueUnknown, false, false},
      {"ctrl", &S::CtrlAttrPendingControllerMode, &S::CtrlAttrPendingControllerModeValueHba, false, false},
      {"ctrl", &S::CtrlAttrFlashDirect, nullptr, false, true},
      {"ctrl", &S::CtrlAttrZmrMode, &S::CtrlAttrZmrModeValueTrue, false, false},
      {"ctrl", &S::AttrType, &S::HbaAttrNameType, false, false},
      {"drive", &S::AttrType, &S::PhysicalDrive4knAttrNameType, false, false},
      {"drive", &S::PhysicalDriveAttrType, &S::PhysicalDriveAttrTypeValue4kn, false, false},
      {"drive", &S::PhysicalDriveAttrType, &S::PhysicalDriveAttrTypeValueHba, false, false},
      {"drive", &S::PhysicalDriveAttrType, &S::PhysicalDriveAttrTypeValuePendingHba, false, false},
      {"port", &S::PortAttrMode, &S::PortAttrModeValueHba, false, false},
      {"port", &S::PortAttrPendingMode, &S::PortAttrPendingModeValueHba, false, false},
      {"port", &S::PortAttrMode, &S::PortAttrModeValueMixed, true, true},
  };
  for (const auto& each : cases) {
    std::string& attribute = this->attribute(each.device, each.attribute);
    const std::string before = std::exchange(attribute, each.value ? this->*each.value : "1");
    EXPECT_EQ(drive->useZephal(ndu), each.ndu) << attribute;
    EXPECT_EQ(drive->useZephal(deferred), each.deferred) << attribute;
    attribute = before;
  }
  attribute("port", &S::PortAttrPendingMode) = PortAttrPendingModeValueMixed;
  attribute("drive", &S::PhysicalDriveAttrType) = PhysicalDriveAttrTypeValueUnassigned;
  EXPECT_FALSE(drive->useZephal(deferred));
}

TEST_F(DriveBehindController, TakesFirmwareAtOnceOnlyWhenBothCan) {
  attribute("drive", &S::PhysicalDriveAttrSuppWrBufModes) = "8";
  EXPECT_EQ(drive->toStr(ndu), "NDU DDFF");
  EXPECT_EQ(drive->toStr(deferred), "Deferred DDFF");
  const std::vector<FlashDevice::Disk::_WriteBufferModeDesc> twice(2, {ndu, 0x07, 0});
  EXPECT_EQ(drive->getWriteBufferModeDescs(deferred), twice);
  for (const auto& [device, symbol] :
       {std::pair("ctrl", &S::CtrlAttrImmediate), {"drive", &S::PhysicalDriveAttrImmediate}}) {
    attribute(device, symbol) = "0";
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
  Drive(Symbol interface, Attributes attributes = {}) {
    attributes[PhysicalDriveAttrInterface] = this->*interface;
    add("hba", HbaAttrAdapterTypeValueCsmi);
    add("drive", NonKestroDriveAttrNameType, attributes);
    hba.emplace("hba", this);
    drive.emplace("drive", this);
    hba->addChild(*drive);
  }

  std::optional<FlashDevice::Ctrl> hba;
  std::optional<FlashDevice::Disk> drive;
};

constexpr Symbol sas = &S::PhysicalDriveAttrInterfaceValueSSSAS, sata = &S::PhysicalDriveAttrInterfaceValueSATA,
                 nvme = &S::PhysicalDriveAttrValueNvmeSsd, other = &S::PhysicalDriveAttrValueNvmeHdd;

TEST(Drive, TellsTheWaysToFlashIt) {
  const struct {
    Symbol interface;
    const char *standard, *activation, *resets;
    const char *fast, *supported, *transparent;
    FlashType type;
    const char* ways;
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
    attributes[host.PhysicalDriveAttrSPCRev] = each.standard;
    attributes[host.PhysicalDriveAttrActivateUcode] = each.activation;
    attributes[host.PhysicalDriveAttrPOA_SUP] = attributes[host.PhysicalDriveAttrHRA_SUP] = each.resets;
    attributes[host.PhysicalDriveAttrFastWrBufModes] = each.fast;
    attributes[host.PhysicalDriveAttrSuppWrBufModes] = each.supported;
    attributes[host.PhysicalDriveAttrTFWDL] = each.transparent;
    std::string ways;
    for (const auto& way : host.drive->getWriteBufferModeDescs(each.type)) {
      EXPECT_EQ(way.flash_type, each.type);
      ways += "0" + Extensions::Number::toHex(way.mode) + (way.mode_specific ? "/6 " : " ");
    }
    EXPECT_EQ(ways, each.ways);
    EXPECT_EQ(host.drive->supportFlashType(each.type), !ways.empty());
    EXPECT_EQ(host.drive->useDownloadMicrocode(), each.interface == sata);
  }
}

Hardware::Bytes inquiry(std::string_view revision) {
  Hardware::Bytes bytes(95);
  std::ranges::copy(revision, bytes.begin() + 32);
  return bytes;
}

Hardware::Bytes identity(std::string_view revision) {
  Hardware::Bytes bytes(512);
  for (std::size_t i = 0; i < 8; ++i) bytes[46 + (i ^ 1)] = revision[i];
  return bytes;
}

TEST(Drive, RunsTheFirmwareThatItReports) {
  const Machine machine{};
  const struct {
    Symbol interface;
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
    const auto start = machine->now();
    EXPECT_FALSE(host.drive->isNDUStatusOk("HPD2"));
    EXPECT_EQ(host.calls.size(), attempts);
    EXPECT_GE(machine->now() - start, std::chrono::seconds(attempts - 1));

    host.calls.clear();
    host.on_call = [&](const std::string& call) {
      if (host.calls.size() == 3) host.answers[call] = inquiry("HPD2");
    };
    EXPECT_TRUE(host.drive->isNDUStatusOk("HPD2"));
    EXPECT_EQ(host.calls.size(), 3u);
  }
}

}  // namespace
