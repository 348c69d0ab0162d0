// What becomes of the other devices while one is away with its new firmware, or has died of it.
#include "tests/run/ways_to_flash.hpp"

namespace {

using simulator::Passage;

/// In a host file: drives of a kind, each with the same settings.
std::string drives(int count, const std::string& line) {
  // A newline follows the last line too, so drives(2, "sas-drive") gives "sas-drive\nsas-drive\n",
  // and a count of 0 gives an empty string. The tests then call these drives sas-drive and
  // sas-drive-2: the first one of a kind has no number.
  std::string lines;
  for (; count > 0; --count) lines += line + "\n";
  return lines;
}

// The tests below learn what became of a drive in two ways: from its version, and from its
// back_at(), which they take to be zero as long as it hasn't been flashed.
class DriveThatRestarts : public DrivePackage {
 protected:
  // A drive whose line in the host file sets no firmware counts as "old" until its declaration has
  // an entry for it. So the tests compare with "old" for a drive that was left alone and with
  // "SA02" for one that was flashed.
  static std::string version(const Machine& machine, const std::string& drive) {
    return machine->device(drive).declaration().get("firmware", "old");
  }
};

/// It tells its new version as soon as it starts, and its array doesn't count as degraded meanwhile. Any answer can get
/// lost.
TEST_F(DriveThatRestarts, IsReadyBeforeTheNextOneOfItsArrayGetsFirmware) {
  // This has to agree with away=80 in the drive's line below. The check takes it off back_at() to
  // get from the end of the second drive's absence to its beginning.
  constexpr std::chrono::seconds away(80);
  for (const char* controller : {"controller drive-firmware=direct", "controller drive-firmware=at-once"})
    for (const int attentions : {0, 1, 2, 4}) {
      const std::string drive = "sas-drive away=80 while-away=becoming-ready attentions=" + std::to_string(attentions);
      const Machine machine{controller, drives(2, drive), "logical-drive raid=1 drives=1-2 settle-time=60"};
      // The question after the drive's attentions gets lost: with attentions=2, asked is 0 and 1
      // for the first two TEST UNIT READYs, and the third one times out. With 0 it is the very
      // first one.
      machine->traffic.disturb(simulator::Fault::timed_out,
                               [lost = attentions, asked = 0](const Passage& passage) mutable {
                                 // The order matters: asked goes up only for a TEST UNIT READY, so
                                 // other commands in between don't shift the one that gets lost.
                                 return simulator::scsi(0x00)(passage) && asked++ == lost;
                               });
      EXPECT_EQ(run({"--silent"}), 0) << output;
      const auto back = [&](const char* name) { return machine->device(name).back_at(); };
      // The second drive may go away no earlier than the first one is back, or both halves of the
      // mirror would be missing at once.
      EXPECT_GE(back("sas-drive-2") - away, back("sas-drive")) << controller << attentions;
    }
}

/// It sleeps for a minute when its turn comes.
TEST_F(DriveThatRestarts, IsHeardBeforeItGetsFirmwareThatItsArrayWaitsFor) {
  constexpr std::chrono::seconds asleep(60), away(80);
  for (const char* controller : {"controller drive-firmware=direct", "controller drive-firmware=at-once"}) {
    const Machine machine{controller, drives(2, "sas-drive away=80 while-away=becoming-ready"),
                          "logical-drive raid=1 drives=1-2"};
    // The minute begins with the first TEST UNIT READY that the drive gets, not with the run, so
    // that it covers the moment at which the drive is looked at. Until it is over the drive
    // refuses whatever it is asked, not just that question.
    machine->traffic.disturb(
        simulator::Fault::refused,
        [=, clock = machine->traffic.clock(),
         begin = std::optional<simulator::Clock::Time>()](const Passage& passage) mutable {
          if (passage.device != "sas-drive") return false;
          if (!begin && simulator::scsi(0x00)(passage)) begin = clock->now();
          return begin && clock->now() < *begin + asleep;
        },
        1000);
    EXPECT_EQ(run({"--silent"}), 0) << output;
    // A run that flashed the second drive while the first one slept or restarted would end its
    // wait too early and fail here.
    EXPECT_GE(machine->device("sas-drive-2").back_at() - away, machine->device("sas-drive").back_at()) << controller;
  }
}

/// It has been found well, or answered some questions at least, such as those of the look at it afterwards.
TEST_F(DriveThatRestarts, HoldsUpOthersWhenItDiesLate) {
  // Each round lets the drive die one answer later. With answers=0 it is silent right after its
  // flash; with 10 it still answers ten passages and then no more, which takes the death through
  // the steps that follow a flash.
  for (const char* controller : {"host-bus-adapter", "controller drive-firmware=direct"})
    for (int answers = 0; answers < 11; ++answers) {
      const Machine machine{controller, drives(2, "sas-drive away=1")};
      machine->traffic.disturb(
          simulator::Fault::timed_out,
          [&, asked = 0](const Passage& passage) mutable {
            // Passages before the flash, and those to the other drive, don't count as answers.
            // Without the look at back_at() the drive would die before it had any firmware.
            const bool is_it = passage.device == "sas-drive" && machine->device("sas-drive").back_at().count() != 0;
            return is_it && asked++ >= answers;
          },
          1'000'000);
      EXPECT_EQ(run({"--silent"}), 7) << output;
      EXPECT_EQ(version(machine, "sas-drive-2"), "old") << controller << answers << output;
    }
}

/// The firmware runs for a while first. Not every drive gets it.
TEST_F(DriveThatRestarts, HoldsUpOthersWhenItDiesAfterAMinute) {
  // There have to be enough drives that the run is still busy with later ones when the first one
  // has had its minute.
  constexpr int all = 9;
  const Machine machine{"host-bus-adapter", drives(all, "sas-drive away=1 image-time=15")};
  machine->traffic.disturb(
      simulator::Fault::timed_out,
      [&, clock = machine->traffic.clock()](const Passage& passage) {
        // The prefix fits all nine drives, from sas-drive to sas-drive-9, and leaves out the
        // passages to other devices, for which back_at() isn't asked.
        if (!passage.device.starts_with("sas-drive")) return false;
        const auto back = machine->device(passage.device).back_at();
        // The minute is counted for each drive from its own flash. One flashed at 100 s answers
        // until 160 s, so a look right after the flash finds it well, and only a later one can
        // find it dead.
        return back.count() != 0 && clock->now() > back + std::chrono::seconds(60);
      },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_NE(output.find(" hasn't answered since its flash. Find out why"), output.npos) << output;
}

/// It gets the version that it had, and restarts a second later.
TEST_F(DriveThatRestarts, IsNotTakenToBeBackBeforeItRestarts) {
  // As the drives have SA02 before and after, their version proves nothing, neither to the run nor
  // to this test. That is why the test compares times, and why the run needs --rewrite to flash
  // them at all.
  const Machine machine{"controller drive-firmware=direct", drives(2, "sas-drive firmware=SA02 away=1"),
                        "logical-drive raid=1 drives=1-2"};
  const auto flashed = [&](const char* drive) { return machine->device(drive).back_at(); };
  // For its first second the flashed drive still answers as if nothing had happened, and then it
  // is becoming ready until the 70th. A run that trusts the first good answer would go on to the
  // second drive 69 seconds too early.
  constexpr std::chrono::seconds late(1), ready(70);
  machine->traffic.answer(
      [&, clock = machine->traffic.clock()](const Passage& passage) {
        // Zero means that there was no flash yet. Without that check the span from 1 to 70 seconds
        // would be counted from the clock's zero, and could make the drive unready before its
        // turn.
        const auto begin = flashed("sas-drive");
        return passage.device == "sas-drive" && simulator::scsi(0x00)(passage) && begin.count() != 0 &&
               clock->now() > begin + late && clock->now() < begin + ready;
      },
      simulator::Answer::refusal(simulator::becoming_ready));
  EXPECT_EQ(run({"--silent", "--rewrite"}), 0) << output;
  EXPECT_GE(flashed("sas-drive-2"), flashed("sas-drive") + ready) << output;
}

/// It still starts when its turn comes, and then its array couldn't do without it.
TEST_F(DriveThatRestarts, IsJudgedAfterTheWaitForItsStart) {
  // Both rounds have the same wait, and only the second one lets the other half of the mirror fail
  // during it. The first one shows that the wait alone doesn't cost the drive its firmware.
  for (const bool mate_fails : {false, true}) {
    const Machine machine{"controller drive-firmware=direct", drives(2, "sas-drive away=1"),
                          "logical-drive raid=1 drives=1-2"};
    // Both the answers of the first drive and the status of the second one depend on this time, so
    // it lives outside of their functions, which refer to it.
    std::optional<simulator::Clock::Time> begin;
    const auto clock = machine->traffic.clock();
    machine->traffic.answer(
        [&](const Passage& passage) {
          const bool is_asked = passage.device == "sas-drive" && simulator::scsi(0x00)(passage);
          // Only the first question sets the time. If later ones did so too, the drive would be
          // becoming ready for as long as somebody asks.
          if (is_asked && !begin) begin = clock->now();
          return is_asked && clock->now() < *begin + std::chrono::seconds(60);
        },
        simulator::Answer::refusal(simulator::becoming_ready));
    machine->device("sas-drive-2").tells = [&](payload::PHYSICAL_DRIVE_STATUS& status) {
      // The mate fails 20 seconds into a wait of 60. Whoever judges the array before the wait
      // still finds it whole, and would flash the one drive that it has left.
      if (mate_fails && begin && clock->now() > *begin + std::chrono::seconds(20)) status.bDeviceFlags = 0;
    };
    EXPECT_EQ(run({"--silent"}), mate_fails ? 7 : 0) << output;
    EXPECT_EQ(version(machine, "sas-drive"), mate_fails ? "old" : "SA02") << output;
  }
}

/// A run that has waited in vain doesn't wait again, but gives a drive that is well a second, whenever it needs that.
TEST_F(DriveThatRestarts, HoldsUpNobodyWhenItIsBackAfterASecond) {
  // The second in which the drive doesn't answer is moved along the passages after its flash, so
  // that it meets one step of the run after the other.
  for (int answers = 0; answers < 16; ++answers) {
    // This drive is away for an hour, so the run uses up its long wait on it. Its array is drives
    // 1 and 2; drives 3 and 4 are an array of their own, which mustn't suffer.
    const Machine machine{"controller drive-firmware=direct", "sas-drive away=3600 while-away=becoming-ready",
                          drives(3, "sas-drive away=1"),
                          "logical-drive raid=1 drives=1-2\nlogical-drive raid=1 drives=3-4"};
    std::optional<simulator::Clock::Time> end;
    machine->traffic.disturb(
        simulator::Fault::refused,
        [&, asked = 0, clock = machine->traffic.clock()](const Passage& passage) mutable {
          const auto back = machine->device("sas-drive-3").back_at();
          if (passage.device != "sas-drive-3" || back.count() == 0 || clock->now() < back) return false;
          // The equality holds for a single passage, so there is one gap of 900 ms. With answers=3
          // the first three passages get through, the fourth one opens the gap, and whatever comes
          // within it is refused as well.
          if (asked++ == answers) end = clock->now() + std::chrono::milliseconds(900);
          return end && clock->now() < *end;
        },
        1000);
    EXPECT_EQ(run({"--silent"}), 7) << output;
    // The fourth drive gets its firmware only if the third one, its mate, was taken to be well in
    // spite of the gap.
    EXPECT_EQ(version(machine, "sas-drive-4"), "SA02") << answers << output;
  }
}

/// One that isn't ready in time has failed, and only its own array suffers from it.
TEST_F(DriveThatRestarts, HoldsUpItsArrayWhenItIsNeverReady) {
  for (const char* controller : {"controller drive-firmware=direct", "controller drive-firmware=at-once"}) {
    const Machine machine{controller, "sas-drive away=3600 while-away=becoming-ready attentions=2",
                          drives(3, "sas-drive"), "logical-drive raid=1 drives=1-2\nlogical-drive raid=1 drives=3-4"};
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 7) << output;
    // The drive would take an hour, so this limit shows that the run gives up on it rather than
    // sit out its absence.
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(15));
    // The mate has to stay as it is, since its array already lacks the first drive. The fourth
    // drive belongs to the other array and goes ahead.
    EXPECT_EQ(version(machine, "sas-drive-2"), "old") << output;
    EXPECT_EQ(version(machine, "sas-drive-4"), "SA02") << output;
    for (const char* text : {"It isn't ready since", "in Slot 1) isn't ready since its flash"})
      EXPECT_NE(output.find(text), output.npos) << output;
  }
}

