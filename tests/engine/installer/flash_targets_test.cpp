// Which devices of a whole tree a package can flash. What is decided for a single drive is tried by whole runs.
#include "engine/installer/flash_targets.hpp"

#include <gtest/gtest.h>

#include "base/text.hpp"
#include "engine/flash/device_filters.hpp"
#include "engine/runtime/extensions.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

/// A controller with an enclosure processor and two drives, of which the first is in an array, and a drive behind a
/// host bus adapter. The package fits all but the adapter.
struct FlashCandidates : PackageRun, testing::Test {
  FlashCandidates() {
    write_file("for-drives-outside.fw", image);
    // Adds keys for the controller and the enclosure processor, and a payload that names the image
    // for drives outside the tree. The keys are deliberately written unlike the hardware's own
    // values: abcd1234 has to match the subsystem id 1234ABCD, whose halves are swapped, and BOX
    // 12 has to match Box 12.
    context->component.parse(Extensions::String::replaceAll(
        description, "</sw_keys>",
        "<sw_keys_and><sw_key name='abcd1234'><sw_key_expectedpath>ctrl</sw_key_expectedpath></sw_key></sw_keys_and>"
        "<sw_keys_and><sw_key name='BOX 12'><sw_key_expectedpath>sep</sw_key_expectedpath></sw_key></sw_keys_and>"
        "</sw_keys><payload><Devices><Device><FirmwareImages><FileName>for-drives-outside.fw</FileName>"
        "</FirmwareImages></Device></Devices></payload>"));
    hardware->failing = {"NVME_NDU_Check"};
    hardware->add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, {{names::ATTR_NAME_SUBSYSTEM_ID_HEX, "1234ABCD"}});
    hardware->add("sep", names::ATTR_VALUE_TYPE_SEP, {{names::ATTR_NAME_PRODUCT_ID, "Box 12"}}, "ctrl");
    hardware->add("array", names::ATTR_VALUE_TYPE_ARRAY, {}, "ctrl");
    hardware->add("lun", names::ATTR_VALUE_TYPE_LOGICAL_DRIVE, {}, "array");
    const Hardware::Attributes spc4 = {{names::PhysicalDriveAttrSPCRev, "6"}};
    add_drive("in array", spc4, "ctrl");
    add_drive("single", spc4, "ctrl");
    add_drive("other", spc4);
    // The drive hangs below the controller like "single" does; only this link ties it to the
    // array. Without it a failed array or logical drive would not rule the drive out.
    hardware->devices["in array"].associates = {"array"};
  }

  // Changes only the fake hardware. Call candidates() afterwards to have the change looked at in a
  // new inventory.
  void set(const std::string& id, std::string_view attribute, std::string_view value) {
    hardware->devices[id].attributes[attribute] = value;
  }
  // Takes a new inventory, picks the candidates and returns their ids as one string, so a test can
  // compare the whole list at once. It leaves state.dunmar and state.pellox as the test filled
  // them, which is why tests reset those by hand between rounds.
  std::string candidates() {
    take_inventory();
    identifyFlashCandidates(state);
    std::vector<std::string> ids;
    for (const hal::FlashDeviceBase* device : state.flashCandidates) ids.push_back(device->getID());
    return Extensions::Container::join(ids, ", ");
  }

  InstallerState state{.run = context};
};

