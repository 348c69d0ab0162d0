// Whole runs of a package, from its command line to its exit status, over storage hardware made of texts.
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <future>
#include <sstream>
#include <thread>

#include "engine/hal/open_storage.hpp"
#include "engine/installer/component_main.hpp"
#include "engine/runtime/extensions.hpp"
#include "tests/support/package_call.hpp"
#include "tests/support/package_run.hpp"

// With C linkage the linker compares nothing but the name, so this signature has to be kept equal
// to the definition by hand.
extern "C" int esxi_flash(int count, char** words);

namespace {

// Carries the fixture's hardware to hal::open_storage at the end of this file, which the engine
// calls without knowing of the test. It holds one machine at a time, so two fixtures can't be
// alive together.
std::shared_ptr<Hardware> hardware_of_the_run;

// A test adds devices and files, calls run, and then looks at the exit status, the output, the
// logs and the commands that the hardware was sent. Hardware and folder outlast a run, so a second
// run in the same test meets what the first one left.
class Runs : public PackageRun, public testing::Test {
 protected:
  Runs() {
    write_file("CP000001.xml", description);
    hardware_of_the_run = hardware;
    // Stands in for a drive's own behaviour: a write of firmware makes it report version 0002 from
    // then on, which is what the engine finds when it looks at the drive again.
    hardware->on_call = [this](const std::string& call) {
      constexpr std::string_view flash = "SCSI_WriteBuffer ";
      if (!call.starts_with(flash)) return;
      // The id lies between the prefix and the next blank: in "SCSI_WriteBuffer old 14 0 1" the
      // prefix has 17 characters and the next blank is at 20, which leaves the 3 characters "old".
      // So an id with a blank in it would be cut short here.
      const std::string id = call.substr(flash.size(), call.find(' ', flash.size()) - flash.size());
      // The test's hook comes first, so a hook that throws leaves the drive with its old version.
      on_flash(id);
      runs(id, "0002");
    };
  }
  // The hook in the hardware points to this fixture, so the global must not hand that hardware to
  // a later test.
  ~Runs() override { hardware_of_the_run.reset(); }

  /// A SAS drive that takes firmware while it works. Behind the adapter it runs the new one at once.
  void add_sas_drive(const std::string& id, Hardware::Attributes attributes = {},
                     const std::string& controller = "adapter") {
    add_drive(id, std::move(attributes), controller);
    // The page has a header of 4 bytes, and byte 3 counts the 56 that follow it, 60 in all.
    Hardware::Bytes firmware_page(60);
    firmware_page[1] = 0xD0;
    firmware_page[3] = 56;
    // Both bits are needed for a flash while the host is at work. The drive called "frozen"
    // further down has this byte cleared and is turned down for it.
    firmware_page[53] = hal::_WriteBufferModes::mode_0e | hal::_WriteBufferModes::deferred;
    // 208 is the page code 0xD0 in decimal, as the hardware writes its calls.
    hardware->answers["SCSI_GetVPDPage " + id + " 208"] = firmware_page;
    // Takes the version that the drive has by now, whether the test gave it or add_drive did, so
    // that the inquiry data agrees with the attribute.
    runs(id, hardware->devices[id].attributes[names::ATTR_NAME_FIRMWARE_REVISION]);
  }

  // The version stands both in the inquiry data and in an attribute. They are changed together, or
  // the drive would tell two stories about its firmware.
  void runs(const std::string& id, const std::string& version) {
    constexpr std::uint8_t spc4 = 6;
    Hardware::Bytes inquiry(95);
    inquiry[2] = spc4;
    // From byte 8 on come 8 characters of vendor and 16 of product, so the version starts at 8 + 8
    // + 16 = 32, where SCSI keeps the revision.
    std::ranges::copy("QN      " + std::string(16, ' ') + version, inquiry.begin() + 8);
    hardware->answers["SCSI_Inquiry " + id] = inquiry;
    hardware->devices[id].attributes[names::ATTR_NAME_FIRMWARE_REVISION] = version;
  }

  /// What the hardware does with an image, besides what a test adds.
  std::function<void(const std::string& id)> on_flash = [](const std::string&) {};