/// Then nobody knows whether it is ready.
TEST_F(DriveThatRestarts, HoldsUpNobodyWhereItsControllerPassesNoQuestionOn) {
  for (const simulator::Fault fault : {simulator::Fault::refused, simulator::Fault::timed_out}) {
    const Machine machine{"controller drive-firmware=direct", drives(2, sas), "logical-drive raid=1 drives=1-2"};
    // The question fails for both drives, before the flash as well as after it. So its failure
    // says nothing about the firmware, and the run has to go on without a long wait and end well.
    machine->traffic.disturb(fault, simulator::scsi(0x00), 1000);
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 0) << output;
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(5));
  }
}

/// Those whose firmware waits for the reboot would get it after all.
TEST_F(DriveThatRestarts, WarnsOfTheRebootWhenItDied) {
  // The two drives behind the controller take their firmware at the reboot, which makes the 2 in
  // both messages. The one at the host bus adapter restarts at once and stays away.
  const Machine machine{"controller\nsas-drive\nsas-drive", "host-bus-adapter\nsas-drive away=3600"};
  EXPECT_EQ(run({"--silent"}), 7);
  // A message that is missing is found out too. If the first one is, npos is less than nothing; if
  // the warning is, the search below begins at npos and finds nothing.
  const std::size_t needed = output.find("Reboot needed to activate 2 new FW images\n"),
                    warning = output.find("\nDon't reboot the host before you know why Drive ");
  EXPECT_LT(needed, warning) << output;
  EXPECT_NE(
      output.find(" hasn't answered since its flash: the reboot activates the new firmware of 2 other device(s)\n",
                  warning),
      output.npos)
      << output;
}