TEST_F(FlashCandidates, AreWellAndWorkWithNoneThatIsNot) {
  // A failed device takes with it whatever depends on it. A failed controller leaves only "other",
  // which is behind the adapter, and a failed adapter loses only "other". A failed array or
  // logical drive rules out just the drive in the array, and a failed enclosure processor just
  // itself. The first row puts the same text into the slot attribute instead, to show that only
  // the status counts.
  const struct {
    const char* id;
    std::string_view status;
    const char* candidates;
    const char* reason;
  } cases[] = {
      {"adapter", names::ATTR_NAME_SLOT, "ctrl, in array, other, sep, single", ""},
      {"ctrl", names::ATTR_NAME_STATUS, "other", " in Slot )\n   Status of  in Slot : FAILED\n"},
      {"array", names::ATTR_NAME_STATUS, "ctrl, other, sep, single", "\n   Status of Array  ( in Slot ): FAILED\n"},
      {"lun", names::ATTR_NAME_STATUS, "ctrl, other, sep, single", "\n   Status of LUN  () ( in Slot ): FAILED\n"},
      {"sep", names::ATTR_NAME_STATUS, "ctrl, in array, other, single",
       " * SEP Box 12 ( in Slot )\n   Status: FAILED\n"},
      {"adapter", names::ATTR_NAME_STATUS, "ctrl, in array, sep, single",
       "\n   Status of Generic HBA  in Slot : FAILED\n"},
  };
  // Each attribute is emptied again at the end of its round, so that no failure carries over into
  // the next row.
  for (const auto& [id, status, expected, reason] : cases) {
    set(id, status, "ATTR_VALUE_STATUS_FAILED");
    EXPECT_EQ(candidates(), expected) << id;
    // An empty reason is found in whatever text there is, so the first row checks only the list.
    EXPECT_NE(terminal().find(reason), std::string::npos) << reason;
    set(id, status, "");
  }
}

TEST_F(FlashCandidates, ObeyTheTaskFile) {
  // Each fragment lacks the start of its tag, so that the same condition can be used with expr,
  // expr-recursive or expr-defer.
  const std::string controllers = " operator='eq' lhs='device:AttrType' rhs='attr:CtrlAttrNameType'/>",
                    adapters = " operator='eq' lhs='device:AttrType' rhs='attr:HbaAttrAdapterTypeValueGeneric'/>",
                    drives = " operator='eq' lhs='device:PhysicalDriveAttrModel' rhs='QN XY100'/>";
  // A restriction names what must not be flashed. A plain expr takes out just the devices that
  // match, so forbidding controllers leaves the drives and the enclosure processor behind them. An
  // expr-recursive also takes out everything below a match, so the same condition leaves only
  // "other". The fourth row mixes both: the adapter goes with its drive "other", while the
  // controller goes alone.
  const std::pair<std::string, std::string> cases[] = {
      {"", "ctrl, in array, other, sep, single"},
      {"<expr" + controllers, "in array, other, sep, single"},
      {"<expr operator='OR'><expr-recursive" + controllers + "<expr-recursive" + drives + "</expr>", ""},
      {"<expr operator='OR'><expr-recursive" + adapters + "<expr" + controllers + "</expr>", "in array, sep, single"},
      {"<expr-recursive" + controllers, "other"},
  };
  for (const auto& [restriction, expected] : cases) {
    restrict(restriction);
    EXPECT_EQ(candidates(), expected) << restriction;
  }
  // The log has to give the reason from the restriction together with the devices it held back.
  EXPECT_NE(engineering_log().find("will not be updated\n *  in Slot \n\nReason:\nNot here\n"), std::string::npos)
      << engineering_log();

  // It can also have drives wait for a reboot, and leaves out those that can't.
  set("single", names::PhysicalDriveAttrFastWrBufModes, "8");
  set("single", names::ATTR_NAME_DRIVE_TYPE, names::ATTR_VALUE_DRIVE_TYPE_HBA_MODE);
  // All three drives match, but only "single" was given other attributes just before, so it alone
  // drops out and the other two remain as deferred.
  restrict("<expr-defer" + drives);
  EXPECT_EQ(candidates(), "ctrl, in array, other, sep");
  EXPECT_EQ(device("other")->getFlashType(), hal::FlashDeviceBase::FlashType::deferred);

  // Behind MegaRAID controllers none can, and behind the boot controller all do.
  DunmarDrive dunmar;
  dunmar.model = "XY100";
  state.dunmar.discoveredDrives = {dunmar};
  state.pellox.discoveredDrives = {PelloxDrive("Model: XY100")};
  // The condition compares two equal words and so holds for whatever device is looked at.
  restrict("<expr-defer operator='eq' lhs='any' rhs='any'/>");
  // The returned list doesn't matter here; the call is needed to fill the candidateDrives checked
  // below.
  candidates();
  EXPECT_EQ(state.dunmar.candidateDrives.size(), 0);
  EXPECT_EQ(state.pellox.candidateDrives.size(), 1);
}

