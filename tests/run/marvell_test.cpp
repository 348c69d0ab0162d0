// Whole runs of a package for the drives behind a Marvell boot controller, which are reached by a tool.
#include "simulator/marvell_tool.hpp"
#include "tests/run/drive_package.hpp"

namespace {

using simulator::Fault;
using simulator::Passage;
using simulator::tool_call;

// Runs the package for these drives and looks at the result from three sides: the settings of the
// simulated drives, the calls of the tool in the traffic log, and the log files in the folder.
// Tests replace or disturb single calls, which tool_call() picks by their words.
class MarvellPackage : public DrivePackage {
 protected:
  MarvellPackage() : DrivePackage("marvell-drive") {}

  // Gives an empty string for a setting that the drive doesn't have, so an empty "pending" means
  // that no firmware awaits the reboot. Further drives are named "marvell-drive-2",
  // "marvell-drive-3" and so on.
  static std::string setting(const Machine& machine, const char* name, const char* drive = "marvell-drive") {
    return machine->device(drive).declaration().get(name, "");
  }
  static auto calls(const Machine& machine, const std::string& words) {
    return std::ranges::count_if(machine->traffic.log(), tool_call(words));
  }
  static simulator::Answer printed(std::string_view text) { return {.data = {text.begin(), text.end()}}; }