  // Takes the entry as a parameter, so that a test can start the engine with settings of its own,
  // as the one with the impatient run does.
  template <class Entry>
  int run(Entry&& entry, std::vector<std::string> words) {
    return call_package(entry, folder.path(), std::move(words), output);
  }
  int run(std::vector<std::string> words) { return run(esxi_flash, std::move(words)); }

  // A missing file reads as an empty text, so a search in it fails the test without an exception.
  std::string read_file(const std::string& name) const {
    std::stringstream text;
    text << std::ifstream(folder / name).rdbuf();
    return text.str();
  }
  /// The names of the commands that carried data, with their devices.
  std::vector<std::string> sent() const {
    // Commands without data, such as a pause of background activity, are recorded too but left out
    // here. What remains are the writes, in the order in which they were sent.
    std::vector<std::string> names;
    for (const auto& [call, data] : hardware->sent)
      if (!data.empty()) names.push_back(call);
    return names;
  }
  // Gives the data of the first write alone, so it suits tests in which one device is flashed.
  std::string image_sent() const {
    for (const auto& [call, data] : hardware->sent)
      if (!data.empty()) return {data.begin(), data.end()};
    return "";
  }

  std::string output;
};

using Words = std::vector<std::string>;

TEST_F(Runs, AnswersQuestionsWithoutALookAtTheHardware) {
  for (const char* word : {"--help", "-?", "--version"}) {
    EXPECT_EQ(run({word}), 3) << word;
    EXPECT_NE(output.find("Component Version: 0002"), std::string::npos) << output;
  }
  // An empty list of calls shows that these words are dealt with before any device is touched.
  EXPECT_EQ(hardware->calls, Words());
}

TEST_F(Runs, SaysWhatIsMissing) {
  std::filesystem::remove(folder / "CP000001.xml");
  EXPECT_EQ(run({"--silent"}), 6);
  EXPECT_NE(output.find("Could not find a CPXXXXXX.xml component XML file"), std::string::npos) << output;
  // The log is written even though the run ends for want of a description, and it names the folder
  // that was searched.
  EXPECT_NE(read_file("Component.log").find("looked for in " + folder.path()), std::string::npos);
  EXPECT_EQ(run({"--no-such-option"}), 6);
  EXPECT_NE(output.find("--no-such-option"), std::string::npos) << output;
}

/// To whoever wrote the file. A place in the engine's sources would only puzzle them.
TEST_F(Runs, TellsOfAMistakeInAFileWithoutAPlaceInTheSources) {
  // A drive that needs the firmware, so that the run has something to select and gets as far as
  // the file named by --usexml.
  add_sas_drive("old");
  const std::string chosen = folder / "chosen.xml";
  const std::pair<const char*, const char*> files[] = {
      {"chosen.xml", "<devices><device"},
      {"TASK.xml", "<task><dependencies><restrictions><expr operator='none'/></restrictions></dependencies></task>"},
      {"TASK.xml", "<task"},
      {"CP000001.xml", "<component><sw_keys>"},
  };
  for (const auto& [name, text] : files) {
    write_file(name, text);
    EXPECT_EQ(run({"--usexml", chosen}), 6) << name << output;
    EXPECT_EQ(output.find(".cpp:"), output.npos) << output;
    // Otherwise a broken task file would still be there in the next round. In the first round
    // there is none, and remove then just returns false.
    std::filesystem::remove(folder / "TASK.xml");
  }
}

TEST_F(Runs, FlashesWhatNeedsItAndNothingElse) {
  add_sas_drive("old");
  add_sas_drive("current", {{names::ATTR_NAME_FIRMWARE_REVISION, "0002"}});
  add_sas_drive("other", {{names::ATTR_NAME_DRIVE_MODEL, "QN ZZ9"}});
  EXPECT_EQ(run({"--silent"}), 0) << output;
  // 14 is the mode 0x0E that add_sas_drive lets the drive announce.
  EXPECT_EQ(sent(), Words{"SCSI_WriteBuffer old 14 0 1"});
  EXPECT_EQ(image_sent(), image);
  EXPECT_NE(output.find("1 new FW image has been activated"), std::string::npos) << output;
  EXPECT_NE(read_file("Component.log").find("Device(s) are up-to-date"), std::string::npos);

  // The record grows from run to run, so the writes of the first one have to go before the second
  // is judged.
  hardware->sent.clear();
  // The flash above has set "old" to version 0002, so now nothing is left to do and the status is
  // 2 instead of 0.
  EXPECT_EQ(run({"--silent"}), 2) << output;
  EXPECT_EQ(sent(), Words());
}

/// Drives that are named after what is special about them, and what becomes of them.
struct Choice {
  // The ids in flashed are those a write was sent to, whether or not it worked, in the order of
  // sending.
  Words drives, options, flashed;
  int status;
  const char* reason = "";  ///< for a drive that is left alone