/// It is alive, so nobody else has to do without the firmware.
TEST_F(DriveThatRestarts, HoldsUpNobodyWhenItOnlyKeepsItsVersionToItself) {
  const Machine machine{"host-bus-adapter", drives(2, "sas-drive away=1")};
  machine->traffic.answer(
      [&](const Passage& passage) {
        // The drive refuses INQUIRY only after its flash, so the run can still choose it by its
        // version before. TEST UNIT READY gets through all the time, which is the sign of life
        // that counts here.
        return passage.device == "sas-drive" && simulator::scsi(0x12)(passage) &&
               machine->device("sas-drive").back_at().count() != 0;
      },
      simulator::Answer::refusal(simulator::invalid_opcode));
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_NE(output.find("It doesn't tell its version"), output.npos) << output;
  EXPECT_EQ(version(machine, "sas-drive-2"), "SA02") << output;
}

/// Its controller passes no question on since it was chosen.
TEST_F(DriveThatRestarts, HoldsUpNobodyWhenItWasSilentBefore) {
  const Machine machine{"controller drive-firmware=direct", drives(3, sas)};
  machine->traffic.disturb(
      simulator::Fault::refused,
      [are_chosen = false](const Passage& passage) mutable {
        // This stays true once it is set. From then on both questions are refused for all three
        // drives, so they are silent before the firmware could be the cause, while other commands
        // still get through.
        are_chosen = are_chosen || simulator::bmic(0x98)(passage);
        return are_chosen && (simulator::scsi(0x00)(passage) || simulator::scsi(0x12)(passage));
      },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 7) << output;
  EXPECT_EQ(version(machine, "sas-drive-3"), "SA02") << output;
}