TEST_F(FlashCandidates, AreNotFlashedTwiceWhenFoundOutsideTheTree) {
  // Three drives found outside the tree, each with something different to match by. The first has
  // the model and the serial number of "other", the second has the model but no serial number, and
  // the third has the serial number of "single" but no model.
  DunmarDrive twin, unread, other_model;
  twin.model = unread.model = "XY100";
  twin.serial_number = "Sother";
  other_model.serial_number = "Ssingle";
  state.dunmar.discoveredDrives = {twin, unread, other_model};
  // Only "other" leaves the tree's list, as its twin will be flashed instead. "single" stays,
  // because the drive sharing its serial number isn't one the package supports.
  EXPECT_EQ(candidates(), "ctrl, in array, sep, single");
  // The duplicate has to vanish from both lists, not just from the candidates.
  EXPECT_EQ(state.supportedDevices, state.flashCandidates);
  // The drive without a serial number remains a candidate: it can't be matched with one of the
  // tree, and that alone doesn't rule it out.
  EXPECT_EQ(state.dunmar.candidateDrives.size(), 2);
  EXPECT_EQ(state.dunmar.unsupportedDrives.size(), 1);

  // Without this reset the twin from before would go on hiding "other".
  state.dunmar = {};
  // The same rule for the other kind of drive: a matching serial number takes "single" out of the
  // tree's list, and the drive without one takes out nothing.
  state.pellox.discoveredDrives = {PelloxDrive("Model: XY100\nSerial: Ssingle"), PelloxDrive("Model: XY100")};
  EXPECT_EQ(candidates(), "ctrl, in array, other, sep");

  set("adapter", names::ATTR_NAME_MARKETING_NAME, "MegaRAID 9");
  state.pellox = {};
  // Once the adapter is called MegaRAID, its drive "other" is no candidate of the tree even though
  // no drive was found outside. "single" is back, since its twin was cleared.
  EXPECT_EQ(candidates(), "ctrl, in array, sep, single");
}

/// What keeps a drive of the tree from being flashed holds on other roads to it, too.
TEST_F(FlashCandidates, AreNotFlashedOnAnotherRoadEither) {
  DunmarDrive twin, single;
  twin.tree_model = single.tree_model = "QN XY100";
  twin.model = single.model = "XY100";
  twin.serial_number = "Sinarray";  // its controller leaves out the blanks in it
  // Neither a serial number nor a twin in the tree: the id keeps this drive apart from the first
  // one, which has the default id.
  single.device_id = 1;
  const std::string serial = "<expr operator='eq' lhs='device:PhysicalDriveAttrSerialNumber' rhs='Sin array'/>",
                    model = "<expr operator='eq' lhs='device:PhysicalDriveAttrModel' rhs='QN XY100'/>",
                    wwid = "<expr operator='eq' lhs='device:PhysicalDriveAttrWWID' rhs=''/>";
  // With the model restricted, four devices are left out: the three drives of the tree and the
  // second outside drive. The twin is the same device as "in array" and so isn't counted again.
  // With only the serial number restricted, or the drive in the array failed, the twin is held
  // back along with it, which leaves one offered and one left out.
  const struct {
    std::string restriction;
    std::string_view status;
    std::size_t offered;
    int left_out;  ///< each device once, by whatever roads it is found
  } cases[] = {{"", "", 2, 0},
               {serial, "", 1, 1},
               {model, "", 0, 4},
               {wwid, "", 1, 5},
               {"", "ATTR_VALUE_STATUS_FAILED", 1, 1},
               {model, "ATTR_VALUE_STATUS_FAILED", 0, 4}};
  for (const auto& [restriction, status, offered, left_out] : cases) {
    restrict(restriction);
    set("in array", names::ATTR_NAME_STATUS, status);
    state.dunmar = {};
    state.dunmar.discoveredDrives = {twin, single};
    // The text is cleared each round so that the number read from it below belongs to this row
    // alone.
    state.left_behind.clear();
    // Holds in every row: either the twin stands in for the drive or the drive itself is ruled
    // out.
    EXPECT_EQ(candidates().find("in array"), std::string::npos);
    EXPECT_EQ(state.dunmar.candidateDrives.size(), offered) << restriction << status;
    // The text starts with the count, so its leading number is all that is compared.
    EXPECT_EQ(leading_number<int>(state.left_behind), left_out) << restriction << status;
  }
  EXPECT_NE(engineering_log().find("TASK.xml doesn't count for MC:,PD:0:0:0: The controller of the drive"),
            std::string::npos);
}

