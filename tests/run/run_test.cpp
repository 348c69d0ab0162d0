// Whole runs of the sample package for controllers on a simulated host, through all of the engine.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <set>
#include <thread>
#include <utility>

#include "engine/installer/component_main.hpp"
#include "engine/runtime/signals.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/own_process.hpp"
#include "tests/support/package_call.hpp"
#include "tests/support/temporary_folder.hpp"

extern "C" int esxi_flash(int count, char** words);

namespace {

using simulator::Fault;

// Gives each test its own copy of the sample package, so that logs and device lists of one test
// don't meet another's. Tests call run() with the words of a command line, then judge the exit
// status, the output and what the simulated controller holds.
class SamplePackage : public testing::Test {
 protected:
  SamplePackage() { std::filesystem::copy(SOURCE_FOLDER "/sample/controller", folder.path()); }

  // Takes whatever can be called like main, so that a test can pass a ComponentMain with times of
  // its own instead of esxi_flash.
  template <class Entry>
  int run(Entry&& entry, std::vector<std::string> words) {
    return call_package(entry, folder.path(), std::move(words), output);
  }
  int run(std::vector<std::string> words) { return run(esxi_flash, std::move(words)); }

  static const simulator::Firmware& firmware(const Machine& machine) {
    return machine->device<simulator::KestroArray>("controller").firmware();
  }

  const TemporaryFolder folder;
  std::string output;
};

TEST_F(SamplePackage, UpdatesAControllerThatItListedAndThenLeavesItAlone) {
  const Machine machine{"controller firmware=5.00", "sas-drive"};
  const std::string file = folder / "devices.xml";
  // Discovery only writes the list: it ends with 3 and leaves nothing pending. The update from
  // that list ends with 1, and the controller still runs 5.00 until the reboot brings 5.20. After
  // that nothing is left to update, which is 2.
  EXPECT_EQ(run({"--discovery", file}), 3) << output;
  EXPECT_EQ(firmware(machine).pending(), "");
  EXPECT_EQ(run({"--usexml", file}), 1) << output;
  EXPECT_EQ(firmware(machine).running(), "5.00");
  machine->reboot();
  EXPECT_EQ(firmware(machine).running(), "5.20");
  EXPECT_EQ(run({"--silent"}), 2) << output;
  EXPECT_EQ(firmware(machine).pending(), "");
}

TEST_F(SamplePackage, NeverSaysThatAFailedFlashSucceeded) {
  const std::pair<const char*, std::uint8_t> steps[] = {{"segment", 0xD2}, {"flash", 0xF7}};
  // Two commands with three faults each make six runs, each on a fresh machine so that no fault or
  // pending version carries over.
  for (const auto& [step, opcode] : steps)
    for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed}) {
      SCOPED_TRACE(step + std::string(", fault ") + std::to_string(static_cast<int>(fault)));
      const Machine machine{"controller firmware=5.00"};
      machine->traffic.disturb(fault, simulator::bmic(opcode));
      EXPECT_EQ(run({"--silent"}), 7) << output;
      EXPECT_NE(output.find("1 flash attempt failed"), std::string::npos) << output;
      EXPECT_EQ(firmware(machine).pending(), "");
    }
}

TEST_F(SamplePackage, NeverSaysMoreThanTheControllerHoldsWhateverCommandGoesWrong) {
  std::set<simulator::Bytes> commands;
  {
    // A healthy run shows which commands an update sends. The set keeps each distinct block once,
    // and comparing whole blocks tells apart commands that share an opcode.
    const Machine machine{"controller firmware=5.00"};
    EXPECT_EQ(run({"--silent"}), 1) << output;
    for (const simulator::Passage& passage : machine->traffic.log()) commands.insert(passage.block);
  }
  EXPECT_GT(commands.size(), 10);
  for (const simulator::Bytes& command : commands)
    for (const Fault fault : {Fault::failed, Fault::cut_short, Fault::nonsense, Fault::unheard}) {
      const Machine machine{"controller firmware=5.00"};
      machine->traffic.disturb(
          fault, [&](const auto& passage) { return passage.block == command; }, 1000);
      const int status = run({"--silent"});
      SCOPED_TRACE(testing::PrintToString(command) + ", fault " + std::to_string(static_cast<int>(fault)) +
                   ", status " + std::to_string(status) + output);
      // Status 1 is right only with 5.20 pending. Any other has to be above 2, as 2 would say that
      // all is up to date. If 5.20 is pending nevertheless, the output has to warn: status 7 with
      // 5.20 pending passes only with that sentence.
      const bool is_waiting = firmware(machine).pending() == "5.20";
      EXPECT_TRUE(status == 1 ? is_waiting : status > 2);
      EXPECT_TRUE(status == 1 || !is_waiting || output.find("New firmware may be waiting all the same") != output.npos);
    }
}