/// The run is told to end then.
TEST_F(DriveThatRestarts, HoldsUpOthersThatGetNothingAfterCtrlC) {
  // In the first case the run waits for a flashed drive that doesn't come back. In the second one
  // the first drive is well again, and the run waits for its mate to become ready before that gets
  // its firmware.
  const struct {
    const char *first, *second, *array;
    int status;
  } cases[] = {{"sas-drive away=3600", "sas-drive", "", 7},
               {"sas-drive away=1", "sas-drive", "logical-drive raid=1 drives=1-2", 5}};
  for (const auto& [first, second, array, status] : cases) {
    const Machine machine{"controller drive-firmware=direct", first, second, array};
    const auto is_flashed = [&](const char* drive) { return machine->device(drive).back_at().count() != 0; };
    // The status tells the cases apart here and in the answers below: 5 is the case in which the
    // run waits for the second drive.
    const char* const waiting_for = status == 5 ? "sas-drive-2" : "sas-drive";
    simulator::Clock::Time end{};
    machine->traffic.answer(
        [&](const Passage& passage) {
          if (passage.device != "sas-drive-2" || !simulator::scsi(0x00)(passage)) return false;
          return is_flashed("sas-drive") && status == 5;
        },
        simulator::Answer::refusal(simulator::becoming_ready));
    // This disturbs nothing, as it returns false for every passage. It serves to count the
    // questions and to end the run in the middle of its wait.
    machine->traffic.disturb(simulator::Fault::refused, [&, questions = 0](const Passage& passage) mutable {
      const bool is_asked = passage.device == waiting_for && simulator::scsi(0x00)(passage) && is_flashed("sas-drive");
      // The fourth question is well within the wait. The count goes up only for questions that
      // belong to it, and the equality makes sure that the run is told to end just once.
      if (is_asked && ++questions == 4) {
        end_run();
        end = machine->traffic.clock()->now();
      }
      return false;
    });
    EXPECT_EQ(run({"--silent"}), status) << output;
    // The run has to leave its wait soon after it was told to, instead of waiting to the end
    // first.
    EXPECT_LT(machine->traffic.now() - end, std::chrono::seconds(10));
    EXPECT_EQ(version(machine, "sas-drive-2"), "old") << output;
    EXPECT_NE(output.find("Canceling Flash of <"), output.npos) << output;
  }
}