TEST_F(FlashCandidates, AreSummedUp) {
  set("ctrl", names::ATTR_NAME_FIRMWARE_VERSION, "9.10");  // has the word, though drives run older firmware
  candidates();
  EXPECT_NE(
      context->logger.summaryLog().readBuffer().find("(9.10)\nImage Version:         0002\nInstaller State:       1"),
      std::string::npos);
  // The state is 1 as soon as one drive is older than 0002, 2 when none is older but one has that
  // version, and 3 when all are newer. So 0003, 0001 and 0002 give 1, and the oldest device named
  // is the one with 0001.
  const struct {
    std::vector<const char*> versions;
    const char* summary;
  } cases[] = {
      {{}, "Any Supported?:        no\nComponent Version:     0002\nOldest Device:         n/a (n/a)\n"},
      {{"0003", "0001", "0002"}, "Oldest Device:         Drive: in Slot  (0001)\nImage Version:         0002\n"},
      {{"0003", "0001", "0002"}, "Installer State:       1\n"},
      {{"0003", "0002"}, "Installer State:       2\n"},
      {{"0003"}, "Installer State:       3\n"},
  };
  // Leaves a controller as the only device, so that its version alone decides the state.
  hardware->devices.clear();
  hardware->add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
                {{names::ATTR_NAME_SUBSYSTEM_ID_HEX, "1234ABCD"}, {names::ATTR_NAME_FIRMWARE_VERSION, "9.0002"}});
  candidates();
  // For a controller 9.0002 counts as the package's 0002, which gives state 2.
  EXPECT_TRUE(context->logger.summaryLog().readBuffer().ends_with("Installer State:       2\n"));
  // From here on only the drives listed in each row exist.
  hardware->devices.clear();
  for (const auto& [versions, expected] : cases) {
    state.pellox = {};
    for (const char* version : versions)
      state.pellox.discoveredDrives.emplace_back(std::string("Model: XY100\nFirmware version: ") + version);
    // The summary log is added to by each round, so the search starts where this round's text
    // begins.
    const std::size_t before = context->logger.summaryLog().readBuffer().size();
    candidates();
    const std::string summary = context->logger.summaryLog().readBuffer().substr(before);
    EXPECT_NE(summary.find(expected), std::string::npos) << summary;
  }
}

TEST_F(FlashCandidates, CompareTheirFirmwareAsTheirKindDoes) {
  constexpr auto older = std::strong_ordering::less, same = std::strong_ordering::equal,
                 newer = std::strong_ordering::greater;
  // Each result tells how the device's version stands to the package's. Controllers compare 9.00
  // and 10.0 as numbers, so 9.00 is older there. The drive results agree with comparing the last
  // four characters as text: 9.00 is newer than 10.0 because 9 sorts after 1, both versions ending
  // in .072 are the same, and QNVX0001 counts as 0001, which is older than 0002.
  const struct {
    const char *firmware, *package;
    std::strong_ordering controller, drive;
  } cases[] = {
      {"9.00", "10.0", older, newer},  // a drive's version isn't a number
      {"3.01.23.072", "3.01.26.072", older, same},
      {"10.0", "9.00", newer, older},
      {"7.11", "7.20", older, older},
      {"5.20-1", "20-1", same, same},
      {"QNG1", "QND9", newer, newer},
      {"1.9b", "1.10", newer, newer},
      {"5.2", "5.20", older, older},
      {"QNVX0001", "0002", newer, older},
      {"", "0002", older, older},
  };
  // Taken once for all rows, so the comparison has to read the attributes as they stand at the
  // time of the call.
  take_inventory();
  for (const auto& [firmware, package, controller, drive] : cases) {
    set("ctrl", names::ATTR_NAME_FIRMWARE_VERSION, firmware);
    set("single", names::ATTR_NAME_FIRMWARE_REVISION, firmware);
    EXPECT_EQ(compare_firmware(*device("ctrl"), package), controller) << firmware;
    EXPECT_EQ(compare_firmware(*device("single"), package), drive) << firmware;
  }
}

}  // namespace