  // Without this, a failing case would be printed by the test library as raw bytes.
  friend std::ostream& operator<<(std::ostream& out, const Choice& choice) {
    return out << testing::PrintToString(choice.drives) << " with " << testing::PrintToString(choice.options);
  }
};

class ChoosingRuns : public Runs, public testing::WithParamInterface<Choice> {
 protected:
  // The id decides what is wrong with the drive. Other names, such as "old", give a drive that is
  // simply due for the new firmware.
  void add_special_drive(const std::string& id) {
    const std::map<std::string, Hardware::Attributes> special = {
        {"current", {{names::ATTR_NAME_FIRMWARE_REVISION, "0002"}}},
        {"newer", {{names::ATTR_NAME_FIRMWARE_REVISION, "0003"}}},
        {"other model", {{names::ATTR_NAME_DRIVE_MODEL, "QN xy100"}}},
        {"sick", {{names::ATTR_NAME_STATUS, "Failed"}}},
    };
    const std::string adapter = "adapter of " + id;  // so that each is flashed by a task of its own
    hardware->add(adapter, names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA);
    // The attributes have to be there when the drive is added, because its inquiry data is made
    // from the version among them.
    add_sas_drive(id, special.contains(id) ? special.at(id) : Hardware::Attributes(), adapter);
    // This reference dies when the answer for "silent" is erased. The id matches one branch at
    // most, so it isn't used after that.
    Hardware::Bytes& inquiry = hardware->answers["SCSI_Inquiry " + id];
    // 3 stands for the first SPC, one below the oldest version that the engine accepts.
    if (id == "ancient") inquiry[2] = 3;
    if (id == "silent") hardware->answers.erase("SCSI_Inquiry " + id);
    // Overwrites the first letter of the vendor, so the drive no longer passes for one of QN.
    if (id == "foreign") inquiry[8] = 'X';
    if (id == "frozen") hardware->answers["SCSI_GetVPDPage " + id + " 208"][53] = 0;
    if (id == "failing") hardware->failing.insert("SCSI_WriteBuffer " + id);
    // The hook doesn't look at whose flash it is called for. The drive is gone as soon as another
    // one is flashed, so "vanishing" after "old" disappears before its own turn and no write is
    // sent to it.
    if (id == "vanishing") on_flash = [this, id](const std::string&) { hardware->devices.erase(id); };
  }
};

constexpr char other_maker[] = "Reason:\nNon-QN devices require --force on command-line";

TEST_P(ChoosingRuns, FlashWhatMayAndShouldBeFlashed) {
  const auto& [drives, options, flashed, status, reason] = GetParam();
  for (const std::string& id : drives) add_special_drive(id);
  Words words = {"--silent", "--verbose-log"}, expected;
  words.insert(words.end(), options.begin(), options.end());
  EXPECT_EQ(run(words), status) << output;
  for (const std::string& id : flashed) expected.push_back("SCSI_WriteBuffer " + id + " 14 0 1");
  EXPECT_EQ(sent(), expected);
  std::string logs;
  // The logs are searched as one text, so a case need not say which of them gives the reason.
  for (const std::string& name : FileManager::Directory(folder.path()).names())
    if (name.ends_with(".log")) logs += read_file(name);
  EXPECT_NE(logs.find(reason), std::string::npos) << logs;
  // Compares the texts, where two plain pointers would compare addresses. The result is used both
  // ways: the hint about --force has to be in the output for this reason and must be absent for
  // others.
  const bool left_foreign_out = std::string_view(reason) == other_maker;
  EXPECT_EQ(output.find("1 device(s) left out: Non-QN devices require --force") != std::string::npos, left_foreign_out)
      << output;
}

constexpr char up_to_date[] = "Reason:\nDevice(s) are up-to-date and can only be updated with --force or --rewrite";
constexpr char has_newer[] =
    "Reason:\nDevice(s) have newer firmware versions and can only be updated with --force or --downgrade";
constexpr char only_at_rest[] = "1 device(s) left out: They can't be flashed while the host is at work\n";

// A flash that worked gives 0 even beside newer and sick drives, while one that failed gives 7
// even beside one that worked. Where nothing is flashed, current and foreign drives give 2, and a
// newer one among them makes it 3. A drive that doesn't answer gives 7 though no write was sent.
// "failing" stands among the flashed because the attempt itself is recorded, and "old" still gets
// its turn after it.
INSTANTIATE_TEST_SUITE_P(
    All, ChoosingRuns,
    testing::Values(Choice{{}, {}, {}, 3},  //
                    Choice{{"current"}, {}, {}, 2, up_to_date}, Choice{{"current"}, {"--downgrade"}, {}, 2, up_to_date},
                    Choice{{"current"}, {"--rewrite"}, {"current"}, 0},
                    Choice{{"newer"}, {"--rewrite"}, {}, 3, has_newer},
                    Choice{{"newer"}, {"--downgrade"}, {"newer"}, 0},
                    Choice{{"current", "newer"}, {}, {}, 3, has_newer},
                    Choice{{"foreign"}, {"--rewrite", "--downgrade"}, {}, 2, other_maker},
                    Choice{{"current", "foreign", "newer"}, {}, {}, 3, other_maker},
                    Choice{{"current", "foreign", "newer"}, {"--force"}, {"current", "foreign", "newer"}, 0},
                    Choice{{"sick"}, {"--force"}, {}, 3, "attached and associated devices to have \"OK\" status"},
                    Choice{{"sick"}, {"--force-ignore-bad-dev-status"}, {"sick"}, 0},
                    Choice{{"ancient"}, {"--force"}, {}, 3, "Disk devices must have SPC-2, SPC-3, SPC-4 or SPC-5"},
                    Choice{{"silent"}, {"--force"}, {}, 7, " doesn't answer"},
                    Choice{{"other model"}, {"--force"}, {}, 3, "Requires ANY of Model/Type: XY100/SAS"},
                    Choice{{"frozen"}, {"--force"}, {}, 3, "does not support deferred or immediate flashing online"},
                    Choice{{"current", "frozen"}, {}, {}, 2, only_at_rest},
                    Choice{{"current", "newer", "old", "sick"}, {}, {"old"}, 0, has_newer},
                    Choice{{"current", "failing", "old"}, {}, {"failing", "old"}, 7, up_to_date},
                    Choice{{"old", "vanishing"}, {}, {"old"}, 7, "is no longer detected on system"}));

TEST_F(Runs, LeavesADriveToItsController) {
  hardware->add("array", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
                {{names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_KESTROARRAY},
                 {names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK}});
  add_sas_drive("a", {{names::ATTR_NAME_DRIVE_MODEL, "QN      XY100"}}, "array");
  // Behind a controller in this mode the firmware goes out as a deferred update through the
  // controller instead of a SCSI_WriteBuffer to the drive, and takes effect after a reboot, hence
  // status 1.
  hardware->answers["BMIC_SenseDeferredUpdateStatus a"] = waiting_package();
  EXPECT_EQ(run({"--silent"}), 1) << output;
  EXPECT_EQ(sent(), Words{"BMIC_WriteDeferredUpdate a"});
  // The image is looked for inside the data, since this command need not carry it alone.
  EXPECT_NE(image_sent().find(image), std::string::npos);
  EXPECT_NE(output.find("A reboot is required to complete update."), std::string::npos) << output;
}

/// A controller is flashed with its enclosure processors, and drives with those that share their arrays. Each group is
/// in brackets, which stand for the pause of its controller's background activity.
TEST_F(Runs, FlashControllersFirstAndThenEachArraysDrives) {
  write_file("CP000001.xml",
             Extensions::String::replaceAll(description, "</sw_keys>",
                                            "<sw_keys_and><sw_key name='ABCD1234'><sw_key_expectedpath>ctrl"
                                            "</sw_key_expectedpath></sw_key></sw_keys_and><sw_keys_and><sw_key "
                                            "name='CAGE'><sw_key_expectedpath>sep</sw_key_expectedpath></sw_key>"
                                            "</sw_keys_and></sw_keys>"));
  write_file("746374726c00.bin", "for controllers");
  write_file("7473657000.bin", "for processors");
  // The subsystem id has its halves in the other order than the key ABCD1234 in the description,
  // and still both controllers are matched, as their flashes below show.
  for (const char* id : {"x", "y"})
    hardware->add(id, names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
                  {{names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_KESTROARRAY},
                   {names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK},
                   {names::ATTR_NAME_FIRMWARE_VERSION, "0001"},
                   {names::ATTR_NAME_SUBSYSTEM_ID_HEX, "1234ABCD"}});
  hardware->add("cage", names::ATTR_VALUE_TYPE_SEP,
                {{names::ATTR_NAME_PRODUCT_ID, "CAGE"},
                 {names::ATTR_NAME_FIRMWARE_REVISION, "0001"},
                 {names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK}},
                "x");
  hardware->add("array", names::ATTR_VALUE_TYPE_ARRAY, {{names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK}}, "x");
  for (const char* id : {"a", "b", "c", "d"}) {
    add_sas_drive(id, {{names::ATTR_NAME_DRIVE_MODEL, "QN      XY100"}}, "x");
    hardware->answers[std::string("BMIC_SenseDeferredUpdateStatus ") + id] = waiting_package();
  }
  // Ties b and d to the array, while a and c belong to none. That alone splits the four drives
  // into two groups.
  for (const char* id : {"b", "d"}) hardware->devices[id].associates = {"array"};

  EXPECT_EQ(run({"--silent"}), 1) << output;
  std::string groups;
  // Writes the run as one line. A pause gives "[", a command with data gives a blank and its
  // device, and a resume gives " ]". So a pause, two writes to x, one to the cage and a resume
  // become "[ x x cage ]". The pause itself carries no data, or its controller would show up among
  // the drives.
  for (const auto& [call, data] : hardware->sent) {
    if (call.starts_with("BMIC_PauseBackgroundActivity")) groups += "[";
    if (!data.empty()) groups += call.substr(call.find(' '));
    if (call.starts_with("BMIC_ResumeBackgroundActivity")) groups += " ]";
  }
  EXPECT_EQ(groups, "[ x x cage ][ y y ][ a c ][ b d ]");
}

TEST_F(Runs, EndsAfterTheFlashThatAnInterruptMeets) {
  for (const char* id : {"a", "b", "c"}) add_sas_drive(id);
  // The signal arrives in the middle of the flash of a. That flash is finished, while b and c
  // aren't begun.
  on_flash = [](const std::string&) {
    // Sent to the process and not to this thread, so another thread may receive it.
    kill(getpid(), SIGTERM);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // until another thread has seen it
  };
  EXPECT_EQ(run({"--silent"}), 5) << output;
  EXPECT_EQ(sent(), Words{"SCSI_WriteBuffer a 14 0 1"});
}

/// Nobody knows whether it died of its firmware, so the drive on the other adapter gets none.
TEST_F(Runs, GivesUpADriveThatStopsAnswering) {
  add_sas_drive("a");
  hardware->add("adapter2", names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA);
  add_sas_drive("b", {}, "adapter2");
  // The first promise holds the driver's call back until the checks are done, and the second tells
  // that the hook has finished with the variables of this test.
  std::promise<void> driver_returns, left;
  // A std::function has to be copyable and a plain future isn't, so the future is shared. The hook
  // keeps its own copy of it.
  on_flash = [&, driver = driver_returns.get_future().share()](const std::string& id) {
    if (id != "a") return;
    driver.wait();
    left.set_value();
    throw host::Abandoned();  // as a call does that comes back at last
  };
  // Very short times, so that the run gives up on the hanging drive soon.
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.005}).run(count, words);
  };
  EXPECT_EQ(run(impatient, {"--silent"}), 6) << output;
  // The hook runs before a command is recorded, so the hanging write to a isn't listed. That b is
  // absent shows that it wasn't tried, though the count below includes it as failed.
  EXPECT_EQ(sent(), Words());
  EXPECT_NE(output.find("can not be confirmed successful"), std::string::npos) << output;
  EXPECT_NE(output.find("2 flash attempts failed"), std::string::npos) << output;
  EXPECT_NE(read_file("Component.log").find("The flash of a isn't confirmed"), std::string::npos);
  // Comes after the checks, because until then the call has to look as if it hung.
  driver_returns.set_value();
  // The hook refers to variables of this function. Without the wait they could be destroyed while
  // the abandoned call still uses them.
  left.get_future().wait();
}