/// The second of both flashes, or what comes after it.
simulator::Match second_flash(bool and_not_after = true) {
  // The count lives in the lambda, so each machine needs a matcher of its own. For the commands
  // flash, other, flash, other, the count goes 1, 1, 2, 2: with and_not_after the third command
  // matches, without it the fourth. A third flash would end the matching in both forms.
  return [=, flashes = 0](const simulator::Passage& passage) mutable {
    const bool is_flash = simulator::bmic(0xF7)(passage);
    flashes += is_flash;
    return flashes == 2 && is_flash == and_not_after;
  };
}

TEST_F(SamplePackage, TellsWhatAControllerHoldsAfterItsFlash) {
  const struct {
    const char* controller;
    std::function<void(const Machine&)> prepare;
    int status;
    const char* text;
  } cases[] = {
      {"controller firmware=5.00 pending=5.00",
       [](const Machine& machine) { machine->traffic.disturb(Fault::ignored, simulator::bmic(0xF7), 2); }, 7,
       "took the firmware, but tells that it will run 5.00 after a reboot\n"},
      {"controller firmware=5.00",  // it tells no pending version, and the other one that it tells isn't that
       [](const Machine& machine) {
         machine->traffic.disturb(Fault::ignored, simulator::bmic(0xF7), 2);
         auto& identity =
             machine->device<simulator::KestroArray>("controller").tells<payload::IDENTIFY_CONTROLLER>(0x11);
         identity.dwExtraControllerFlags = 0;
         // The told length ends right before the pending version, so nothing contradicts the
         // accepted flash and the run reports success. In the case above, the controller does tell
         // a pending 5.00, and the same ignored flashes end with 7.
         identity.dwFixedStructureLength = offsetof(payload::IDENTIFY_CONTROLLER, sPendingFirmwareVersion);
       },
       1, "Deferred flashes will be performed on next system reboot\n"},
      {"controller firmware=5.00",
       [](const Machine& machine) { machine->traffic.disturb(Fault::timed_out, second_flash(false), 100000); }, 1,
       "took the firmware, and hasn't answered since\n"},
      {"controller firmware=5.00",
       [](const Machine& machine) { machine->traffic.disturb(Fault::failed, second_flash()); }, 7,
       "New firmware may be waiting all the same"},
      {"controller firmware=5.00",  // it falls silent with the first
       [](const Machine& machine) {
         machine->traffic.disturb(
             Fault::unheard,
             [has_flashed = false](const auto& passage) mutable {
               // Stays true from the first flash on, so that flash and every later command match.
               return has_flashed = has_flashed || simulator::bmic(0xF7)(passage);
             },
             100000);
       },
       7, "New firmware may be waiting all the same"},
  };
  for (const auto& [controller, prepare, status, text] : cases) {
    const Machine machine{controller};
    prepare(machine);
    EXPECT_EQ(run({"--silent"}), status) << output;
    EXPECT_NE(output.find(text), std::string::npos) << text << output;
    // The output points to the engineering log only when the run failed, so the other cases
    // mustn't show this line.
    const std::size_t log = output.find("\nEngineering log: " + (folder / "CP000001_"));
    EXPECT_EQ(log != std::string::npos, status == 7) << output;
  }
}

TEST_F(SamplePackage, FailsForAControllerThatDoesNotAnswer) {
  const std::string file = folder / "devices.xml";
  {
    // The list has to be made while the controller still answers; the --usexml cases then look for
    // a device that has fallen silent since.
    const Machine machine{"controller firmware=5.00"};
    EXPECT_EQ(run({"--discovery", file}), 3) << output;
  }
  const struct {
    simulator::Match silent;
    std::vector<std::string> words;
    int status;
  } cases[] = {
      {simulator::any_command(), {"--silent"}, 7},
      {simulator::any_command(), {"--usexml", file}, 7},
      {simulator::any_command(), {"--discovery", folder / "again.xml"}, 3},
      {simulator::any_command(), {"--inventory"}, 3},
      {simulator::bmic(0xC1), {"--silent"}, 7},  // it answers, but not all that it must be asked
      {simulator::bmic(0xC1), {"--usexml", file}, 7},
      {simulator::bmic(0xC1), {"--discovery", folder / "again.xml"}, 3},
      {simulator::bmic(0xC1), {"--silent", "--force-ignore-bad-dev-status"}, 1},
  };
  // Each case runs with the silent controller alone, beside an outdated one and beside a current
  // one. Whatever becomes of the other, it mustn't hide the failure or change the status.
  for (const auto& [silent, words, status] : cases)
    for (const char* other : {"# nothing else", "controller firmware=5.00", "controller firmware=5.20"}) {
      SCOPED_TRACE(testing::PrintToString(words) + other);
      const Machine machine{"controller firmware=5.00", other};
      machine->traffic.disturb(
          Fault::timed_out, [&](const auto& passage) { return passage.device == "controller" && silent(passage); },
          100000);
      EXPECT_EQ(run(words), status) << output;
      // The line breaks on both sides pin the count to exactly one, so the second controller
      // mustn't be counted as failed.
      const bool failed = output.find("\n1 flash attempt failed\n") != std::string::npos;
      EXPECT_EQ(failed, status == 7) << output;
    }
}

