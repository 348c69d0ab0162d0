#include "engine/hal/attribute_cache.hpp"

#include <gtest/gtest.h>

#include <utility>

#include "engine/hal/device_base.hpp"
#include "tests/support/hardware.hpp"

using namespace hal;

namespace {

using Bytes = Hardware::Bytes;

/// A reply that is zero but for some bytes.
Bytes reply(std::size_t size, std::initializer_list<std::pair<std::size_t, int>> bytes = {}) {
  Bytes made(size);
  for (const auto& [at, byte] : bytes) made.at(at) = static_cast<std::uint8_t>(byte);
  return made;
}

Bytes with_text(Bytes bytes, std::size_t at, std::string_view text) {
  std::ranges::copy(text, bytes.begin() + static_cast<std::ptrdiff_t>(at));
  return bytes;
}

/// What a controller tells of a package that answers with all of it.
Bytes in_package(const Bytes& status) {
  Bytes package = with_text(Bytes(48), 0, "rBlC");
  package.insert(package.end(), status.begin(), status.end());
  return package;
}

/// A controller with a SAS drive, and drives of other kinds behind a host bus adapter.
struct Devices : Hardware {
  Devices() {
    const auto interface = [this](std::string_view value) { return Attributes{{names::ATTR_NAME_INTERFACE, value}}; };
    add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
    add("drive", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, interface(names::ATTR_VALUE_INTERFACE_SAS), "ctrl");
    add("hba", names::ATTR_VALUE_TYPE_HBA);
    add("sata", names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE, interface(names::ATTR_VALUE_INTERFACE_SATA_SSD),
        "hba");
    add("nvme", names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE, interface("ATTR_VALUE_INTERFACE_NVME_SSD"),
        "hba");
    for (const char* each : {"drive", "sata"}) devices[each].attributes[names::ATTR_NAME_FIRMWARE_REVISION] = "CUT4";
  }
};

/// The cache, with a hand on the hardware behind it.
struct Cache {
  Cache() : Cache(std::make_unique<Devices>()) {}
  explicit Cache(std::unique_ptr<Devices> made) : hardware(*made), api(std::move(made)) {}

