// The two files that travel between the engine and the update manager.
#include <gtest/gtest.h>

#include <fstream>

#include "engine/hal/device_tree_builder.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/xml/discovery_xml_handler.hpp"
#include "tests/support/hardware.hpp"
#include "tests/support/temporary_folder.hpp"

using Extensions::String::replaceAll;
using KestroComponent::ComponentXmlHandler;
using KestroComponent::DiscoveryXmlHandler;
using KestroComponent::SelectionXmlHandler;
using FlashType = hal::FlashDeviceBase::FlashType;

namespace {

/// Storage hardware, the tree of it, and drives that the tree doesn't know.
class DiscoveryAndSelection : public testing::Test {
 protected:
  // Members are built before this body runs, so it may already use hardware and component. A test
  // that needs another package version calls describe_package again.
  DiscoveryAndSelection() {
    // This entry names no device. The test of when a package takes effect replaces the set with
    // entries that end in a drive's ID, so that one drive can fail the check and another pass it.
    hardware.failing = {"NVME_NDU_Check"};
    describe_package("QNG10005");
  }

  // Parsing again replaces the description, so a test can change the version halfway. The version
  // goes unescaped into a single-quoted attribute and must hold no quote or markup.
  void describe_package(const std::string& version) {
    component.parse("<component><filename>CP000001.zvexe</filename><version value='" + version +
                    "'/><name><name_xlate lang='en'>Drives</name_xlate></name>"
                    "<alt_name><alt_name_xlate lang='en'>R&amp;D drives</alt_name_xlate></alt_name>"
                    "<sw_keys><sw_keys_and><sw_key name='XY100'><sw_key_expectedpath>firmware:sd:disk"
                    "</sw_key_expectedpath></sw_key></sw_keys_and></sw_keys></component>");
  }

  // The insert leaves keys alone that the caller has passed, so the values here only fill gaps: a
  // drive passed with firmware 0006 keeps it instead of QNG10004. The package's QNG10005 is thus
  // an upgrade unless a test says otherwise.
  void add_drive(const std::string& id, Hardware::Attributes attributes, const std::string& parent = "") {
    attributes.insert({{names::ATTR_NAME_INTERFACE, names::ATTR_VALUE_INTERFACE_SAS},
                       {names::PhysicalDriveAttrVendor, names::PhysicalDriveAttrVendorValueQN},
                       {names::ATTR_NAME_DRIVE_MODEL, "QN XY100"},
                       {names::ATTR_NAME_FIRMWARE_REVISION, "QNG10004"},
                       {names::PhysicalDriveAttrFastWrBufModes, "11"}});
    hardware.add(id, names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE, attributes, parent);
  }

  /// All devices of the tree, rebuilt from the hardware.
  hal::FlashDevices devices() {
    // The tree is built from what hardware holds now, so changes to hardware show only after
    // another call. Every ID in hardware must lead to a flash device, as the cast gives null for
    // anything else and null would land in the set.
    hal::DeviceTreeBuilder(hardware).build(root);
    hal::FlashDevices found;
    for (const auto& [id, device] : hardware.devices)
      found.insert(dynamic_cast<hal::FlashDeviceBase*>(root.findDevice(id)));
    return found;
  }

  // A drive from outside the tree. Its serial number, enclosure and slot come back in the ID
  // MC:SV1,PD:0:252:4, and its model is listed as M9, without the leading QN and the spaces.
  DunmarDrive megaraid_drive() const {
    DunmarDrive drive;
    drive.controller.serial_number = "SV1";
    drive.enclosure_id = 252;
    drive.slot = 4;
    drive.model = "QN  M9";
    drive.firmware = "AB0004";
    drive.component_firmware = "AB0005";
    // Called once both firmware versions are set: AB0004 installed and AB0005 in the package make
    // the action an upgrade.
    drive.generateAction();
    return drive;
  }

  // A new handler for each call, so no devices or image folders of an earlier file remain. The
  // version comes from the package alone, since no directory is added.
  std::string discover() {
    DiscoveryXmlHandler discovery(component);
    discovery.addDevices(devices());
    return discovery.generate();
  }