TEST_F(SamplePackage, FlashesNoControllerThatMayBeLockedOrBusyWithItsFirmware) {
  const Machine machine{"controller firmware=5.00"};
  auto& identity = machine->device<simulator::KestroArray>("controller").tells<payload::IDENTIFY_CONTROLLER>(0x11);
  identity.dwEvenMoreControllerFlags = identity.dwEvenMoreControllerFlags | 1u << 31;  // it has feature pages
  // While this question fails, the engine can't tell whether the controller is locked or busy, so
  // it ends with 7 and leaves nothing pending. The force option makes it go on, and the same
  // machine then gets 5.20.
  machine->traffic.disturb(Fault::failed, simulator::bmic(0x61), 1000);
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_EQ(firmware(machine).pending(), "");
  EXPECT_EQ(run({"--silent", "--force-ignore-bad-dev-status"}), 1) << output;
  EXPECT_EQ(firmware(machine).pending(), "5.20");
}

TEST_F(SamplePackage, SaysWhyItFlashesNothing) {
  {
    const Machine machine{};
    EXPECT_EQ(run({"--silent"}), 3) << output;
    EXPECT_NE(output.find("No device was found that this component supports\n"), std::string::npos) << output;
  }
  const Machine machine{"controller firmware=5.00"};
  machine->traffic.disturb(Fault::timed_out, simulator::any_command(), 100000);
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_NE(output.find("* Kestro Array ZANTRO 0800 in Slot UNKNOWN\n   Status: COMMUNICATION_FAILED\n\nReason:\n"),
            std::string::npos)
      << output;
}

TEST_F(SamplePackage, EndsThoughADriverNeverAnswers) {
  const Machine machine{"controller firmware=5.00", "controller firmware=5.00"};
  machine->traffic.disturb(Fault::unanswered, simulator::bmic(0xD2));
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.002}).run(count, words);
  };
  // A command that never returns may still take effect, so the run ends with 6, unconfirmed, and
  // not with 7 for a failed flash.
  EXPECT_EQ(run(impatient, {"--silent"}), 6) << output;
  EXPECT_NE(output.find("can not be confirmed successful"), std::string::npos) << output;
  std::stringstream log;
  log << std::ifstream(folder / "Component.log").rdbuf();
  EXPECT_NE(log.str().find("isn't confirmed: the controller nqnka"), std::string::npos) << log.str();
}

TEST_F(SamplePackage, WaitsForASilentDriverWhenTold) {
  const Machine machine{"controller firmware=5.00"};
  machine->traffic.disturb(Fault::unanswered, simulator::bmic(0x11));
  // Ends the machine 100 ms after a command began to hang. The thread is declared after the
  // machine, so it is joined before the machine goes.
  const std::jthread driver([&] {
    machine->traffic.wait_for_hang();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    machine->end();
  });
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(1), .patience = 0}).run(count, words);
  };
  // Without the option, a run with no patience would give up on the hung command; here it waits
  // until the machine ends and reports a failure.
  EXPECT_EQ(run(impatient, {"--silent", "--force-ignore-timeouts"}), 7) << output;
}