  Devices& hardware;
  StorageApiExtension api;
};

TEST(StorageApiExtension, ReadsExternalAttributesFromReplies) {
  const Bytes direct_controller = reply(1024, {{271, 0x02}, {287, 0x03}});
  const Bytes slow_controller = reply(1024, {{287, 0x03}});
  const Bytes waiting = with_text(reply(156, {{8, 2}}), 88, "HPD7");
  const Bytes package = in_package(waiting);
  const Bytes features = reply(60, {{1, 0xD0}, {3, 56}, {10, 1}, {11, 2}, {53, 0x89}});
  const Bytes features_online = reply(60, {{1, 0xD0}, {3, 56}, {41, 0x40}, {53, 0x40}});
  const Bytes short_features = reply(60, {{1, 0xD0}, {3, 6}, {10, 1}, {53, 0xFF}});
  const Bytes extended = reply(64, {{4, 0x40}, {12, 0x80}});
  const Bytes identity = with_text(reply(512, {{2 * 86, 1}, {2 * 120, 0x10}}), 46, "BADC2143");
  const Bytes inquiry = with_text(reply(95, {{2, 6}}), 8, "ATA     ");
  // Logs 01h (which only the other command reads), 30h, 41h and D0h.
  const Bytes logs = reply(512, {{0, 1}, {2, 1}, {0x60, 4}, {0x82, 1}, {0x1A0, 1}, {0x1FF, 1}});
  const Bytes modes = reply(512, {{20, 0x05}, {23, 0x80}});
  const std::string logs_30 = std::to_string((1ull << 0x30) | 1);

  using Answers = std::map<std::string, Bytes>;
  const struct {
    const char* device;
    Answers answers;
    std::vector<std::pair<std::string_view, Hardware::Text>> values;
  } cases[] = {
      {"ctrl",
       {{"BMIC_IdentifyController ctrl", direct_controller}},
       {{names::CtrlAttrImmediate, "1"}, {names::CtrlAttrFlashDirect, "1"}, {names::CtrlAttr4KiBZephal, "1"}}},
      {"ctrl",
       {{"BMIC_IdentifyController ctrl", slow_controller}},
       {{names::CtrlAttrImmediate, "0"}, {names::CtrlAttrFlashDirect, "0"}, {names::CtrlAttr4KiBZephal, "1"}}},
      {"drive",
       {{"BMIC_IdentifyPhysicalDrive drive", reply(2560, {{1223, 0x80}})}},
       {{names::PhysicalDriveAttrImmediate, "1"}}},
      {"drive",
       {{"BMIC_SenseDeferredUpdateStatus drive", waiting}},
       {{names::PhysicalDriveAttrDeferredFirmware, "HPD7"}}},
      {"drive",
       {{"BMIC_SenseDeferredUpdateStatus drive", package}},
       {{names::PhysicalDriveAttrDeferredFirmware, "HPD7"}}},
      {"drive",
       {{"SCSI_Inquiry drive", inquiry}},
       {{names::PhysicalDriveAttrSPCRev, "6"},
        {names::PhysicalDriveAttrVendor, names::PhysicalDriveAttrVendorValueQN},
        {names::ATTR_NAME_FIRMWARE_REVISION, "CUT4"}}},
      {"drive",
       {{"SCSI_Inquiry drive", with_text(inquiry, 8, "OTHER")}},
       {{names::PhysicalDriveAttrVendor, "OTHER   "}}},
      {"sata", {{"ATA_IdentifyDevice sata", identity}}, {{names::ATTR_NAME_FIRMWARE_REVISION, "ABCD1234"}}},
      {"sata", {}, {{names::ATTR_NAME_FIRMWARE_REVISION, "CUT4"}}},
      {"drive",
       {{"SCSI_GetVPDPage drive 208", features}},
       {{names::PhysicalDriveAttrDevBufSize, std::to_string(0x102 * 1024)},
        {names::PhysicalDriveAttrNDU, "0"},
        {names::PhysicalDriveAttrFastWrBufModes, "9"},
        {names::PhysicalDriveAttrTFWDL, "1"},
        {names::PhysicalDriveAttrFFWDL, "0"}}},
      {"drive",
       {{"SCSI_GetVPDPage drive 208", features_online}},
       {{names::PhysicalDriveAttrNDU, "1"}, {names::PhysicalDriveAttrFastWrBufModes, "31"}}},
      {"drive",
       {{"SCSI_GetVPDPage drive 208", short_features}, {"SCSI_ModeSense drive 9 0", reply(24, {{22, 0x40}})}},
       {{names::PhysicalDriveAttrDevBufSize, "0"},
        {names::PhysicalDriveAttrTFWDL, "0"},
        {names::PhysicalDriveAttrFFWDL, "1"}}},
      {"drive",
       {{"SCSI_GetVPDPage drive 134", extended}},
       {{names::PhysicalDriveAttrActivateUcode, "1"},
        {names::PhysicalDriveAttrPOA_SUP, "1"},
        {names::PhysicalDriveAttrHRA_SUP, "0"}}},
      {"nvme", {}, {{names::PhysicalDriveAttrActivateUcode, "2"}, {names::PhysicalDriveAttrSuppWrBufModes, "19"}}},
      {"drive", {}, {{names::PhysicalDriveAttrSuppWrBufModes, "8"}}},
      {"sata", {}, {{names::PhysicalDriveAttrSuppWrBufModes, "16"}}},
      {"sata", {{"ATA_IdentifyDevice sata", identity}}, {{names::PhysicalDriveAttrSuppWrBufModes, "24"}}},
      {"sata",
       {{"ATA_ReadLogExt sata 0 0", logs},
        {"ATA_ReadLogExt sata 48 3", modes},
        {"ATA_ReadLogExt sata 208 0", features}},
       {{names::PhysicalDriveAttrSuppWrBufModes, "11"},
        {names::PhysicalDriveAttrTFWDL, "1"},
        {names::PhysicalDriveAttrSuppGPLLogQWMask00, logs_30},
        {names::PhysicalDriveAttrSuppGPLLogQWMask40, "2"},
        {names::PhysicalDriveAttrSuppGPLLogQWMask80, "0"},
        {names::PhysicalDriveAttrSuppGPLLogQWMaskC0, std::to_string((1ull << 0x10) | 1ull << 63)}}},
      {"sata",
       {{"ATA_SMARTReadLog sata 0 0", logs}, {"ATA_SMARTReadLog sata 208 0", features}},
       {{names::PhysicalDriveAttrTFWDL, "1"},
        {names::PhysicalDriveAttrSuppSMARTLogQWMask00, std::to_string((1ull << 0x30) | 3)},
        {names::PhysicalDriveAttrSuppSMARTLogQWMask40, "2"},
        {names::PhysicalDriveAttrSuppSMARTLogQWMask80, "0"},
        {names::PhysicalDriveAttrSuppSMARTLogQWMaskC0, std::to_string(1ull << 0x10)}}},
      {"sata",
       {{"ATA_ReadLogExt sata 0 0", reply(512, {{0, 2}, {0x60, 1}})}},
       {{names::PhysicalDriveAttrSuppGPLLogQWMask00, "0"}}},
  };
  for (const auto& [device, answers, values] : cases) {
    Cache cache;
    cache.hardware.answers = answers;
    for (const auto& [symbol, value] : values) EXPECT_EQ(cache.api.getAttribute(device, symbol), value);
    cache.hardware.calls.clear();
    for (const auto& [symbol, value] : values) EXPECT_EQ(cache.api.getAttribute(device, symbol), value);
    EXPECT_TRUE(cache.hardware.calls.empty()) << cache.hardware.calls.front();
  }
}

TEST(StorageApiExtension, HasNoValueForWhatADeviceDoesntTell) {
  const Bytes waiting = with_text(reply(156, {{8, 1}}), 88, "HPD7");
  const struct {
    const char* device;
    std::string_view attribute;
    const char* command;
    Bytes answer;
  } cases[] = {
      {"drive", names::PhysicalDriveAttrDeferredFirmware, "BMIC_SenseDeferredUpdateStatus drive",
       Bytes(waiting.begin(), waiting.begin() + 91)},
      {"drive", names::PhysicalDriveAttrDeferredFirmware, "BMIC_SenseDeferredUpdateStatus drive",
       in_package({waiting.begin(), waiting.begin() + 91})},
      {"drive", names::PhysicalDriveAttrDeferredFirmware, "BMIC_SenseDeferredUpdateStatus drive",
       with_text(waiting, 8, "\x10")},
      {"sata", names::PhysicalDriveAttrDeferredFirmware, "BMIC_SenseDeferredUpdateStatus sata", waiting},
      {"drive", names::PhysicalDriveAttrVendor, "SCSI_Inquiry drive", reply(94)},
      {"drive", names::PhysicalDriveAttrDevBufSize, "SCSI_GetVPDPage drive 208", reply(60, {{3, 56}})},
      {"sata", names::PhysicalDriveAttrPOA_SUP, "SCSI_GetVPDPage sata 134", reply(64, {{12, 0x80}})},
      {"ctrl", names::PhysicalDriveAttrVendorValueQN, "", {}},
  };
  for (const auto& [device, attribute, command, answer] : cases) {
    Cache cache;
    cache.hardware.answers[command] = answer;
    EXPECT_EQ(cache.api.getAttribute(device, attribute), "") << command;
  }
}

TEST(StorageApiExtension, RemembersWhatTheLibrarySaysUntilRefreshed) {
  Cache cache;
  const std::string_view name = names::ATTR_NAME_FIRMWARE_VERSION;
  std::string& version = cache.hardware.devices["ctrl"].attributes[name];
  EXPECT_EQ(cache.api.getAttribute("ctrl", name), "");
  version = "1";
  EXPECT_EQ(cache.api.getAttribute("ctrl", name), "1") << "a missing value is asked for again";

  const std::function<void()> renewals[] = {[&] { cache.api.refresh("ctrl"); }, [&] { cache.api.refresh(); },
                                            [&] { cache.api.reenumerate("ctrl"); }, [&] { cache.api.reenumerate(); }};
  for (const auto& renew : renewals) {
    const std::string known = version;
    version += "+";
    EXPECT_EQ(cache.api.getAttribute("ctrl", name), known);
    renew();
    EXPECT_EQ(cache.api.getAttribute("ctrl", name), version);
  }
  EXPECT_EQ(cache.hardware.calls,
            (std::vector<std::string>{"refresh ctrl", "refresh ", "reenumerate ctrl", "reenumerate "}));
}

TEST(StorageApiExtension, ShowsWhatItRemembers) {
  Cache cache;
  EXPECT_EQ(cache.api.dumpCache(), "");
  cache.hardware.devices["ctrl"].attributes = {{"A", "x"}, {"LongName", "yz"}};
  for (const char* name : {"LongName", "A", "A", "none", "none"}) cache.api.getAttribute("ctrl", name);
  EXPECT_EQ(cache.api.dumpCache(),
            "[ctrl][A]        => x\n"
            "[ctrl][LongName] => yz\n"
            "[ctrl][none]     => ");
  EXPECT_EQ(cache.api.getStatisticsReport(),
            "Devices with cached attributes: 1\n"
            "Total cached attributes:        3\n"
            "Total cache size (B):           3\n"
            "Cache hits:                     1\n"
            "Cache misses:                   4\n");
}

/// The controller may have been looked at again, and not have told of its arrays.
TEST(StorageApiExtension, VouchesForNoArrayThatIsGone) {
  Cache cache;
  cache.hardware.devices["drive"].attributes[names::ATTR_NAME_DRIVE_TYPE] = names::ATTR_VALUE_DRIVE_TYPE_DATA;
  cache.hardware.add("array", names::ATTR_VALUE_TYPE_ARRAY, {{names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK}});
  DeviceBase drive("drive", &cache.api), array("array", &cache.api);
  drive.addAssociate(array);
  EXPECT_TRUE(drive.areAssociatesOk());
  cache.hardware.devices.erase("array");
  EXPECT_FALSE(drive.areAssociatesOk());
}

TEST(StorageApiExtension, NamesAdaptersByTheirKind) {
  const struct {
    std::string_view adapter, type;
  } cases[] = {{names::ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA, names::ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA},
               {names::ATTR_VALUE_ADAPTER_TYPE_NVME, names::ATTR_VALUE_ADAPTER_TYPE_NVME},
               {names::ATTR_VALUE_ADAPTER_TYPE_KESTRO_ARRAY, names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA}};
  for (const auto& [adapter, type] : cases) {
    Cache cache;
    cache.hardware.devices["hba"].attributes[names::ATTR_NAME_ADAPTER_TYPE] = adapter;
    EXPECT_EQ(cache.api.getAttribute("hba", names::ATTR_NAME_TYPE), type);
  }
}

}  // namespace
