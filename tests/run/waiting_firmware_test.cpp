// Whole runs on drives for which their controller holds firmware, of an earlier flash or of this one.
#include <algorithm>

#include "base/ddff.hpp"
#include "base/payloads.hpp"
#include "tests/run/drive_package.hpp"
#include "tests/support/told_controller.hpp"

namespace {

// Runs the package against simulated machines and checks what becomes of firmware that a
// controller holds for a reboot or is still installing. A test describes a Machine, hooks lambdas
// into its traffic to lose, fake or count commands, calls run() and then compares the exit status,
// the output, the drives' declarations and sometimes the traffic log. The hooks must be in place
// before run(). Opcode 0x36 carries a package, 0x37 has it installed or cancelled, 0x27 asks about
// its state, and block[2] tells the drive, counted from 0.
struct WaitingFirmware : DrivePackage {};

/// The drive fails while the controller gets that package, counted from 1.
void fail_during(const Machine& machine, int flash, const char* drive) {
  // The predicate is a mere hook: it returns false for whatever passes, so nothing is refused, but
  // it can change the machine in the midst of a run.
  machine->traffic.disturb(simulator::Fault::refused, [&, flash, drive](const simulator::Passage& passage) mutable {
    // With flash = 2 the first 0x36 leaves 1 and the second 0, which makes the drive fail; below 0
    // nothing more happens. Commands are counted, so a package sent in two pieces would count
    // twice.
    if (simulator::bmic(0x36)(passage) && --flash == 0)
      machine->device(drive).tells = [](payload::PHYSICAL_DRIVE_STATUS& status) { status.bDeviceFlags = 0; };
    return false;
  });
}

// A drive that runs SA02 already gives status 2 and one with newer firmware 3. Neither is flashed,
// so what is queued would replace its firmware at the next boot: SA01 behind SA02 is named, SA02
// behind SA02 changes nothing and isn't.
TEST_F(WaitingFirmware, IsNamedWhenItTakesThePlaceOfWhatADriveIsLeftAloneFor) {
  const struct {
    const char *drive, *named;
    int status;
  } cases[] = {
      {"sas-drive firmware=SA02 queued=SA01", "Slot 1): SA01", 2},
      {"sas-drive firmware=SA05 queued=SA01", "Slot 1): SA01", 3},
      {"sas-drive firmware=SA02 queued=SA02", "", 2},
      {"sas-drive firmware=SA9 queued=SA9", "", 3},
      {"sas-drive firmware=SA02", "", 2},
      {"sas-drive queued=SA01", "", 1},  // it is flashed
  };
  for (const auto& [drive, named, status] : cases) {
    const Machine machine{"controller", drive};
    EXPECT_EQ(run({"--silent"}), status) << output;
    EXPECT_EQ(output.find("will run other firmware after a reboot") != std::string::npos, *named != 0) << output;
    // An empty string is found at position 0 of any output, so this tests the cases with a name;
    // for the others the check above does the work.
    EXPECT_NE(output.find(named), std::string::npos) << output;
  }
}

// The run's own SA02 takes the queue over in all these cases. What it displaces is named if it was
// newer: SA05 is, while SA02 is the same and SA00 is older.
TEST_F(WaitingFirmware, IsNamedWhenItIsLost) {
  for (const char* controller : {"controller", "controller package-status=package"})
    for (const auto& [queued, is_named] : {std::pair("SA05", true), {"SA02", false}, {"SA00", false}}) {
      const Machine machine{controller, std::string("sas-drive queued=") + queued};
      EXPECT_EQ(run({"--silent"}), 1) << output;
      EXPECT_EQ(machine->device("sas-drive").declaration().get("queued", ""), "SA02");
      EXPECT_EQ(output.find("Slot 1): SA05\n") != std::string::npos, is_named) << controller << output;
    }
}

struct WaitingControllerFirmware : DrivePackage {
  WaitingControllerFirmware() : DrivePackage("controller") {}
};

// With 5.00 running, the controller gets flashed and a pending 6.10 is lost, which is worth a
// word, unlike 5.10. With 5.20 running nothing is flashed, so the pending 6.10 stays and will run
// after the reboot.
TEST_F(WaitingControllerFirmware, IsNamedLikeThatOfDrives) {
  const struct {
    const char *versions, *named;
    int status;
  } cases[] = {
      {"firmware=5.00 pending=6.10", "1 device(s) lose newer firmware", 1},
      {"firmware=5.00 pending=5.10", "", 1},
      {"firmware=5.20 pending=6.10", "1 device(s) will run other firmware", 2},
      {"firmware=5.20", "", 2},
  };
  for (const bool is_older : {false, true})  // it tells less of itself then
    for (const auto& [versions, named, status] : cases) {
      const Machine machine{std::string("controller ") + versions};
      if (is_older) {
        // Taken by reference so that the changes reach the simulated controller. The declared
        // length now ends just before sPendingFirmwareVersion, yet the same results are expected,
        // so the run may not depend on that field.
        auto& identity = told::identity(machine->device<simulator::KestroArray>("controller"));
        identity.dwExtraControllerFlags = 0;
        identity.dwFixedStructureLength = offsetof(payload::IDENTIFY_CONTROLLER, sPendingFirmwareVersion);
      }
      EXPECT_EQ(run({"--silent"}), status) << output;
      EXPECT_EQ(output.find("The following ") != std::string::npos, *named != 0) << output;
      EXPECT_NE(output.find(named), std::string::npos) << output;
    }
}

/// An array does without one drive at a time. Its controller may also be silent first, and begin later.
TEST_F(WaitingFirmware, KeepsTheOtherDrivesOfAnArrayWaitingWhileItIsInstalled) {
  using namespace DDFF::STATUS;
  const auto about_first = [](std::uint8_t opcode) {
    return [=](const simulator::Passage& passage) { return simulator::bmic(opcode)(passage) && passage.block[2] == 0; };
  };
  for (const auto& [state, silences] : {std::pair(DDFF_RUNNING, 0u), {DDFF_PENDING, 5u}}) {
    const Machine machine{"controller drive-firmware=at-once\nsas-drive\nsas-drive\nsas-drive",
                          "logical-drive raid=1 drives=1-2"};
    payload::SENSE_DEFERRED_UPDATE_STATUS status{};
    status.DDFFStatus.dwStatus = state;
    // Matches questions about the first drive once a 0x37 for it has gone by. Both disturb and
    // answer get a copy with its own has_begun, so each copy has to see that 0x37 itself.
    const auto is_asked = [=, has_begun = false](const simulator::Passage& passage) mutable {
      has_begun = has_begun || about_first(0x37)(passage);
      return has_begun && about_first(0x27)(passage);
    };
    machine->traffic.disturb(simulator::Fault::timed_out, is_asked, silences);
    machine->traffic.answer(is_asked, {bytes_of(status)});
    // The install command is to have no effect, so the first drive stays at SA01 and the run
    // learns of its progress from the faked status alone.
    machine->traffic.disturb(simulator::Fault::ignored, about_first(0x37));
    EXPECT_EQ(run({"--silent"}), 7) << output;
    EXPECT_NE(
        output.find("Its controller is still flashing Drive 1I:0:1 (Kestro Array ZANTRO 0800 in Slot 1) of the same "
                    "array. Don't reboot the host yet"),
        std::string::npos)
        << output;
    // The second drive shares the array with the first and has to wait; the third is in no array
    // and gets SA02 in the same run.
    for (const auto& [drive, version] :
         {std::pair("sas-drive", "SA01"), {"sas-drive-2", "SA01"}, {"sas-drive-3", "SA02"}})
      EXPECT_EQ(machine->device(drive).declaration().get("firmware", "SA01"), version) << drive << output;
    // A cancellation would be another 0x37 for this drive, so a count of 1 leaves room for the
    // install command alone.
    EXPECT_EQ(std::ranges::count_if(machine->traffic.log(), about_first(0x37)), 1) << "nobody cancels it";
  }
}

/// The controller begins just when the run would take the package back.
TEST_F(WaitingFirmware, KeepsTheOtherDriveOfAnArrayWaitingWhenItIsInstalledLate) {
  // Delays of 118 to 127 s move the controller's start in steps of one second across the moment at
  // which the run gives up waiting.
  for (int delay = 118; delay < 128; ++delay) {
    const Machine machine{"controller drive-firmware=at-once package-time=700 package-delay=" + std::to_string(delay) +
                              "\nsas-drive\nsas-drive",
                          "logical-drive raid=1 drives=1-2"};
    // The exit status is left unchecked because the delay decides which side wins the race.
    run({"--silent"});
    const auto told = [&](std::uint8_t drive) {
      return std::ranges::count_if(machine->traffic.log(), [=](const simulator::Passage& passage) {
        return simulator::bmic(0x37)(passage) && passage.block[2] == drive;
      });
    };
    // A second 0x37 for the first drive is its cancellation. Without one, the second drive must
    // not have been started, or both halves of the mirror could be out of work at once.
    EXPECT_TRUE(told(0) > 1 || told(1) == 0) << "not cancelled after " << delay << " s\n" << output;
  }
}

/// The first run was over before the controller was done with the first drive. The next one takes the second drive out
/// of work only then, and doesn't flash the first one again, though every other answer is lost.
TEST_F(WaitingFirmware, IsWaitedForByTheNextRun) {
  for (const auto fault : {simulator::Fault::timed_out, simulator::Fault::cut_short}) {
    const Machine machine{"controller drive-firmware=at-once package-time=700\nsas-drive\nsas-drive",
                          "logical-drive raid=1 drives=1-2"};
    int runs = 0;
    machine->traffic.disturb(
        fault,
        [&, is_lost = false](const simulator::Passage& passage) mutable {
          // Starts the alternation afresh, so the first question after a 0x98 is lost even if the
          // one before it was lost, too.
          if (simulator::bmic(0x98)(passage)) is_lost = false;
          // runs is captured by reference, which limits the losses to the second run. Each
          // question about the first drive flips is_lost: the first one turns it true and is lost,
          // the next turns it false and gets through.
          return runs == 1 && simulator::bmic(0x27)(passage) && passage.block[2] == 0 && (is_lost = !is_lost);
        },
        1000);
    const auto begun = [&](std::uint8_t drive) {
      return std::ranges::count_if(machine->traffic.log(), [=](const simulator::Passage& passage) {
        return simulator::bmic(0x37)(passage) && passage.block[2] == drive;
      });
    };
    const auto running = [&](const char* drive) {
      return machine->device(drive).declaration().get("firmware", "SA01");
    };
    // The log spans both runs, so runs doubles as the expected count for the second drive: 0
    // starts after the first run, 1 after the second. The first drive keeps its single start
    // throughout.
    for (; runs < 2; ++runs) {
      SCOPED_TRACE(runs);
      EXPECT_EQ(run({"--silent"}), 7) << output;
      EXPECT_NE(output.find("Don't reboot the host yet"), std::string::npos) << output;
      EXPECT_EQ(running("sas-drive"), runs == 0 ? "SA01" : "SA02") << output;
      EXPECT_EQ(begun(0), 1) << output;
      EXPECT_EQ(begun(1), runs) << output;
    }
    machine->sleep(std::chrono::minutes(10));
    EXPECT_EQ(run({"--silent"}), 2) << output;
  }
}

/// Its array loses a drive while the second is flashed, and can't spare another one when the host boots.
TEST_F(WaitingFirmware, IsTakenBackWhenAnArrayCanNoLongerSpareItsDrives) {
  const std::string of_array = ", of the same array, ", place = " (Kestro Array ZANTRO 0800 in Slot 1)";
  for (const bool is_heard : {true, false}) {
    // Drives 1 and 2 have their packages when drive 3 fails, which makes three failed attempts.
    // Drive 4 runs SA02 already, so it gets none, and its SA00 comes from elsewhere.
    const Machine machine{"controller\nenclosure\nsas-drive\nsas-drive\nsas-drive",
                          "sas-drive firmware=SA02 queued=SA00\nlogical-drive raid=5 drives=1-4"};
    fail_during(machine, 2, "sas-drive-3");
    machine->traffic.disturb(
        simulator::Fault::refused,
        [=, words = 0](const simulator::Passage& passage) mutable {
          // The first two 0x37 commands start the flashes of drives 1 and 2. Those after them are
          // cancellations, which are refused unless is_heard.
          return simulator::bmic(0x37)(passage) && ++words > 2 && !is_heard;
        },
        1000);
    EXPECT_EQ(run({"--silent"}), 7) << output;
    for (const std::string& text :
         {"The flash of Drive 1I:1:1" + place + of_array +
              (is_heard ? "was cancelled, too" : "couldn't be cancelled: the next reboot activates it"),
          "Its controller holds firmware SA00 for Drive 1I:1:4" + place + of_array + "which this run didn't send",
          std::string("3 flash attempts failed")})
      EXPECT_NE(output.find(text), std::string::npos) << text << "\n" << output;
    const auto queued = [&](const char* drive) { return machine->device(drive).declaration().get("queued", ""); };
    EXPECT_EQ(queued("sas-drive"), is_heard ? "" : "SA02");
    EXPECT_EQ(queued("sas-drive-2"), is_heard ? "" : "SA02");
    // Firmware that this run didn't send is reported but stays queued.
    EXPECT_EQ(queued("sas-drive-4"), "SA00");
  }
}

/// The spare of two arrays comes last. One of them has lost a drive by then.
TEST_F(WaitingFirmware, IsTakenBackWhenTheArrayIsFoundDegradedByItsSpare) {
  // Drive 1 fails during the fourth package, so the loss shows when the run gets to drive 5. The
  // spare must then be left without firmware, and drives 1 and 2 must lose what was queued for
  // them.
  const Machine machine{"controller\nsas-drive\nsas-drive\nsas-drive\nsas-drive\nsas-drive",
                        "logical-drive raid=1 drives=1-2 spares=5\nlogical-drive raid=1 drives=3-4 spares=5"};
  fail_during(machine, 4, "sas-drive");
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_EQ(output.find("which this run didn't send"), std::string::npos) << output;
  for (const char* drive : {"sas-drive", "sas-drive-2", "sas-drive-5"})
    EXPECT_EQ(machine->device(drive).declaration().get("queued", ""), "") << drive << output;
}

// The controller installs at once here, so drives 1 and 2 run SA02 by the time drive 3 fails.
// Nothing waits for them any more, and they count as activated instead of cancelled.
TEST_F(WaitingFirmware, IsNotWhatADriveRunsAlready) {
  const Machine machine{"controller drive-firmware=at-once\nsas-drive\nsas-drive\nsas-drive",
                        "logical-drive raid=5 drives=1-3"};
  fail_during(machine, 2, "sas-drive-3");
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_NE(output.find("\n1 flash attempt failed\n2 new FW images have been activated\nSee log"), std::string::npos)
      << output;
  EXPECT_EQ(output.find("was cancelled, too"), std::string::npos) << output;
}

/// It has nothing to cancel then, and says so.
TEST_F(WaitingFirmware, IsNotFearedWhenTheControllerRefusedIt) {
  const Machine machine{"controller\nsas-drive"};
  // The package is refused and so is any attempt to cancel it. That second refusal must not be
  // read as a sign that firmware is waiting.
  for (const auto command : {std::uint8_t{0x36}, std::uint8_t{0x37}})
    machine->traffic.answer(simulator::bmic(command), simulator::Answer::refusal(simulator::invalid_field));
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_EQ(output.find("New firmware may be waiting"), std::string::npos) << output;
}

}  // namespace