/// 24 of them would take half an hour.
TEST_F(DriveThatRestarts, IsNotWaitedForWhereItIsInNoArray) {
  // One after the other they would be away for 24 times 80 seconds, which is 32 minutes. No array
  // depends on them, so nothing requires that one is back before the next one goes.
  const Machine machine{"host-bus-adapter", drives(24, "sas-drive away=80 while-away=becoming-ready")};
  const auto start = machine->steady_now();
  EXPECT_EQ(run({"--silent"}), 0) << output;
  EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(5));
}

/// What a drive answers to TEST UNIT READY, from so many seconds after its flash on, or already before.
struct Phase {
  // In seconds since back_at(), or -1 for a phase that holds from the start of the run. A phase
  // ends where the next one begins, so those of a case have to be in ascending order.
  int begin;
  simulator::Answer answer;
};

/// Two drives are a RAID 1, and a third one is on its own. The first one changes its way of being away.
TEST_F(DriveThatRestarts, IsAskedAfreshEachTime) {
  using simulator::Answer;
  // These are the sense key, the additional sense code and its qualifier, in the order in which
  // SCSI tells them. The three together tell a drive that will be ready by itself from one that
  // needs help.
  const auto says = [](std::uint8_t key, std::uint8_t asc, std::uint8_t ascq) {
    return Answer::refusal({key, asc, ascq, {}});
  };
  const Answer silence{.command_status = simulator::out_of_time}, busy{.status = 0x08}, ready, starting = says(2, 4, 1);
  // No time is compared with for_ever: it marks the cases in which the mate gets no firmware at
  // all. Likewise before is no time but a mark, which has_begun looks for.
  constexpr int before = -1, for_ever = 1'000'000;
  const struct {
    const char* name;
    std::vector<Phase> phases;
    int status;
    int mate_waits;  ///< that many seconds for its firmware
    // Cases that leave this out expect the third drive to get its firmware. Only a drive that
    // falls silent altogether holds it up; one that answers that it is broken holds up just its
    // mate.
    const char* third = "SA02";
  } cases[] = {
      {"starts for long and dies", {{0, starting}, {150, silence}}, 7, for_ever, "old"},
      {"is away first and starts then", {{0, silence}, {40, starting}, {90, ready}}, 0, 90},
      {"begins its start in other words", {{0, says(2, 4, 0)}, {10, starting}, {70, ready}}, 0, 70},
      {"is busy at first", {{0, busy}, {5, starting}, {70, ready}}, 0, 70},
      {"tests itself", {{0, says(2, 4, 9)}}, 0, 110},
      {"is busy right before, and starts", {{before, busy}, {0, starting}, {70, ready}}, 0, 70},
      {"is busy for ever", {{before, busy}}, 0, 110},
      {"has tested itself before", {{before, says(2, 4, 9)}}, 0, 0},
      {"was broken before", {{before, says(4, 0x44, 0)}}, 0, 0},
      {"is broken", {{0, says(4, 0x44, 0)}}, 7, for_ever},
      {"can't read its medium", {{0, says(3, 0x11, 0)}}, 7, for_ever},
      {"needs its power switched", {{0, says(2, 4, 0x22)}}, 7, for_ever},
  };
  for (const char* controller : {"controller drive-firmware=direct", "controller drive-firmware=at-once"})
    for (const auto& [name, phases, status, mate_waits, third] : cases) {
      const Machine machine{controller, drives(3, "sas-drive away=1"),
                            "logical-drive raid=1 drives=1-2\nlogical-drive drives=3"};
      const auto flashed = [&](const char* drive) { return machine->device(drive).back_at(); };
      // Every phase gets an answer of its own, and their conditions exclude each other, so it
      // doesn't matter in which order they are asked.
      for (const Phase& phase : phases)
        machine->traffic.answer(
            [&, clock = machine->traffic.clock()](const Passage& passage) {
              if (passage.device != "sas-drive") return false;
              const auto begin = flashed("sas-drive");
              // Without a flash only the phases marked with before have begun. The check for zero
              // keeps the others from counting their seconds from the clock's zero.
              const auto has_begun = [&](const Phase& each) {
                return each.begin == before ||
                       (begin.count() != 0 && clock->now() - begin >= std::chrono::seconds(each.begin));
              };
              // A silent drive answers no command at all. One that is starting, busy or broken
              // says so only to TEST UNIT READY and answers the rest as usual.
              const bool is_silent = phase.answer.command_status == simulator::out_of_time;
              // A phase holds if it has begun and its successor hasn't. With phases at 0, 40 and
              // 90, at 50 seconds the first two have begun and the third one hasn't, so the second
              // one answers. The last one has no successor, which is checked first, so that
              // nothing is read past the end.
              return (is_silent || simulator::scsi(0x00)(passage)) && has_begun(phase) &&
                     (&phase == &phases.back() || !has_begun(*(&phase + 1)));
            },
            phase.answer);
      SCOPED_TRACE(std::string(controller) + ", " + name);
      EXPECT_EQ(run({"--silent"}), status) << output;
      EXPECT_EQ(version(machine, "sas-drive-3"), third) << output;
      // Where the mate does get its firmware, the number is the least time between the two
      // flashes. Drives that are busy or test themselves without end have 110 there and a status
      // of 0: that wait ends too, and isn't held against them.
      if (mate_waits == for_ever)
        EXPECT_EQ(version(machine, "sas-drive-2"), "old") << output;
      else
        EXPECT_GE(flashed("sas-drive-2"), flashed("sas-drive") + std::chrono::seconds(mate_waits)) << output;
    }
}