/// Whatever the search for devices asks, and whomever: the run ends and says who doesn't answer.
TEST_F(SamplePackage, EndsThoughTheInventoryHangs) {
  const std::pair<const char*, const char*> hosts[] = {
      {"controller driver=native\nsas-drive\nsata-drive", "the controller nqnka0"},
      {"controller driver=legacy\nsas-drive\nsata-drive", "the controller qnka0"},
      {"nvme-drive", "the adapter vmhba1"}};
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.002}).run(count, words);
  };
  for (const auto& [host, name] : hosts) {
    // A healthy inventory yields the commands; then each of them hangs in turn, on a new machine.
    std::set<simulator::Bytes> commands;
    {
      const Machine machine{host};
      EXPECT_EQ(run({"--inventory"}), 3) << output;
      for (const simulator::Passage& passage : machine->traffic.log()) commands.insert(passage.block);
    }
    EXPECT_GE(commands.size(), 3);
    for (const simulator::Bytes& command : commands) {
      const Machine machine{host};
      machine->traffic.disturb(Fault::unanswered, [&](const auto& passage) { return passage.block == command; });
      SCOPED_TRACE(testing::PrintToString(command));
      EXPECT_EQ(run(impatient, {"--silent"}), 6) << output;
      const std::size_t told = output.find("Nothing was flashed: ");
      ASSERT_NE(told, std::string::npos) << output;
      // The name has to stand before the verb. A missing name gives npos, the greatest value, and
      // so fails as well.
      EXPECT_LT(output.find(name, told), output.find(" doesn't answer", told)) << output;
    }
  }
}

/// A terminal that was paused, or a pager that waits for its reader, is no device that stopped answering.
TEST_F(SamplePackage, WaitsForWhoeverReadsItsOutput) {
  const auto run_paused = [](int count, char** words) {
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    // The pipe is filled without blocking until it takes no more and is then set to block again,
    // so the run's first write has to wait for the reader, which starts a second later.
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    const std::string page(1 << 16, ' ');
    while (write(ends[1], page.data(), page.size()) > 0) {
    }
    fcntl(ends[1], F_SETFL, 0);
    const int before = dup(STDOUT_FILENO);
    dup2(ends[1], STDOUT_FILENO);
    close(ends[1]);
    std::jthread reader([&] {
      std::this_thread::sleep_for(std::chrono::seconds(1));
      char text[4096];
      while (read(ends[0], text, sizeof text) > 0) {
      }
    });
    const int status = ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.002}).run(count, words);
    // Putting the old output back closes the last writing end, which gives the reader its end of
    // file. If join came first, it would wait for ever.
    dup2(before, STDOUT_FILENO);
    close(before);
    reader.join();
    close(ends[0]);
    return status;
  };
  const Machine machine{"controller firmware=5.00"};
  EXPECT_EQ(run(run_paused, {"--inventory"}), 3);
  EXPECT_EQ(run(run_paused, {"--silent"}), 1);
}

/// As a daemon may call it: without terminal, and with rights for all.
TEST_F(SamplePackage, KeepsItsLogsToItself) {
  in_own_process([&] {
    const Machine machine{"controller firmware=5.00"};
    // Files opened next get the lowest free numbers, so a log could become descriptor 1 and
    // receive what is printed for the terminal. The search for a second closing line below would
    // find that.
    for (const int file : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(file);
    // With no mask, a file created with the usual mode would be writable by all, so the 0644 below
    // has to come from the engine.
    umask(0);
    const std::string path = folder.path();
    const char* words[] = {"CP000001.zvexe", "--source", path.c_str(), "--log-dir", path.c_str(), "--silent"};
    EXPECT_EQ(esxi_flash(std::size(words), const_cast<char**>(words)), 1);
    // umask returns the mask it replaces, so this reads what the run left behind.
    EXPECT_EQ(umask(0), 0) << "the caller's own";
    int logs = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
      if (file.path().extension() != ".log") continue;
      ++logs;
      EXPECT_EQ(file.status().permissions(), std::filesystem::perms(0644));
      std::ostringstream text;
      text << std::ifstream(file.path()).rdbuf();
      const std::string end = "Kestro Component Finished";
      EXPECT_EQ(text.str().find(end), text.str().rfind(end)) << "what was for the terminal came here too";
    }
    EXPECT_EQ(logs, 2);
  });
}

