// The disks that the host sees, and what they are made of.
#include "storage/core/device_operation.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/host_bus_adapter.hpp"
#include "storage/schema/storage_volume.hpp"
#include "storage/service/logical_drive_configuration.hpp"
#include "storage/system/device_handle.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using Core::SysMod::DeviceField;
using Interface::SysMod::Discovery::StorageVolumeInformation;
using Schema::StorageVolume;
using told::value_of;
using Fields = std::vector<std::pair<DeviceField, std::string>>;

// The pairs go through a property table first, so a field named twice keeps its last text, and the
// volume gets its fields in the form that toDeviceInfo makes of them.
std::shared_ptr<StorageVolume> volume_with(const Fields& fields, const StorageVolumeInformation& information = {}) {
  Core::SysMod::PropertyTable table;
  for (const auto& [field, text] : fields) table[field] = text;
  return std::make_shared<StorageVolume>(toDeviceInfo(table), information);
}

TEST(StorageVolumes, AreKnownByWhatTheHostTells) {
  // The volume id wins over the serial number when both are told. A serial number alone is trimmed
  // and marked with VSN_, so " ABC " gives SV:VSN_ABC, and one of blanks still counts as told and
  // leaves the bare mark.
  const struct {
    Fields fields;
    std::string id;
  } cases[] = {
      {{{DeviceField::volume_id, "6005"}, {DeviceField::serial_number, "ABC"}}, "SV:6005"},
      {{{DeviceField::serial_number, " ABC "}}, "SV:VSN_ABC"},
      {{{DeviceField::serial_number, "  "}}, "SV:VSN_"},
  };
  for (const auto& [fields, id] : cases) EXPECT_EQ(volume_with(fields)->toString(), id);
  // With neither an id nor a serial number, the name has to come from the remaining fields. Two
  // such volumes must still be told apart, here by a node that one has and the other lacks.
  const Fields nameless = {{DeviceField::node, "/dev/sda"}};
  EXPECT_TRUE(volume_with(nameless)->toString().starts_with("SV:CHK_"));
  EXPECT_NE(volume_with(nameless)->toString(), volume_with({})->toString());

  // A parent keeps one child for volumes that are the same. The three here share their id, and the
  // adapter name decides: blanks around it don't count, so the second is the first again and two
  // children remain.
  const auto parent = std::make_shared<Schema::HostBusAdapter>("");
  for (const char* name : {"/dev/sda", " /dev/sda ", "/dev/sdb"})
    parent->receive(volume_with({{DeviceField::volume_id, "6005"}, {DeviceField::adapter_name, name}}));
  EXPECT_EQ(parent->children().size(), 2);
}