/// The first one is busy for ever, and the second one begins its start so.
TEST_F(DriveThatRestarts, IsWaitedForThoughAnotherOneSaidTheSameInVain) {
  using std::chrono::seconds;
  const Machine machine{"controller drive-firmware=direct", drives(3, "sas-drive away=1"),
                        "logical-drive raid=5 drives=1-3"};
  // The result is the time since the flash for a TEST UNIT READY to this drive, and -1 for any
  // other passage or before the flash. A real time isn't negative, so those who call it can tell
  // the two apart.
  const auto since_flash = [&, clock = machine->traffic.clock()](const Passage& passage, const char* drive) {
    const auto begin = machine->device(drive).back_at();
    const bool is_asked = passage.device == drive && simulator::scsi(0x00)(passage) && begin.count() != 0;
    return is_asked ? clock->now() - begin : simulator::Clock::Time(-1);
  };
  const auto is_busy = [&](const Passage& passage) {
    const auto time = since_flash(passage, "sas-drive-2");
    // The first drive is busy from its flash on without end, the second one only for its first 20
    // seconds. So at first the second one says just what the first one has said in vain.
    return since_flash(passage, "sas-drive").count() >= 0 || (time.count() >= 0 && time < seconds(20));
  };
  const auto is_starting = [&](const Passage& passage) {
    const auto time = since_flash(passage, "sas-drive-2");
    // No check for -1 is needed here, as it is below 20 seconds. This begins exactly where the
    // busy time ends, so the two answers never compete for a passage.
    return time >= seconds(20) && time < seconds(70);
  };
  machine->traffic.answer(is_busy, {.status = 0x08});
  machine->traffic.answer(is_starting, simulator::Answer::refusal(simulator::becoming_ready));
  EXPECT_EQ(run({"--silent"}), 0) << output;
  // The 70 seconds are 20 of being busy and 50 of starting. A run that had learned from the first
  // drive to ignore a busy one would flash the third drive too early, and the RAID 5 can do
  // without one drive only.
  EXPECT_GE(machine->device("sas-drive-3").back_at(), machine->device("sas-drive-2").back_at() + seconds(70));
}

class NvmePackage : public DrivePackage {
 protected:
  NvmePackage() : DrivePackage(nvme) {}
};

/// A drive that has changed over already has nothing to fear from the reboot.
TEST_F(NvmePackage, WarnsOfTheRebootOnlyWhereFirmwareWaitsForIt) {
  // The second drive either keeps its new firmware for a reset or changes over at once. The count
  // of images is 1 both times, so only the warning may differ.
  for (const bool waits : {true, false}) {
    const Machine machine{"nvme-drive away=3600", waits ? "nvme-drive activation=by-reset" : "nvme-drive"};
    EXPECT_EQ(run({"--silent"}), 7) << output;
    EXPECT_NE(output.find("Reboot needed to activate 1 new FW image\n"), output.npos) << output;
    // This compares two truths: the warning has to be there if the firmware waits, and has to be
    // absent if it doesn't.
    EXPECT_EQ(output.find("the reboot activates the new firmware of 1 other device(s)") != output.npos, waits)
        << output;
  }
}