  // Joins all matching logs in whatever order the directory lists them, so tests may search the
  // text but not rely on the order of files.
  std::string log(const std::string& start_of_name) const {
    std::ostringstream text;
    for (const auto& file : std::filesystem::directory_iterator(folder.path()))
      if (const std::string name = file.path().filename(); name.starts_with(start_of_name) && name.ends_with(".log"))
        text << std::ifstream(file.path()).rdbuf();
    return text.str();
  }
};

TEST_F(MarvellPackage, UpdatesDrivesAtTheNextReboot) {
  // A shell would split this name at its spaces and treat the quotes, the $ and the semicolon
  // specially. The flash succeeds only if the path of the image reaches the tool unchanged.
  const std::string odd = folder / "a 'b' \"c\" $HOME; d";
  std::filesystem::create_directory(odd);
  for (const char* file : {"CP000007.xml", "marvell-drive.bin"})
    std::filesystem::rename(folder / file, odd + "/" + file);
  // Only the first drive needs the image: the second is another model, and the third already has
  // MV02.
  const Machine machine{"marvell-drive image-time=600", "marvell-drive model=OTHER", "marvell-drive firmware=MV02"};
  const auto flash = [&] { return call_package(esxi_flash, odd, {"--silent"}, output); };
  EXPECT_EQ(flash(), 1) << output;
  EXPECT_EQ(setting(machine, "pending"), "MV02");
  EXPECT_EQ(setting(machine, "pending", "marvell-drive-2"), "");
  EXPECT_EQ(setting(machine, "pending", "marvell-drive-3"), "");
  machine->reboot();
  // After the reboot no drive is left to update, which the run tells with status 2 in place of 1.
  EXPECT_EQ(flash(), 2) << output;
}

TEST_F(MarvellPackage, OffersEachDriveOnce) {
  const Machine machine{"marvell-drive serial=S1", "marvell-drive serial=S2"};
  // The tool claims two controllers although there is one set of drives, so the same drives can
  // turn up once for each controller.
  machine->traffic.answer(tool_call("adapter"), printed("Total number of NVMe Controllers: 2\n"));
  const std::string path = folder / "devices.xml";
  EXPECT_EQ(run({"--discovery", path}), 3) << output;
  std::ostringstream file;
  file << std::ifstream(path).rdbuf();
  for (const char* id : {"\"NC:S1\"", "\"NC:S2\""}) {
    EXPECT_NE(file.str().find(id), std::string::npos) << file.str();
    // First and last occurrence are the same only if the id is there once. The quotes in the id
    // keep it from matching within a longer one.
    EXPECT_EQ(file.str().find(id), file.str().rfind(id)) << file.str();
  }
  EXPECT_NE(log("CP").find("\t\t\tSerial Number:\t\t\t\tS2\n"), std::string::npos) << log("CP");

  // The file from the discovery is handed back as the choice of devices, so its ids have to lead
  // to the drives again.
  EXPECT_EQ(run({"--usexml", path}), 1) << output;
  EXPECT_EQ(setting(machine, "pending", "marvell-drive-2"), "MV02");
}

TEST_F(MarvellPackage, AlarmsNobodyWhereThereIsNoSuchController) {
  const Machine machine{"controller"};
  EXPECT_EQ(run({"--silent"}), 3) << output;
  EXPECT_NE(log("CP").find(" QNV Durvix Boot Controller not found\n"), std::string::npos);
  // Neither the user's output nor the component's log may mention the tool, as its absence of
  // results is normal on such a host.
  for (const std::string& text : {output, log("Component")}) EXPECT_EQ(text.find("mnv_cli"), std::string::npos) << text;
}

/// Such as one whose interpreter is missing.
TEST_F(MarvellPackage, SaysWhyItsToolCannotBeRun) {
  // The file exists, but starting it fails because its interpreter doesn't. The system reports
  // that as "No such file or directory", which the message has to pass on.
  std::ofstream(folder / "mnv_cli") << "#!/missing\n";
  const Machine machine{};
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_NE(output.find("mnv_cli: It can't be run: No such file or directory\n"), std::string::npos) << output;

  const Machine mute{"marvell-drive"};
  // Here the call does end, but with a status and no text, so the status is all that the message
  // can give.
  mute->traffic.answer(tool_call("adapter"), {.status = 127});
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_NE(output.find("mnv_cli: It ended with status 127\n"), std::string::npos) << output;
}

TEST_F(MarvellPackage, HeedsATaskFileThatNamesAModel) {
  // "eq" forbids the model of the only drive, so nothing remains to be flashed and the status is
  // 3. "ne" forbids all other models and lets this one through.
  for (const auto& [comparison, status] : {std::pair("eq", 3), {"ne", 1}}) {
    const Machine machine{"marvell-drive"};
    forbid(comparison, "BOOT480");
    EXPECT_EQ(run({"--silent"}), status) << output;
    EXPECT_EQ(output.find("\n1 device(s) left out: Not these\n") != std::string::npos, status == 3) << output;
  }
}

TEST_F(MarvellPackage, LeavesAFlashAloneThatTakesTooLong) {
  const Machine machine{"marvell-drive", "marvell-drive"};
  // Only the flash of the first drive times out, yet both attempts have to count as failed: the
  // second drive isn't touched while the first may still be writing.
  machine->traffic.disturb(Fault::timed_out, tool_call("flash -o pd -i 1 -f"));
  EXPECT_EQ(run({"--silent"}), 6) << output;
  EXPECT_NE(output.find("\n2 flash attempts failed\n"), std::string::npos) << output;
  // The search starts at the summary because the warning has to be there, not just further up.
  const std::size_t summary = output.find("= Summary =");
  EXPECT_NE(output.find("The flash may still be running", summary), std::string::npos) << output;
  // The timed-out flash has to be the very last call, so neither a repetition nor another question
  // may follow it.
  EXPECT_TRUE(tool_call("flash -o pd -i 1 -f")(machine->traffic.log().back())) << "it is called again";
}

/// Both are boot drives, and may be a mirror. The tool counts the other one anew, and may tell no serial numbers.
TEST_F(MarvellPackage, SparesTheOtherDriveWhenOneDies) {
  for (const bool tells_serial_numbers : {true, false}) {
    const Machine machine{"marvell-drive serial=S1", "marvell-drive serial=S2"};
    const auto told_of = [&](const char* number, const char* serial) {
      const std::string text = std::string("PD ID: ") + number + "\nModel: BOOT480\nFirmware version: MV01\n";
      return printed(tells_serial_numbers ? text + "Serial: " + serial + "\n" : text);
    };
    // The condition is looked up at each call, so the answers change as soon as the first drive
    // has firmware pending. The words and the flag are copied because the predicate outlives this
    // call.
    const auto about = [&](const char* number, bool is_afterwards) {
      return [&, words = std::string("info -o pd -i ") + number, is_afterwards](const Passage& passage) {
        return tool_call(words)(passage) && (setting(machine, "pending") != "") == is_afterwards;
      };
    };
    machine->traffic.answer(about("1", false), told_of("1", "S1"));
    machine->traffic.answer(about("2", false), told_of("2", "S2"));
    // After the flash S1 is gone and S2 has moved up to number 1. A run that went by the number
    // alone would take S2 for the drive it has just flashed. Without serial numbers, number 1
    // doesn't answer at all.
    machine->traffic.answer(about("1", true), tells_serial_numbers ? told_of("1", "S2") : printed("No such drive\n"));
    machine->traffic.answer(about("2", true), printed("No such drive\n"));
    EXPECT_EQ(run({"--silent"}), 6) << output;
    EXPECT_NE(output.find("It hasn't answered since"), output.npos) << output;
    EXPECT_EQ(setting(machine, "pending", "marvell-drive-2"), "") << output;
  }
}

/// While the run waits for the first one, which has died.
TEST_F(MarvellPackage, FlashesNoOtherDriveAfterCtrlC) {
  const Machine machine{"marvell-drive serial=S1", "marvell-drive serial=S2"};
  constexpr std::chrono::seconds own_wait(120), end(150);
  // From the moment its firmware is pending the first drive is gone, and the run waits for it. The
  // predicate sends the interrupt at the first call from 150 seconds on, and only once.
  machine->traffic.answer(
      [&, clock = machine->traffic.clock()](const Passage& passage) {
        if (clock->now() >= end && !StopSignals::last()) end_run();
        return setting(machine, "pending") != "" && tool_call("info -o pd -i 1")(passage);
      },
      printed("No such drive\n"));
  EXPECT_EQ(run({"--silent"}), 6) << output;
  EXPECT_NE(output.find("Canceling Flash of <Drive:S2 in Slot "), output.npos) << output;
  EXPECT_EQ(setting(machine, "pending", "marvell-drive-2"), "");
  // The run has to last beyond 120 seconds and end before 155, that is, within five seconds of the
  // interrupt.
  EXPECT_GT(machine->traffic.now(), own_wait);
  EXPECT_LT(machine->traffic.now(), end + std::chrono::seconds(5));
}

TEST_F(MarvellPackage, FlashesNoDriveWhoseSlotIsNotKnown) {
  // The active slot is missing, is no number, or the answer is empty altogether.
  for (const char* text : {"Slot count: 2\nActive Slot:\n", "Active Slot: none", ""}) {
    const Machine machine{"marvell-drive", "marvell-drive"};
    machine->traffic.answer(tool_call("flash -o pd -i 1 -q"), printed(text));
    EXPECT_EQ(run({"--silent"}), 6) << output;
    EXPECT_EQ(calls(machine, "flash -o pd -i 1 -f"), 0);
    // Nothing was written to the first drive, so unlike after a failed flash the second one still
    // gets its firmware.
    EXPECT_EQ(setting(machine, "pending", "marvell-drive-2"), "MV02");
  }
}

class MarvellFaults : public MarvellPackage, public testing::WithParamInterface<Fault> {};

// Takes the calls of an undisturbed run and repeats the run once for each, with the fault on that
// call. Success may be reported only if the drive really has the firmware pending.
TEST_P(MarvellFaults, ClaimNothingThatTheDriveDoesNotHold) {
  const Machine sound{"marvell-drive"};
  EXPECT_EQ(run({"--silent"}), 1) << output;
  const std::vector<Passage> calls = sound->traffic.log();
  EXPECT_EQ(calls.size(), 9);
  for (const Passage& call : calls) {
    // Otherwise the search for the tool's name below could find a message of an earlier round.
    std::filesystem::remove(folder / "Component.log");
    const Machine machine{"marvell-drive"};
    // Calls are matched by their content, not by their position in the run.
    machine->traffic.disturb(GetParam(), [&](const Passage& passage) { return passage.block == call.block; });
    const int status = run({"--silent"});
    std::ostringstream text;
    text << call << ", status " << status << output;
    SCOPED_TRACE(text.str());
    // If the tool ignores the flash but reports success, the run can't tell, so this is the one
    // case where status 1 is accepted without pending firmware.
    const bool tool_lies = GetParam() == Fault::ignored && tool_call("flash -o pd -i 1 -f")(call);
    EXPECT_TRUE(status > 2 || (status == 1 && (tool_lies || setting(machine, "pending") == "MV02")));
    // Only a fault in the flash itself may change the status. Each other call merely asks, so
    // losing one answer must not cost the update.
    EXPECT_TRUE(status == 1 || tool_call("flash -o pd -i 1 -f")(call)) << "one answer was lost";
    EXPECT_TRUE(status == 1 || log("Component").find("mnv_cli") != std::string::npos) << "nobody learns why";
    // One fault must not leave anything behind that keeps the next run on the same machine from
    // succeeding.
    EXPECT_EQ(run({"--silent"}), 1) << output;
  }
}

// Eight faults on nine calls make 72 disturbed runs, each followed by a second one.
INSTANTIATE_TEST_SUITE_P(Fault, MarvellFaults,
                         testing::Values(Fault::refused, Fault::busy, Fault::timed_out, Fault::failed, Fault::cut_short,
                                         Fault::nonsense, Fault::ignored, Fault::unheard));

}  // namespace