TEST(StorageVolumes, HaveTheAttributesThatTheHostKnows) {
  // The words are matched with their case, so "scsi" is as unknown as an empty text and both
  // become OTHER. SCSIPT is folded into SCSI.
  const std::pair<std::string_view, std::string_view> bus_types[] = {
      {"RAID", "RAID"}, {"SCSI", "SCSI"},  {"SCSIPT", "SCSI"}, {"ATA", "ATA"},
      {"NVME", "NVME"}, {"scsi", "OTHER"}, {"", "OTHER"}};
  for (const auto& [kind, expected] : bus_types)
    EXPECT_EQ(value_of(*volume_with({{DeviceField::interface_kind, std::string(kind)}}), ATTR_NAME_VOLUME_BUS_TYPE),
              expected);
  // A word other than the upper case YES and NO must not be taken for either answer, so "yes"
  // reads as an empty value.
  const std::pair<std::string_view, std::string_view> uses[] = {{"YES", "TRUE"}, {"NO", "FALSE"}, {"yes", ""}};
  for (const auto& [word, expected] : uses)
    EXPECT_EQ(value_of(*volume_with({{DeviceField::volume_in_use, std::string(word)}}), ATTR_NAME_VOLUME_IN_USE),
              expected);

  // The blocks count as 512 bytes whatever the block size says: 1000 * 512 is 512000, not 4096000.
  // A LUN of 0 is a real number and has to be published, not taken for one that is missing.
  const auto volume = volume_with({}, {.useableBlocks = 1000, .blockSize = 4096, .lunId = 0});
  EXPECT_EQ(value_of(*volume, ATTR_NAME_USEABLE_BYTES), "512000");
  EXPECT_EQ(value_of(*volume, ATTR_NAME_VOLUME_LUN_ID), "0");
  // What the host left out of the information gives no attribute at all, instead of one with a
  // made-up zero.
  EXPECT_FALSE(volume->hasAttribute(ATTR_NAME_HEADS));
  // Without a block size the useable bytes are left out too, although the size isn't a factor in
  // the sum above.
  EXPECT_FALSE(volume_with({}, {.useableBlocks = 1000})->hasAttribute(ATTR_NAME_USEABLE_BYTES));

  // The size is the largest number of 64 bits, so a signed or narrower conversion on the way to
  // the text would show.
  volume->receive(std::make_shared<Schema::DiskExtent>(
      Interface::SysMod::Discovery::StorageExtentInfo{.number = 3, .size = ~std::uint64_t{0}, .name = "data"}));
  const auto extent = volume->children().at(0);
  // An extent is named after its parent, so its name can be checked once the volume has received
  // it.
  EXPECT_EQ(extent->toString(), volume->toString() + ",DE:3");
  EXPECT_EQ(value_of(*extent, ATTR_NAME_DISK_EXTENT_SIZE), "18446744073709551615");
  EXPECT_EQ(value_of(*extent, ATTR_NAME_DISK_EXTENT_WINDOWS_DYNAMIC_DISK), "FALSE");
  EXPECT_TRUE(extent->hasAttribute(ATTR_NAME_DISK_EXTENT_MOUNT_POINT));
}

TEST(StorageVolumes, AreFoundBehindNvmeAdapters) {
  // The order matters below: a controller without drives, one with a drive, a host bus adapter
  // with a drive, one without, and at the end the NVMe drive, whose adapter is the last child of
  // the root.
  const Machine machine{"controller", "controller\nsas-drive", "host-bus-adapter\nsas-drive", "host-bus-adapter",
                        "nvme-drive"};
  const auto root = told::read(machine);
  std::vector<std::string> comments;
  for (const auto& adapter : root->children()) {
    const auto& reasons = adapter->unavailableOperationReasons();
    const auto reason = reasons.find(OPERATION_DISCOVER_STORAGE_VOLUMES);
    // An operation that isn't refused has no entry among the reasons and is noted as an empty
    // comment, which keeps the list in step with the adapters.
    comments.push_back(reason == reasons.end() ? "" : reason->second.getValueFor(ATTR_NAME_UNAVAILABLE_REASON_COMMENT));
  }
  // The comment of the NVMe adapter is dropped, so the comparison covers the first four adapters.
  comments.pop_back();
  EXPECT_EQ(comments,
            (std::vector<std::string>{"No physical drives means no possible logical drives or storage volumes", "", "",
                                      "No physical drives means no possible storage volumes"}));

  // Discovery succeeds on the adapters that gave a reason against it as well; they just add no
  // volumes. The one volume found hangs below the last adapter.
  Core::DeviceOperation discover(OPERATION_DISCOVER_STORAGE_VOLUMES);
  for (const auto& adapter : root->children()) EXPECT_TRUE(adapter->perform(discover));
  const auto volumes = Core::findDown<StorageVolume>(*root);
  ASSERT_EQ(volumes.size(), 1);
  EXPECT_EQ(volumes[0]->pParent(), root->children().back());
  EXPECT_EQ(value_of(*volumes[0], ATTR_NAME_VOLUME_BUS_TYPE), "NVME");
  volumes[0]->Reenumerate();
  EXPECT_TRUE(volumes[0]->children().empty());
}