  Hardware hardware;
  hal::FlashDeviceBase root{"", nullptr};
  ComponentXmlHandler component;
};

/// An element of a discovery file below the device's.
std::string value(const std::string& text, const std::string& element, std::size_t device = 0) {
  // Reading with the selection's handler also checks the file: parse throws if the list of
  // devices, an action or a takes_effect is missing. The device index starts at 0 and follows the
  // order in the file.
  SelectionXmlHandler file;
  file.parse(text);
  return file.getNode("").getElement("devices/device", device)["fw_item/" + element + "/value"];
}

// Compares the complete text, so a change of order, indentation or escaping fails here. The drive
// of the tree has a location and a serial number, while the one from outside has neither element.
// The package is deferred as its first device is, although the second is immediate. The ampersand
// of the alternative name is written as a numeric reference.
TEST_F(DiscoveryAndSelection, FileHasItsForm) {
  add_drive("PD:1", {{names::ATTR_NAME_PORT, "1I"},
                     {names::ATTR_NAME_BOX, "2"},
                     {names::ATTR_NAME_BAY, "3"},
                     {names::ATTR_NAME_SERIAL_NUMBER, "S1"}});
  const std::vector<DunmarDrive> drives = {megaraid_drive()};
  DiscoveryXmlHandler discovery(component);
  discovery.setZcommanline(true);
  discovery.addDevices(devices());
  discovery.addDrives(drives);
  discovery.addOption("Use deferred update on selected devices", "false");
  EXPECT_EQ(discovery.generate(), R"(<qn_rom_discovery version="2.0.2.0">
	<type value="firmware:sd:disk" />
	<alt_name value="R&#38;D drives" />
	<version value="QNG10005" />
	<takes_effect value="deferred" />
	<enable_device_select>true</enable_device_select>
	<user_options>
		<user_option name="Use deferred update on selected devices" value="false" />
	</user_options>
	<devices>
		<device id="PD:1">
			<controller_id value="" />
			<product_id value="XY100" />
			<physical_location value="1I:2:3" />
			<drive_serialnumber value="S1" />
			<fw_item>
				<type value="disk" />
				<firmware_id value="" />
				<takes_effect value="deferred" />
				<version value="0005" />
				<active_version value="0004" />
				<action value="upgrade" />
				<duration value="3" />
				<shared value="no" />
			</fw_item>
		</device>
		<device id="MC:SV1,PD:0:252:4">
			<controller_id value="MC:SV1" />
			<product_id value="M9" />
			<fw_item>
				<type value="disk" />
				<firmware_id value="" />
				<takes_effect value="immediate" />
				<version value="0005" />
				<active_version value="0004" />
				<action value="upgrade" />
				<duration value="3" />
				<shared value="no" />
			</fw_item>
		</device>
	</devices>
</qn_rom_discovery>
)");
}

TEST_F(DiscoveryAndSelection, ActionFollowsFromTheVersions) {
  const auto& vendor = names::PhysicalDriveAttrVendor;
  const auto& firmware = names::ATTR_NAME_FIRMWARE_REVISION;
  // Each row overrides some of add_drive's values and gives the version and action expected in the
  // file. Rows three and four differ only in the interface: over SAS another vendor's 0006 is
  // upgraded, over SATA it is downgraded. In the last row the drive already holds deferred
  // firmware QNG10007, so that is listed, with the action rewrite, instead of the package's
  // version.
  const struct {
    Hardware::Attributes attributes;
    std::string version, action;
  } cases[] = {
      {{{firmware, "0005"}}, "0005", "rewrite"},
      {{{firmware, "0006"}}, "0005", "downgrade"},
      {{{firmware, "0006"}, {vendor, "OTHER"}}, "0005", "upgrade"},
      {{{firmware, "0006"}, {vendor, "OTHER"}, {names::ATTR_NAME_INTERFACE, names::ATTR_VALUE_INTERFACE_SATA}},
       "0005",
       "downgrade"},
      {{{firmware, "0005"}, {names::PhysicalDriveAttrDeferredFirmware, "QNG10007"}}, "QNG10007", "rewrite"},
  };
  for (const auto& [attributes, version, action] : cases) {
    // The same ID in each round, so the new drive takes the place of the previous one and stays
    // the file's first device.
    add_drive("PD:1", attributes);
    const std::string file = discover();
    EXPECT_EQ(value(file, "version"), version) << file;
    EXPECT_EQ(value(file, "action"), action) << file;
  }
  // Other devices have versions of numbers, compared and shown whole.
  hardware.devices.clear();
  // As text 10.0.12 would sort before 9.0.12; the expected upgrade shows that the parts are
  // compared as numbers.
  describe_package("10.0.12");
  hardware.add("AC:1", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, {{names::ATTR_NAME_FIRMWARE_VERSION, "9.0.12"}});
  EXPECT_EQ(value(discover(), "version"), "10.0.12");
  EXPECT_EQ(value(discover(), "action"), "upgrade");
  // The installed 9.0.12 ends in 0.12, and the action expected is a rewrite rather than a
  // downgrade.
  describe_package("0.12");
  EXPECT_EQ(value(discover(), "action"), "rewrite");
}

// PD:1 has the model XY100 and gets its version from the image made for it, A1B2. No image fits
// PD:2 with its XY300, so it falls back to the package's version, shown as 0005.
TEST_F(DiscoveryAndSelection, ImagesTellTheVersionForEachDevice) {
  const TemporaryFolder images, later;
  // The stream is a temporary that closes at the end of the statement, so the file is complete
  // before its folder is added. The text written says which version and model the name stands for.
  std::ofstream(images / "746469736b0069585931303000764131423200.bin") << "A1B2 for XY100";
  std::ofstream(images / "746469736b0069585932303000764131423900.bin") << "A1B9 for XY200";
  add_drive("PD:1", {});
  add_drive("PD:2", {{names::ATTR_NAME_DRIVE_MODEL, "QN XY300"}});
  DiscoveryXmlHandler discovery(component);
  // An empty path is refused with an exception, and the handler can still be used afterwards.
  EXPECT_THROW(discovery.addDirectory(""), DiscoveryXmlHandler::InvalidFirmwareDirectoryException);
  discovery.addDirectory(images.path());
  // This folder is empty. Adding it must not discard the images found in the one before.
  discovery.addDirectory(later.path());
  discovery.addDevices(devices());
  const std::string file = discovery.generate();
  EXPECT_EQ(value(file, "version"), "A1B2") << file;
  EXPECT_EQ(value(file, "version", 1), "0005") << file;
}

TEST_F(DiscoveryAndSelection, FirstDeviceThatTellsDecidesWhenThePackageTakesEffect) {
  hardware.add("HBA:1", names::ATTR_VALUE_TYPE_HBA);
  add_drive("PD:1", {});
  add_drive("PD:2", {});
  // Returns three words: when the package takes effect, then the same for PD:1 and PD:2. The flash
  // types are set on the devices before the file is made, and first_swaps decides whether PD:1
  // passes the check. PD:2 fails it in every call.
  const auto takes_effect = [&](FlashType first, FlashType second, bool first_swaps) {
    // Assigned afresh, which also drops what the fixture or an earlier call put there, and done
    // before devices() builds the tree.
    hardware.failing = {"NVME_NDU_Check PD:2"};
    if (!first_swaps) hardware.failing.insert("NVME_NDU_Check PD:1");
    hal::FlashDevices drives = devices();
    // The adapter has to go, so that the first and last elements of the set are the two drives.
    std::erase_if(drives, [](const auto* device) { return device->getID() == "HBA:1"; });
    (*drives.begin())->setFlashType(first, true);
    (*drives.rbegin())->setFlashType(second, true);
    DiscoveryXmlHandler discovery(component);
    discovery.addDevices(drives);
    const std::string file = discovery.generate();
    SelectionXmlHandler parsed;
    parsed.parse(file);
    return parsed.getNode("")["takes_effect/value"] + " " + value(file, "takes_effect") + " " +
           value(file, "takes_effect", 1);
  };
  EXPECT_EQ(takes_effect(FlashType::ndu, FlashType::ndu, false), "immediate immediate immediate");
  // The package doesn't simply copy its first device: PD:1 is immediate here, yet PD:2 makes the
  // package deferred.
  EXPECT_EQ(takes_effect(FlashType::ndu, FlashType::unknown, false), "deferred immediate deferred");
  // PD:1 passes the check and is immediate although its type was set to deferred. It also decides
  // for the package, while PD:2 stays deferred.
  EXPECT_EQ(takes_effect(FlashType::deferred, FlashType::deferred, true), "immediate immediate deferred");
  // What an adapter's driver says of NDU doesn't count.
  hardware.devices["PD:1"].parent = "HBA:1";
  EXPECT_EQ(takes_effect(FlashType::deferred, FlashType::deferred, true), "deferred deferred deferred");
}

// A round trip: devices are written to a discovery file, that file is read as a selection, and the
// filters must find the same devices with the same flash types, however awkward their IDs and
// models are.
TEST_F(DiscoveryAndSelection, SelectsWhatWasDiscoveredWhateverDevicesCallThemselves) {
  // Holds what could break on the way: a leading space, markup characters, text that already looks
  // escaped, a multi-byte character, a control character, white space and a byte that isn't valid
  // UTF-8.
  const std::string name = " R&D <\"QN\"> &amp; ' Turbo\xE2\x84\xA2\x01\t\n\xFF";
  const Hardware::Text others[] = {names::ATTR_VALUE_TYPE_SEP, names::ATTR_VALUE_TYPE_STORAGE_ENCLOSURE,
                                   names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, names::ATTR_VALUE_TYPE_HBA};
  for (const std::string& type : others)
    hardware.add(type + name, type,
                 {{names::ATTR_NAME_SUBSYSTEM_ID_HEX, name},
                  {names::ATTR_NAME_FIRMWARE_VERSION, name},
                  {names::ATTR_NAME_PRODUCT_ID, name}});
  // The parent must be spelled exactly like the controller's ID added above, the type followed by
  // the name.
  for (const char* id : {"PD:1", "PD:2", "PD:3"})
    add_drive(id + name, {{names::ATTR_NAME_DRIVE_MODEL, name}, {names::ATTR_NAME_FIRMWARE_REVISION, name}},
              std::string(names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER) + name);
  const auto all = devices();
  for (auto* device : all) device->setFlashType(FlashType::deferred, true);
  // One drive gets a type of its own, so that a filter giving all devices the same type would fail
  // below.
  auto* const immediate = dynamic_cast<hal::FlashDeviceBase*>(root.findDevice("PD:2" + name));
  immediate->setFlashType(FlashType::ndu, true);

  // Two drives of each kind: the first carries the awkward name, the second keeps its plain or
  // empty values.
  std::vector<DunmarDrive> megaraid(2, megaraid_drive());
  megaraid[0].model = megaraid[0].controller.serial_number = megaraid[0].firmware = name;
  std::vector<PelloxDrive> marvell(2, PelloxDrive(""));
  marvell[0].model = marvell[0].serial_number = name;
  DiscoveryXmlHandler discovery(component);
  discovery.addDevices(all);
  discovery.addDrives(megaraid);
  discovery.addDrives(marvell);
  discovery.addOption(name, name);
  SelectionXmlHandler selection;
  selection.parse(discovery.generate());

  // Clears what was set for the discovery, so the types checked below can only come from the
  // selection, which filter writes back to the devices.
  for (auto* device : all) device->setFlashType(FlashType::unknown, true);
  EXPECT_EQ(selection.filter(all), all);
  for (const auto* device : all) {
    const bool supported = device->supportFlashType(FlashType::deferred);
    // The drive set to ndu gets that back. The others become deferred if they support it, and
    // devices that don't support it stay unknown.
    EXPECT_EQ(device->getFlashType(), device == immediate ? FlashType::ndu
                                      : supported         ? FlashType::deferred
                                                          : FlashType::unknown)
        << device->getID();
  }
  // Drives from outside the tree are compared by the ID they have in the file, in order.
  const auto ids = [](const auto& drives) {
    std::vector<std::string> found;
    for (const auto& drive : drives) found.push_back(drive.getXmlDeviceID());
    return found;
  };
  EXPECT_EQ(ids(selection.filter(megaraid)), ids(megaraid));
  EXPECT_EQ(ids(selection.filter(marvell)), ids(marvell));
  // Only the control character is lost, replaced by a question mark. The tab, the line break and
  // the invalid byte come back unchanged.
  EXPECT_EQ(selection.getOptions().at(0).name, replaceAll(name, "\x01", "?"));
}

// One device of a selection file with the three values that parse asks for. The ID is put in
// single quotes as it is, so it must hold no quote or markup.
std::string entry(const std::string& id, const std::string& action, const std::string& takes_effect = "immediate") {
  return "<device id='" + id + "'><fw_item><action value='" + action + "'/><takes_effect value='" + takes_effect +
         "'/></fw_item></device>";
}

TEST_F(DiscoveryAndSelection, SelectsOnlyWhatTheFileNames) {
  add_drive("PD:1", {});
  add_drive("PD:2", {});
  add_drive("PD:3", {});
  const auto all = devices();
  SelectionXmlHandler selection;
  // Parses a new selection and filters the tree's drives with it. The selection outlives the call,
  // so later lines can filter other drives with the same file. The root element may have any name.
  const auto select = [&](const std::string& entries) {
    selection.parse("<any><takes_effect value='deferred'/><devices>" + entries + "</devices></any>");
    std::string selected;
    for (const auto* device : selection.filter(all)) selected += device->getID() + " ";
    return selected;
  };
  EXPECT_EQ(select(""), "");
  // The result follows the order of the set, not of the file, which names PD:3 first. Spaces
  // around an action or a device's takes_effect are ignored. A skipped device may be absent, and
  // the MC drive doesn't count as missing while the tree's devices are filtered.
  EXPECT_EQ(select(entry("PD:3", "rewrite") + entry("PD:1", " upgrade") + entry("PD:2", "skip") +
                   entry("gone", "skip") + entry("MC:SV1,PD:0:252:4", "upgrade", " immediate ")),
            "PD:1 PD:3 ");
  EXPECT_EQ(selection.filter(std::vector{megaraid_drive()}).size(), 1u);
  // The file names no drive of this kind, so the result is empty and nothing is missing.
  EXPECT_TRUE(selection.filter(std::vector{PelloxDrive("")}).empty());

  using Missing = SelectionXmlHandler::MissingSelectionDeviceException;
  // The MC drive to be upgraded isn't in this empty list, which is an error rather than an empty
  // selection.
  EXPECT_THROW(selection.filter(std::vector<DunmarDrive>()), Missing);
  // IDs must match exactly: a trailing space, another case or an empty ID finds no drive.
  for (const char* id : {"PD:4", "PD:1 ", "mc:SV1", ""}) EXPECT_THROW(select(entry(id, "upgrade")), Missing) << id;
  add_drive("PD:\x01", {});
  add_drive("PD:\x02", {});
  const auto alike = devices();
  // Both control characters are written as a question mark, so the two new drives share the ID
  // PD:? in a file. The entry is a skip at first because select filters the older set, which holds
  // neither of them and would throw on an upgrade.
  select(entry("PD:?", "skip"));
  selection.parse(replaceAll(selection.toStr(), "skip", "upgrade"));
  EXPECT_THROW(selection.filter(alike), Missing) << "one of two that look the same in the file";

  // An ID of NC: with nothing behind it belongs to drives without a serial number. No drive of the
  // tree has it, yet select doesn't throw.
  select(entry("NC:", "upgrade") + entry("NC:", "upgrade"));
  const PelloxDrive first("PD ID: 1"), second("PD ID: 2");
  // The same drive twice is accepted for the two equal entries, but two different drives with that
  // ID can't be told apart.
  EXPECT_EQ(selection.filter(std::vector{first, first}).size(), 2u);
  EXPECT_THROW(selection.filter(std::vector{first, second}), Missing) << "two without a serial number";
}

TEST(SelectionXmlHandler, SaysWhatAFileLacks) {
  const std::string time = "<takes_effect value='deferred'/>", devices = "<devices/>";
  // Each row gets past the checks of the rows before it. An empty ID or action counts as present,
  // so the next value is reported as missing. The package's takes_effect must match exactly,
  // including spaces, and a device's is checked even if its action is skip.
  const std::pair<std::string, std::string> cases[] = {
      {time, "Missing device list element"},
      {devices, "Missing attribute for global firmware takes_effect"},
      {devices + "<takes_effect value=' deferred'/>", "Invalid attribute value < deferred> <takes_effect> attribute"},
      {time + "<devices><device/></devices>", "Missing attribute for device ID"},
      {time + "<devices><device id=''/></devices>", "Missing attribute for device action"},
      {time + "<devices><device id=''><fw_item><action value=''/></fw_item></device></devices>",
       "Missing attribute for device firmware takes_effect"},
      {time + "<devices>" + entry("PD:1", "skip", "later") + "</devices>",
       "Invalid attribute value <later>for device PD:1 <takes_effect>"},
  };
  for (const auto& [content, problem] : cases) {
    try {
      SelectionXmlHandler().parse("<any>" + content + "</any>");
      // Reached only if parse accepted the content. It records the failure and lets the remaining
      // rows run.
      ADD_FAILURE() << problem;
    } catch (const SelectionXmlHandler::InvalidOrMissingTagException& error) {
      EXPECT_EQ(error.what(), "A required tag in the XML data is missing\n\t" + problem);
    }
  }
}

}  // namespace