/// Its answer to the last command got lost, and it gives no other one for a minute.
TEST_F(NvmePackage, SendsNothingToADriveThatIsBusyWithItsFirmware) {
  const Machine machine{nvme};
  simulator::Clock::Time ready{};
  int pieces = 0;
  machine->traffic.disturb(simulator::Fault::unheard, [&](const Passage& passage) {
    // The minute starts when the drive is sent the command that ends its flash. Until then ready
    // is zero, and neither this fault nor the one below applies.
    if (simulator::nvme(0x10)(passage)) ready = machine->traffic.clock()->now() + std::chrono::seconds(60);
    return ready.count() != 0;
  });
  machine->traffic.disturb(
      simulator::Fault::timed_out,
      [&](const Passage& passage) {
        const bool is_busy = machine->traffic.clock()->now() < ready;
        // Pieces of the image are counted only within the busy minute; those sent before it are as
        // they should be. A run that took the lost answer for a failure and began anew would show
        // up here.
        pieces += is_busy && simulator::nvme(0x11)(passage);
        return is_busy;
      },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 1) << output;
  EXPECT_EQ(pieces, 0);
}

/// Several drives that get their firmware in one way.
class SeveralDrives : public FlashInOneWay, public testing::WithParamInterface<Way> {
 protected:
  // The image has to be large enough to come in several pieces, since one of the tests below lets
  // the second piece fail.
  SeveralDrives() : FlashInOneWay(GetParam()) { resize_image(80 * 1024); }

  // This has to agree with the list of numbers in restarted(), which would otherwise miss drives.
  static constexpr int all = 4;

  /// How many restarted with new firmware.
  int restarted(const Machine& machine) const {
    int count = 0;
    for (const char* number : {"", "-2", "-3", "-4"})
      count += machine->device(way.kind() + number).back_at().count() != 0;
    return count;
  }
};

/// It may have died of the firmware, and the others would get the same.
TEST_P(SeveralDrives, GetNoFirmwareOfWhichOneMayHaveDied) {
  for (const char* while_away : {"refused", "held", "no-such-device"})
    for (const bool is_forced : {false, true}) {
      const Machine machine{way.controller,
                            drives(all, std::string(way.device) + " away=3600 while-away=" + while_away)};
      const auto start = machine->steady_now();
      // The list needs a second argument either way, so a run without force just gets --silent
      // twice.
      EXPECT_EQ(run({"--silent", is_forced ? "--force-ignore-bad-dev-status" : "--silent"}), 7);
      SCOPED_TRACE(testing::Message() << while_away << is_forced << "\n" << output);
      // Without force the first drive is the only one to restart, and its silence spares the other
      // three. With force all four are flashed, although none of them comes back.
      EXPECT_EQ(restarted(machine), is_forced ? all : 1);
      if (is_forced) continue;
      EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(15));
      const std::string reason = "hasn't answered since its flash. Find out why before you run this package again";
      EXPECT_NE(output.find(reason), output.npos);
    }
}

/// Whatever it says of the first pieces of its image.
TEST_P(SeveralDrives, GetNoFirmwareOfWhichOneHadAPieceAndDied) {
  if (way.by_package) return;
  const Machine machine{way.controller, drives(all, way.device)};
  std::string dead;
  int pieces = 0;
  machine->traffic.disturb(simulator::Fault::failed, [&](const Passage& passage) {
    // Passages of up to 1024 bytes are taken for questions and small commands, larger ones for
    // pieces of the image.
    if (!passage.device.starts_with(way.kind()) || passage.sent <= 1024) return false;
    dead = passage.device;
    // The first piece gets through and the second one fails. After that the drive that it was
    // meant for gives no answer to anything, so it has had part of the firmware, and it can't be
    // ruled out as the cause.
    return ++pieces == 2;
  });
  machine->traffic.disturb(
      simulator::Fault::timed_out, [&](const Passage& passage) { return pieces > 1 && passage.device == dead; },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 7);
  EXPECT_EQ(restarted(machine), 0) << output;
}

// The drives are away for longer than the run puts up with, which gives a status of 7. But they do
// answer in the end, so the firmware hasn't killed them and the others get it too.
TEST_P(SeveralDrives, GetTheirFirmwareWhenOneIsBackLate) {
  const Machine machine{way.controller, drives(all, std::string(way.device) + " away=200")};
  EXPECT_EQ(run({"--silent"}), 7);
  EXPECT_EQ(restarted(machine), all) << output;
}

/// Of the second one at the latest nobody believes that it was pulled.
TEST_P(SeveralDrives, GetNoFirmwareWhoseFirstPieceKills) {
  if (way.by_package) return;
  const Machine machine{way.controller, drives(all, way.device)};
  std::set<std::string> dead;
  machine->traffic.disturb(
      simulator::Fault::timed_out,
      [&](const Passage& passage) {
        // A drive dies with its first piece, and that piece itself already gets no answer. The set
        // keeps one entry per drive, however often the run tries again.
        if (passage.device.starts_with(way.kind()) && passage.sent > 1024) dead.insert(passage.device);
        return dead.contains(passage.device);
      },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 7);
  // One silent drive may be a coincidence, so a second one is tried. After that the other two have
  // to be left alone.
  EXPECT_EQ(dead.size(), 2) << output;
}