/// Runs the package on two controllers in a process with a terminal of its own, and does something to it when it shows
/// a text there; by default in the midst of the first flash. Returns its exit status, or minus the signal that killed
/// it.
int run_on_terminal(const std::string& folder, bool nohup, void (*meddle)(pid_t process, int& terminal),
                    const char* moment = "Flashing ", const char* option = "--silent") {
  int terminal = -1;
  const pid_t process = forkpty(&terminal, nullptr, nullptr, nullptr);
  if (process == 0) {
    // Ignored signals stay ignored across a fork, so each one is set here and doesn't depend on
    // how the tests were started.
    for (const int signal : {SIGINT, SIGHUP, SIGTERM}) std::signal(signal, nohup ? SIG_IGN : SIG_DFL);
    const Machine machine{"controller firmware=5.00", "controller firmware=5.00"};
    // Holds the first segment until the signal has been noted or, under nohup, until the terminal
    // is gone, so that the interruption surely falls into a flash. It returns false and so
    // disturbs nothing, and later segments pass at once.
    const auto wait_for_the_meddler = [&, segment = simulator::bmic(0xD2),
                                       waited = false](const auto& passage) mutable {
      if (waited || !segment(passage)) return false;
      while (nohup ? isatty(STDOUT_FILENO) : !StopSignals::last()) std::this_thread::yield();
      waited = true;
      return false;
    };
    machine->traffic.disturb(Fault::failed, wait_for_the_meddler);
    const char* words[] = {"CP000001.zvexe", "--source", folder.c_str(), "--log-dir", folder.c_str(), option};
    const int status = esxi_flash(std::size(words), const_cast<char**>(words));
    // The last that the controller is told is that it may go on with its background activity.
    const auto log = machine->traffic.log();
    // Looks from the end for the last block with this first byte. Unless that is the 0x99 command,
    // 99 takes the place of the exit status and fails the caller's check.
    const auto last =
        std::find_if(log.rbegin(), log.rend(), [](const auto& passage) { return passage.block[0] == 0x27; });
    _exit(last != log.rend() && simulator::bmic(0x99)(*last) ? status : 99);
  }
  std::string output;
  char text[1024];
  // Reads until the child's side is closed, or until meddle has closed this one and set it to -1.
  // The text is gathered, as moment may be split over two reads.
  for (ssize_t size; terminal >= 0 && (size = read(terminal, text, sizeof text)) > 0;) {
    output.append(text, static_cast<std::size_t>(size));
    if (!meddle || output.find(moment) == output.npos) continue;
    // The pointer is cleared with the call, so meddle acts only once though its text stays in
    // output.
    std::exchange(meddle, nullptr)(process, terminal);
  }
  int status = 0;
  waitpid(process, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

TEST_F(SamplePackage, EndsByTheSignalThatMeetsItsMenu) {
  in_own_process([&] {
    // Byte 3 is Ctrl-C, which the terminal turns into SIGINT for the child.
    const auto interrupt = [](pid_t, int& terminal) { EXPECT_EQ(write(terminal, "\3", 1), 1); };
    EXPECT_EQ(run_on_terminal(folder.path(), false, interrupt, "(N)one]> ", "--verbose-log"), -SIGINT);
    for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
      if (file.path().extension() != ".log") continue;
      std::ostringstream text;
      text << std::ifstream(file.path()).rdbuf();
      EXPECT_TRUE(text.str().ends_with("\nThe run was told to end: signal 2 (Interrupt)\n")) << text.str();
    }
  });
}

TEST_F(SamplePackage, FinishesTheFlashThatASignalMeets) {
  // Closing this side hangs up the terminal, which sends SIGHUP to the child. The -1 ends the read
  // loop in run_on_terminal.
  const auto close_terminal = [](pid_t, int& terminal) { close(std::exchange(terminal, -1)); };
  const struct {
    void (*meddle)(pid_t process, int& terminal);
    int signal;
  } cases[] = {
      {[](pid_t, int& terminal) { EXPECT_EQ(write(terminal, "\3", 1), 1); }, SIGINT},
      {[](pid_t process, int&) { kill(process, SIGTERM); }, SIGTERM},
      {close_terminal, SIGHUP},
  };
  const auto try_all = [&] {
    for (const auto& [meddle, signal] : cases) {
      EXPECT_EQ(run_on_terminal(folder.path(), false, meddle), 5) << strsignal(signal);
      std::ifstream file(folder / "Component.log");
      const std::string log{std::istreambuf_iterator<char>(file), {}};
      EXPECT_NE(log.find("The run was told to end: signal " + std::to_string(signal)), std::string::npos) << log;
      // The search starts at the signal's name, so the status has to be logged after the signal.
      EXPECT_NE(log.find("Exit Status: 5\n", log.find(strsignal(signal))), std::string::npos) << log;
    }
    // With SIGHUP ignored, losing the terminal interrupts nothing and the run ends as a success.
    EXPECT_EQ(run_on_terminal(folder.path(), true, close_terminal), 1) << "as nohup starts it";
  };
  // In a fresh process: one with threads, such as earlier tests abandoned, can't be forked.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Failed expectations in the child don't reach the parent by themselves, so HasFailure() becomes
  // the exit code: 0 if all held, 1 if not.
  EXPECT_EXIT((try_all(), _exit(HasFailure())), testing::ExitedWithCode(0), "");
}

}  // namespace