TEST(StorageVolumes, AreLinkedWithWhatTheyAreMadeOf) {
  const Machine machine{"controller", "sas-drive serial=S\nlogical-drive\nexternal-controller", "host-bus-adapter",
                        "sas-drive serial=T"};
  const auto root = told::read(machine);
  const auto controller = root->children().at(0), adapter = root->children().at(1);
  // Gives the first device of a type, or null if the tree has none. The assertion below stops the
  // test before a null is dereferenced.
  const auto find = [&](std::string_view type) {
    for (const auto& device : Core::findDown<Core::Device>(*root))
      if (device->type() == type) return device;
    return std::shared_ptr<Core::Device>();
  };
  const auto drive = find(ATTR_VALUE_TYPE_PHYSICAL_DRIVE), logical = find(ATTR_VALUE_TYPE_LOGICAL_DRIVE),
             remote = find(ATTR_VALUE_TYPE_REMOTE_VOLUME), other = find(ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE);
  ASSERT_TRUE(drive && logical && remote && other);
  // The id is read from the device itself, so a volume matches by whatever the simulated machine
  // reports and not by a number repeated here.
  const auto identified = [](const Core::Device& device, std::string_view name) {
    return Fields{{DeviceField::volume_id, device.getValueFor(name)}};
  };
  const Fields of_logical = identified(*logical, ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER),
               of_remote = identified(*remote, ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER),
               of_drive = {{DeviceField::volume_model, "SAS9"}, {DeviceField::serial_number, "S"}};
  const auto raid = ATTR_VALUE_CONTROLLER_MODE_KESTROARRAY, hba = ATTR_VALUE_CONTROLLER_MODE_HBA,
             mixed = ATTR_VALUE_CONTROLLER_MODE_MIXED;
  // The mode of the controller decides which devices a volume is compared with. In RAID mode a
  // volume finds logical and remote ones but not the drive, in HBA mode the drive and the remote
  // one but not the logical drive. Without a mode the logical drive is still found. A physical
  // drive is matched by its WWID or by model and serial number together: behind the adapter the
  // serial number T alone finds nothing.
  const struct {
    Core::Device& system;
    std::string_view mode;
    Fields volume;
    std::shared_ptr<Core::Device> expected;
  } cases[] = {
      {*controller, raid, of_logical, logical},
      {*controller, raid, of_remote, remote},
      {*controller, raid, of_drive, nullptr},
      {*controller, hba, of_drive, drive},
      {*controller, hba, identified(*drive, ATTR_NAME_WWID), drive},
      {*controller, hba, of_logical, nullptr},
      {*controller, hba, of_remote, remote},
      {*controller, mixed, of_drive, drive},
      {*controller, mixed, of_logical, logical},
      {*controller, "", of_logical, logical},
      {*adapter, "", {{DeviceField::volume_model, "SAS9"}, {DeviceField::serial_number, "T"}}, other},
      {*adapter, "", {{DeviceField::serial_number, "T"}}, nullptr},
  };
  for (int number = 0; const auto& [system, mode, fields, expected] : cases) {
    SCOPED_TRACE(&system == adapter.get() ? "adapter" : mode);
    // The cases share one controller, so the mode left by the case before is taken away first.
    system.Clear(ATTR_NAME_CONTROLLER_MODE);
    system.Publish(ATTR_NAME_CONTROLLER_MODE, mode);
    Fields named = fields;
    // The running number makes each volume a child of its own. Several cases use the same id, and
    // volumes with equal id and adapter name would be taken for one.
    named.emplace_back(DeviceField::adapter_name, std::to_string(++number));
    const auto volume = volume_with(named);
    system.receive(volume);
    Core::DeviceOperation associate(OPERATION_ASSOCIATION_STORAGE_VOLUME_DEVICE);
    // Finding no partner isn't a failure: the operation succeeds and leaves an empty association.
    EXPECT_TRUE(volume->perform(associate));
    EXPECT_EQ(volume->getAssociation(ASSOCIATION_STORAGE_VOLUME_DEVICE),
              expected ? Core::Device::Devices{expected} : Core::Device::Devices{});
  }
  // The link can be followed from the logical drive too, which holds the volumes of the three
  // cases that expected it.
  const auto volumes = logical->getAssociation(ASSOCIATION_STORAGE_VOLUME_DEVICE);
  ASSERT_FALSE(volumes.empty());
  const auto is_in_use = [&] { return Schema::isLogicalDriveInUse(dynamic_cast<Schema::LogicalDrive&>(*logical)); };
  EXPECT_FALSE(is_in_use());
  // One volume in use is enough to make the logical drive in use; the others have told nothing.
  volumes.back()->PublishFlag(ATTR_NAME_VOLUME_IN_USE, true);
  EXPECT_TRUE(is_in_use());
}

}  // namespace