/// It has taken none of the firmware, so that is not to blame.
TEST_P(SeveralDrives, GetTheirFirmwareWhenOneIsPulledBeforeItsFlash) {
  if (way.by_package) return;  // its controller would notice
  const Machine machine{way.controller, drives(all, way.device)};
  machine->traffic.disturb(
      simulator::Fault::timed_out,
      [&, pulled = std::string()](const Passage& passage) mutable {
        const bool brings_image = passage.device.starts_with(way.kind()) && passage.sent > 1024;
        // Only the first drive that is sent a piece is pulled, and the piece is lost with it.
        // Later drives get theirs, unlike in the test above, where each one dies in turn.
        if (pulled.empty() && brings_image) pulled = passage.device;
        return passage.device == pulled;
      },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 7);
  EXPECT_EQ(restarted(machine), all - 1) << output;
}

// Each of the five tests above runs once for each of these ways. A new way needs a device whose
// simulated names are way.kind() and the same with -2 to -4, or restarted() looks for the wrong
// drives.
INSTANTIATE_TEST_SUITE_P(Way, SeveralDrives,
                         testing::Values(Way{"host-bus-adapter", sas, false, true},
                                         Way{"host-bus-adapter", sata, false, true}, Way{"", nvme, false, false},
                                         Way{"controller drive-firmware=direct", sas, false, true},
                                         Way{"controller drive-firmware=at-once", sas, true, true}));

class SeveralProcessors : public DrivePackage {
 protected:
  SeveralProcessors() : DrivePackage("enclosure-processor") {}
};

/// They have the same name.
TEST_F(SeveralProcessors, SparesTheOthersWhenOneDies) {
  // The two processors sit in separate enclosures, or behind separate expanders, so the run could
  // take them for one device only by their name.
  for (const char* host : {"controller\nenclosure\nenclosure-processor\nenclosure\nenclosure-processor",
                           "host-bus-adapter\nexpander\nenclosure-processor\nexpander\nenclosure-processor"}) {
    const Machine machine{host};
    std::string dead;
    machine->traffic.disturb(
        simulator::Fault::timed_out,
        [&, is_flashed = false](const Passage& passage) mutable {
          const bool is_image = passage.sent > 1024;
          if (is_image && dead.empty()) dead = passage.device;
          // The processor takes the whole image and dies with the first passage after it that
          // carries none. This stays true from then on, so later attempts to reach the processor
          // fail as well.
          is_flashed = is_flashed || (!dead.empty() && !is_image);
          return is_flashed && passage.device == dead;
        },
        1'000'000);
    EXPECT_EQ(run({"--silent"}), 7) << output;
    EXPECT_NE(output.find("It hasn't answered since"), output.npos) << output;
    EXPECT_NE(output.find("Another SEP CAGE8"), output.npos) << output;
  }
}

class SeveralControllers : public DrivePackage {
 protected:
  SeveralControllers() : DrivePackage("controller") {}
};

/// Each gets its image twice.
TEST_F(SeveralControllers, SparesTheOthersWhenOneDies) {
  constexpr auto is_flash = [](const Passage& passage) { return simulator::bmic(0xF7)(passage); };
  // The controller dies after the first or after the second of its two flashes.
  for (const int lethal : {1, 2}) {
    const Machine machine{"controller firmware=5.00\ncontroller firmware=5.00"};
    std::string dead;
    int flashes = 0;
    machine->traffic.disturb(
        simulator::Fault::timed_out,
        [&](const Passage& passage) {
          // Until the lethal flash dead is just the latest device that got a passage. The lethal
          // flash itself still gets through, and from the next passage on that controller is
          // silent, while dead no longer changes.
          if (flashes == lethal) return passage.device == dead;
          flashes += is_flash(passage);
          dead = passage.device;
          return false;
        },
        1'000'000);
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 7) << output;
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(30));
    const auto log = machine->traffic.log();
    // The log has to hold no flash for the other controller, whose turn would have come after the
    // death of the first one.
    EXPECT_EQ(std::ranges::count_if(log, [&](const Passage& p) { return is_flash(p) && p.device != dead; }), 0);
    EXPECT_NE(output.find(" hasn't answered since its flash. Find out why"), output.npos) << output;
    // Advice to reboot and run the package again would bring the same firmware to the controller
    // that is still well.
    EXPECT_EQ(output.find("Reboot the host and run this package again"), output.npos) << output;
  }
}

}  // namespace