/// Anybody can leave a link in a folder for logs that all may write.
TEST_F(Runs, WriteNoLogThroughALink) {
  write_file("passwords", "root");
  // The target is relative and so is looked up beside the link, which makes it the file written
  // above.
  std::filesystem::create_symlink("passwords", folder / "Component.log");
  EXPECT_EQ(run({"--silent"}), 6);
  EXPECT_EQ(read_file("passwords"), "root");
  EXPECT_NE(output.find("Component.log> can't be opened: it is a link"), std::string::npos) << output;
}

TEST_F(Runs, HintAtSilentWhereNobodyAnswers) {
  add_sas_drive("a");
  std::istringstream nobody;
  // An empty input ends at once, as when the package runs without a terminal. The old buffer has
  // to be put back before the stream goes out of scope, or std::cin would read from a dead one.
  std::streambuf* const before = std::cin.rdbuf(nobody.rdbuf());
  EXPECT_EQ(run({}), 6);
  std::cin.rdbuf(before);
  std::cin.clear();
  EXPECT_NE(output.find("With --silent the package flashes all that need it"), std::string::npos) << output;
  EXPECT_EQ(sent(), Words());
}

TEST_F(Runs, DiscoverAndThenFlashInTheSameDirectory) {
  add_sas_drive("a");
  const std::string told = "The devices are listed in " + (folder / "CP000001_disc.xml");
  // With --silent the list is made without a word about it in the output.
  EXPECT_EQ(run({"--silent", "--discovery"}), 3) << output;
  EXPECT_EQ(output.find(told), std::string::npos) << output;
  EXPECT_EQ(run({"--discovery"}), 3) << output;
  EXPECT_NE(output.find(told), std::string::npos) << output;
  EXPECT_TRUE(std::filesystem::exists(folder / "CP000001_disc.xml"));
  EXPECT_EQ(run({"--inventory"}), 3) << output;
  EXPECT_NE(output.find("* XY100"), std::string::npos) << output;
  EXPECT_EQ(sent(), Words());
  // The discovery file of the runs above lies in the same folder and must not be mistaken for the
  // description.
  EXPECT_EQ(run({"--silent"}), 0) << output;
}

TEST_F(Runs, FlashWhatAFileSelects) {
  for (const char* id : {"a", "b"}) add_sas_drive(id);
  EXPECT_EQ(run({"--discovery", folder / "selection.xml"}), 3) << output;
  std::string selection = read_file("selection.xml");
  const std::string_view action = "upgrade";
  // Changes the first "upgrade" in the file, which belongs to a, so b is the one that is flashed.
  // If the word were missing, find would give npos and replace would throw.
  selection.replace(selection.find(action), action.size(), "skip");
  write_file("selection.xml", selection);
  EXPECT_EQ(run({"--usexml", folder / "selection.xml"}), 0) << output;
  EXPECT_EQ(sent(), Words{"SCSI_WriteBuffer b 14 0 1"});
  EXPECT_NE(output.find("User opted to not flash 1 device"), std::string::npos) << output;
}

}  // namespace

// Stands outside the unnamed namespace, because the engine has to link to it. It gives the
// hardware of the fixture that is alive, and null once that fixture is gone.
std::shared_ptr<hal::StorageApiInterface> hal::open_storage(PrintInterface*) { return hardware_of_the_run; }
