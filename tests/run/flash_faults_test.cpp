// Whole runs in which a command goes wrong: each one, in each way to flash what hangs on a controller.
#include <chrono>
#include <filesystem>
#include <thread>

#include "engine/installer/component_main.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/run/ways_to_flash.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using simulator::Fault;
using simulator::Passage;

// Stands for "without end" where a number of times is asked for. It must stay above the number of
// commands that a run sends, and some checks compare with it.
constexpr int always = 100000;

class FlashFaults : public FlashInOneWay, public testing::WithParamInterface<std::tuple<Way, Fault>> {
 protected:
  FlashFaults() : FlashInOneWay(std::get<Way>(GetParam())) {}

  /// Of all commands that go out, those like this one go wrong so many times, from that number on.
  void run_with_fault(const Passage& command, std::size_t from, int times);
};

/// Whether they ask the same. How much the reply may hold differs from run to run. The longest blocks carry ATA
/// commands, which are told apart by their ends.
bool are_alike(const Passage& one, const Passage& other) {
  // Blocks of 16 bytes are compared whole, others by their first 7 bytes, or fewer if they are
  // shorter: a block of 6 by all 6, one of 10 without its last 3. The sizes are compared first, so
  // the other block is long enough to be read.
  const std::size_t same = one.block.size() == 16 ? 16 : 7;
  return one.device == other.device && one.block.size() == other.block.size() &&
         std::equal(one.block.begin(), one.block.begin() + std::min(same, one.block.size()), other.block.begin());
}

bool has_like(std::span<const Passage> commands, const Passage& command) {
  return std::ranges::any_of(commands, [&](const Passage& other) { return are_alike(command, other); });
}

/// To the device itself, which keeps what it is sent. A controller may take less than the block that a package fills.
bool carries_image(const Passage& passage) {
  // Small commands that are passed on are mere questions to the device. For the direct ones, any
  // data sent will do, which leaves out those that send none.
  const bool is_passed_on = simulator::bmic(0x68)(passage) && passage.sent > 4096;
  return is_passed_on || (passage.sent != 0 && (simulator::scsi(0x3B)(passage) || simulator::ata(0x92)(passage)));
}

// Runs the package on a fresh machine with the fault in place, then checks three things: what the
// run claimed, what the device holds, and whether a later run without faults can put things right.
// A fault that makes no sense for the command returns before a machine is built.
void FlashFaults::run_with_fault(const Passage& command, std::size_t from, int times) {
  const Fault fault = std::get<Fault>(GetParam());
  if (command.wanted == 0 && (fault == Fault::cut_short || fault == Fault::nonsense)) return;  // there is no reply
  if (fault == Fault::left_over && !carries_image(command)) return;
  const Machine machine{way.controller, way.device};
  // Counts each command that goes out, not just those that match, so that it can be compared with
  // a position in the log of the healthy run. The increment therefore comes first in the
  // condition, before anything that could cut it short.
  std::size_t sent = 0;
  bool is_over = false;
  machine->traffic.disturb(
      fault, [&](const Passage& passage) { return sent++ >= from && !is_over && are_alike(passage, command); }, times);
  const int status = run({"--silent"});
  // From here on nothing is disturbed, even if some of the allowed times are left. The reboot and
  // the second run below must meet a healthy device.
  is_over = true;
  std::ostringstream text;
  text << command << "\nfrom " << from << " on, " << times << " times, status " << status << ", runs "
       << firmware(machine).running() << ", pending '" << firmware(machine).pending() << "', queued '"
       << firmware(machine).queued() << "'\n"
       << output;
  SCOPED_TRACE(text.str());

  if (way.has_controller()) {
    // 0x99 ends the pause. Lost once, it is expected to be made up for; lost for good, the user
    // must be warned. Where it was merely unheard, the controller did carry it out and isn't
    // paused, but the run can't know that and warns all the same.
    const bool is_deaf = simulator::bmic(0x99)(command) && times != 1;
    EXPECT_EQ(machine->device<simulator::KestroArray>("controller").is_paused, is_deaf && fault != Fault::unheard);
    EXPECT_EQ(output.find("may do no work of its own") != std::string::npos, is_deaf);
  }

  // 2 is what a run returns when the device already has the new firmware. This one starts with the
  // old, so the claim would be false.
  EXPECT_NE(status, 2);
  // The place where firmware waits for the next boot depends on the kind: an NVMe drive has it
  // pending, for others it is queued. A run that failed may leave it there only if it says so.
  const std::string next = way.kind() == nvme ? firmware(machine).pending() : firmware(machine).queued();
  EXPECT_TRUE(status < 3 || next != after || says_that_firmware_may_wait()) << "the next boot installs what failed";
  EXPECT_TRUE(status != 0 || firmware(machine).running() == after);
  // Success, now or after a boot, must hold: the reboot brings the new firmware and another run
  // finds nothing to do. After a failure, the next run must succeed instead, so nothing that the
  // first left behind may block it.
  if (status < 3) {
    machine->reboot();
    EXPECT_EQ(firmware(machine).running(), after);
    EXPECT_EQ(run({"--silent"}), 2) << output;
  } else {
    EXPECT_LT(run({"--silent"}), 3) << output;
    machine->reboot();
    EXPECT_EQ(firmware(machine).running(), after);
  }
}

// Takes the log of a healthy run as a list of what can go wrong, and gives each command in it to
// run_with_fault.
TEST_P(FlashFaults, ClaimNothingThatTheDeviceDoesNotHold) {
  const Machine machine{way.controller, way.device};
  EXPECT_EQ(run({"--silent"}), way.at_once ? 0 : 1) << output;
  const std::vector<Passage> log = machine->traffic.log();
  const std::span<const Passage> commands(log);
  // A run pauses its controller when it has made its choice. Adapters hear fewer questions, so each goes wrong once.
  const auto choice = static_cast<std::size_t>(std::ranges::find_if(log, simulator::bmic(0x98)) - log.begin());
  // Say the choice is at 10 and a question is asked at 3, 12 and 15. At 3 it fails from the start,
  // for good. At 12 it fails from there on, and once. At 15 it is skipped, since it was already
  // asked after the choice. Without a controller, 15 is treated like 12, and 3 also fails once.
  // The test for i < choice must come first, or i - choice would wrap around.
  for (std::size_t i = 0; i < log.size(); ++i) {
    const bool is_repeated = has_like(commands.first(i), log[i]);
    if (!is_repeated) run_with_fault(log[i], 0, always);
    if (way.has_controller() && (i < choice || has_like(commands.subspan(choice, i - choice), log[i]))) continue;
    if (is_repeated) run_with_fault(log[i], i, always);
    run_with_fault(log[i], i, 1);
  }
}

class FlashCutOff : public FlashInOneWay, public testing::WithParamInterface<Way> {
 protected:
  FlashCutOff() : FlashInOneWay(GetParam()) {}
};

/// The last command that anybody carries out may have been the one that counts.
TEST_P(FlashCutOff, LeavesNoFirmwareThatNobodyWasToldOf) {
  resize_image(80 * 1024);  // which goes over in several pieces
  const Machine whole{way.controller, way.device};
  run({"--silent"});
  const std::vector<Passage> log = whole->traffic.log();
  for (std::size_t i = 0; i < log.size(); ++i) {
    // Of several like commands in a row, such as the pieces of an image may be, only the first is
    // cut off, which spares many whole runs.
    if (i > 0 && are_alike(log[i], log[i - 1])) continue;
    const Machine machine{way.controller, way.device};
    std::size_t sent = 0;
    bool is_over = false;
    // Two rules share one count: this one reads it, the next one advances it. Command i is carried
    // out but its answer is lost, and what comes after it times out.
    machine->traffic.disturb(Fault::unheard, [&](const Passage&) { return !is_over && sent == i; });
    machine->traffic.disturb(
        Fault::timed_out, [&](const Passage&) { return !is_over && sent++ >= i; }, always);
    const int status = run({"--silent"});
    is_over = true;
    SCOPED_TRACE(testing::Message() << log[i] << "\nstatus " << status << "\n" << output);
    EXPECT_TRUE(status != 0 || firmware(machine).running() == after);
    // The boot shows what the device really held. If the new firmware doesn't run now, the status
    // mustn't have promised it. If it does run, the status must have said so, or the output must
    // have warned that firmware may wait.
    machine->reboot();
    EXPECT_TRUE(firmware(machine).running() == after || status > 1);
    EXPECT_TRUE(firmware(machine).running() != after || status <= 1 || says_that_firmware_may_wait());
  }
}

// Linux keeps one entry in this folder for each thread of the process. The empty braces are the
// end iterator.
std::ptrdiff_t threads() { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); }

/// Whichever call to a driver never returns, from the choice on.
TEST_P(FlashCutOff, IsGivenUpAndClaimsNothing) {
  // The package's own main with very short waits, so that giving up takes moments of real time.
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.001}).run(count, words);
  };
  resize_image(16 * 1024);
  // Both runs use one machine, whose log goes on growing, hence the subtraction. If the listing
  // sends 40 commands and the log then reaches 100, the flash took 60, and the loop below tries 40
  // to 59. This takes it that a flash begins with the same search as a listing.
  std::size_t search = 0, all = 0;
  {
    const Machine machine{way.controller, way.device};
    EXPECT_EQ(run({"--inventory"}), 3) << output;
    search = machine->traffic.log().size();
    EXPECT_LT(run({"--silent"}), 2) << output;
    all = machine->traffic.log().size() - search;
  }
  // Makes sure that the loop below has commands to try.
  EXPECT_GT(all, search + 5);
  // Taken after the first runs, so that threads which they leave in the process for good count as
  // being at rest.
  const std::ptrdiff_t threads_at_rest = threads();
  for (std::size_t i = search; i < all; ++i) {
    // Who was given up wakes up when its machine ends. A second run in the process would be in its way.
    while (threads() > threads_at_rest) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const Machine machine{way.controller, way.device};
    machine->traffic.disturb(Fault::unanswered,
                             [=, sent = std::size_t{0}](const Passage&) mutable { return sent++ == i; });
    const int status = call_package(impatient, folder.path(), {"--silent"}, output);
    const std::vector<Passage> log = machine->traffic.log();
    SCOPED_TRACE(testing::Message() << i << ": " << log.back() << "\n" << output);
    EXPECT_EQ(status, 6);
    // Command i is the last in the log: for i = 40 there are 41 entries. Nothing may follow a call
    // that hasn't returned, not even the end of the pause.
    EXPECT_EQ(log.size(), i + 1) << "something was sent though a call holds the way";
    const auto says = [&](const char* text) { return output.find(text) != output.npos; };
    EXPECT_FALSE(says("new FW image") && says("flash attempt failed")) << "it counts twice";
    const bool is_named =
        output.find("Kestro Array ZANTRO 0800 in Slot 1 may do no work of its own") != std::string::npos;
    // Between two bools, "not greater" means "only if": the warning may appear only if a pause was
    // sent. The next check is its counterpart: a controller that is left paused must be named.
    EXPECT_LE(is_named, std::ranges::any_of(log, simulator::bmic(0x98)));
    EXPECT_TRUE(is_named || !way.has_controller() || !machine->device<simulator::KestroArray>("controller").is_paused);
  }
}

INSTANTIATE_TEST_SUITE_P(Way, FlashCutOff, testing::ValuesIn(ways));

class SataFlash : public FlashInOneWay {
 protected:
  SataFlash() : FlashInOneWay({"host-bus-adapter", sata, false, true}) {}
};

/// The drive changes over without a word, and takes no image any more.
TEST_F(SataFlash, IsConfirmedByTheVersionWhenTheLastAnswerIsLost) {
  resize_image(256 * 1024);
  // The number of pieces is learned from a healthy run, so that the fault below can strike exactly
  // the last one.
  std::ptrdiff_t pieces = 0;
  {
    const Machine machine{way.controller, way.device};
    EXPECT_EQ(run({"--silent"}), 0) << output;
    pieces = std::ranges::count_if(machine->traffic.log(), carries_image);
  }
  EXPECT_GT(pieces, 1);
  for (const bool tells_version : {true, false}) {
    const Machine machine{way.controller, way.device};
    std::ptrdiff_t sent = 0;
    // Counts only commands that carry the image, because && stops before the increment for others.
    // The drive takes the last piece, but the run gets no answer to it.
    machine->traffic.disturb(Fault::unheard,
                             [&](const Passage& passage) { return carries_image(passage) && ++sent == pieces; });
    // After the last piece, either just further images time out, and the version can still be
    // read, or everything does. Only the first case can be reported as success. The other gives 7
    // and the warning, though the drive runs the new firmware in both.
    machine->traffic.disturb(
        Fault::timed_out,
        [&](const Passage& passage) { return sent >= pieces && (!tells_version || carries_image(passage)); }, always);
    EXPECT_EQ(run({"--silent"}), tells_version ? 0 : 7) << output;
    EXPECT_NE(says_that_firmware_may_wait(), tells_version) << output;
    EXPECT_EQ(firmware(machine).running(), after);
  }
}

/// It took its image and never answers again. Its driver may hold each command for half a minute.
TEST_P(FlashCutOff, EndsInTimeWithADriveThatDiesOfIt) {
  for (const char* while_away : {"refused", "held"}) {
    const std::string drive = std::string(way.device) + " away=3600 while-away=" + while_away;
    const Machine machine{way.controller, drive};
    const auto start = machine->steady_now();
    const int status = run({"--silent"});
    SCOPED_TRACE(testing::Message() << while_away << output);
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(15));
    // Success may be claimed only if the drive never went away.
    EXPECT_TRUE(status != 0 || machine->device(way.kind()).back_at().count() == 0);
    EXPECT_TRUE(status < 3 || says_that_firmware_may_wait());
  }
}

class ProcessorFlash : public FlashInOneWay, public testing::WithParamInterface<Way> {
 protected:
  ProcessorFlash() : FlashInOneWay(GetParam()) {}
};

/// Whichever piece it is that the processor doesn't take yet.
TEST_P(ProcessorFlash, WaitsForAProcessorThatIsNotReady) {
  resize_image(10'000);
  constexpr std::size_t pieces = 3;
  // The pieces before this one are taken at once. From it on, as many sends as `times` says are
  // turned away.
  for (std::size_t piece = 0; piece < pieces; ++piece)
    for (const int times : {0, 1, 10, always}) {
      const Machine machine{way.controller, way.device};
      machine->traffic.disturb(
          Fault::not_ready,
          [=, sent = std::size_t{0}](const Passage& passage) mutable {
            return carries_image(passage) && sent++ >= piece;
          },
          times);
      const auto start = machine->steady_now();
      SCOPED_TRACE(testing::Message() << "piece " << piece << ", " << times << " times");
      EXPECT_EQ(run({"--silent"}), times == always ? 7 : 1) << output;
      // Each refusal costs one more send: 3 pieces and 10 refusals make 13. A piece that is never
      // taken is tried 11 times, so with piece 1 there are 1 + 11 = 12. Ten refusals are thus the
      // most that a run gets over.
      EXPECT_EQ(std::ranges::count_if(machine->traffic.log(), carries_image),
                times == always ? piece + 11 : pieces + times);
      const std::chrono::duration<double> took = machine->steady_now() - start;
      // The simulated clock is compared, with 2 seconds to spare. For `always`, the smaller number
      // is 11.
      EXPECT_NEAR(took.count(), std::min(times, 11), 2) << "a second for each time";
      EXPECT_EQ(firmware(machine).pending(), times == always ? "" : after);
    }
}

// These are positions in `ways` and must point to processors. An entry added before them shifts
// the choice.
INSTANTIATE_TEST_SUITE_P(Way, ProcessorFlash, testing::Values(ways[13], ways[19]));

/// It isn't ready after its pause. One that is back too late serves the drives that are left: it is asked twice for the
/// first one then, and once for each of the others.
TEST_F(DrivePackage, WaitsOnceForAControllerThatIsAway) {
  enum Back { in_time, late, never };
  const std::string drives = "sas-drive\nsas-drive\nsas-drive\nsas-drive\n";
  const std::string arrays =
      "logical-drive drives=1\nlogical-drive drives=2\nlogical-drive drives=3\nlogical-drive drives=4";
  for (const std::string& host : {drives, drives + arrays})
    for (const Back back : {in_time, late, never}) {
      const Machine machine{"controller", host};
      const auto start = machine->now();
      // A negative time means that no pause was seen yet. The pause itself still gets through; the
      // silence begins with the command after it.
      const auto is_away = [&, clock = machine->traffic.clock(), paused_at = simulator::Clock::Time(-1),
                            questions = 0](const Passage& passage) mutable {
        if (paused_at.count() < 0) {
          if (simulator::bmic(0x98)(passage)) paused_at = clock->now();
          return false;
        }
        questions += simulator::bmic(0x11)(passage);
        // Each case is silent for at least 100 seconds after the pause. `late` also needs its
        // fourth 0x11 question before it answers, however much time has passed, and `never`
        // doesn't end.
        return back == never || (back == late && questions < 4) || clock->now() - paused_at < std::chrono::seconds(100);
      };
      machine->traffic.disturb(Fault::not_ready, is_away, always);
      SCOPED_TRACE(testing::Message() << back << output);
      EXPECT_EQ(run({"--silent"}), back == in_time ? 1 : 7) << output;
      EXPECT_LT(machine->now() - start, std::chrono::minutes(5)) << output;
      const auto queued = [&](const char* drive) { return machine->device(drive).declaration().get("queued", ""); };
      // The first drive gets its firmware only from a controller that is back in time, the last
      // one also from a late one. A controller that stays away can't hear the end of its pause
      // either, so it remains paused and is warned of.
      EXPECT_EQ(queued("sas-drive"), back == in_time ? "SA02" : "") << output;
      EXPECT_EQ(queued("sas-drive-4"), back != never ? "SA02" : "") << output;
      EXPECT_EQ(machine->device<simulator::KestroArray>("controller").is_paused, back == never);
      EXPECT_EQ(output.find("may do no work of its own") != std::string::npos, back == never) << output;
    }
}

/// It is busy with what it was given.
TEST_F(DrivePackage, WaitsForAControllerThatFallsSilentAfterAFlash) {
  const Machine machine{"controller", "sas-drive\nsas-drive"};
  const auto queued = [&](const char* drive) { return machine->device(drive).declaration().get("queued", ""); };
  machine->traffic.disturb(
      Fault::not_ready,
      [&, clock = machine->traffic.clock(), since = simulator::Clock::Time(-1)](const Passage& passage) mutable {
        // The silence starts with the first 0x11 question after the first drive has its firmware
        // queued, and lasts 60 simulated seconds. The run must sit it out, flash the second drive
        // too and not complain.
        if (since.count() < 0 && simulator::bmic(0x11)(passage) && queued("sas-drive") != "") since = clock->now();
        return since.count() >= 0 && clock->now() - since < std::chrono::seconds(60);
      },
      always);
  EXPECT_EQ(run({"--silent"}), 1) << output;
  EXPECT_EQ(queued("sas-drive") + queued("sas-drive-2"), "SA02SA02") << output;
  EXPECT_EQ(output.find("answer"), std::string::npos) << output;
}

/// It may be locked, or about to take over firmware of its own.
class Gates : public FlashInOneWay, public testing::WithParamInterface<Way> {
 protected:
  Gates() : FlashInOneWay(GetParam()) {}

  // The joined text is empty only if nothing is pending and nothing is queued.
  bool is_untouched(const Machine& machine) const {
    return firmware(machine).running() == before && firmware(machine).pending() + firmware(machine).queued() == "";
  }
};

/// Gives the controller something to tell when it is asked so.
void give_reason_for(std::uint8_t question, simulator::KestroArray& controller) {
  // Without something to tell, the controller might not be asked the question at all, or the
  // answer might not matter. The last branch serves both `features` and `activation`, since the
  // second is only of interest when the first reports support.
  if (question == told::encryption) {
    told::identity(controller).pbFeaturesSupported[8] = 1;
  } else if (question == told::managed_drives) {
    told::identity(controller).dwManagedSEDModeStatus = 1;
    told::add<payload::SENSE_FEATURE_PAGE_11_COMMAND_SUB_PAGE_1_MANAGED_SED>(controller, {.bFeatureFlags = 3});
  } else {
    told::add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA>(controller, {.bOFASupport = 3});
    controller.tells<payload::OFA_INITIATE_STATUS_DATA>(told::activation, 3).bCurrentStatus = 0xFF;  // none
  }
}

// Each question fails either from the start, so that the device isn't chosen (3), or from the
// pause on, so that the choice is withdrawn (7). In both cases nothing may have reached the
// device.
TEST_P(Gates, StayShutWhileTheControllerDoesNotTell) {
  const bool is_processor = way.kind() == "enclosure-processor";
  for (const std::uint8_t question : {told::features, told::activation, told::encryption, told::managed_drives})
    for (const bool from_the_choice_on : {false, true}) {
      const Machine machine{way.controller, way.device};
      give_reason_for(question, machine->device<simulator::KestroArray>("controller"));
      machine->traffic.disturb(
          Fault::failed,
          [=, is_silent = !from_the_choice_on](const Passage& passage) mutable {
            // Set before the question is tested, and never reset. It therefore lasts into the
            // second run on this machine, which meets the silence from its beginning.
            is_silent = is_silent || simulator::bmic(0x98)(passage);
            return is_silent && simulator::bmic(question)(passage);
          },
          100000);
      SCOPED_TRACE(testing::Message() << std::hex << int{question} << ", from the choice on: " << from_the_choice_on);
      EXPECT_EQ(run({"--silent"}), from_the_choice_on ? 7 : 3) << output;
      EXPECT_NE(output.find(from_the_choice_on ? "The status of Kestro Array ZANTRO 0800 in Slot 1 is no longer OK."
                                               : "Kestro Array ZANTRO 0800 in Slot 1"),
                std::string::npos)
          << output;
      EXPECT_TRUE(is_untouched(machine)) << output;
      // Processors aren't even looked for then.
      EXPECT_EQ(run({"--silent", "--force-ignore-bad-dev-status"}), is_processor ? 3 : way.at_once ? 0 : 1) << output;
      // With the option that ignores a bad status, all but the processors get their firmware
      // although the controller is still silent.
      EXPECT_EQ(is_untouched(machine), is_processor) << output;
    }
}

/// What a flash depends on is asked again.
TEST_F(DrivePackage, FlashesTheSameWhicheverAnswerOfTheSearchIsLostOnce) {
  const std::pair<const char*, std::uint8_t> hosts[] = {{"host-bus-adapter\nsas-drive blocks=4096", 0},
                                                        {"controller\nsas-drive", told::activation},
                                                        {"controller\nsas-drive", told::encryption},
                                                        {"controller\nsas-drive", told::managed_drives}};
  for (const auto& [host, reason] : hosts) {
    // Each call builds a machine of its own, so a loss in one run can't affect the next. `lost`
    // may be null for a healthy run, and `asked` receives the log if it is given.
    const auto run_without = [&](const Passage* lost, const char* option, std::vector<Passage>* asked = nullptr) {
      const Machine machine{host};
      if (reason != 0) give_reason_for(reason, machine->device<simulator::KestroArray>("controller"));
      if (lost) machine->traffic.disturb(Fault::failed, [=](const Passage& each) { return are_alike(each, *lost); });
      const int status = run({option});
      if (asked) *asked = machine->traffic.log();
      return status;
    };
    // The listing asks what the search asks. Like questions are kept once, because the fault
    // matches by likeness and would hit the first of them anyway.
    std::vector<Passage> asked, distinct;
    EXPECT_EQ(run_without(nullptr, "--inventory", &asked), 3) << output;
    for (const Passage& question : asked)
      if (!has_like(distinct, question)) distinct.push_back(question);
    // The status without any loss is the measure for the rest. It must be a success itself, or
    // equal failures would pass.
    const int healthy = run_without(nullptr, "--silent");
    EXPECT_LT(healthy, 2) << output;
    for (const Passage& question : distinct)
      EXPECT_EQ(run_without(&question, "--silent"), healthy) << question << output;
  }
}

// Positions in `ways` again. Each must have a Kestro controller, because the test looks one up
// without asking.
INSTANTIATE_TEST_SUITE_P(Way, Gates, testing::Values(ways[0], ways[2], ways[3], ways[6], ways[10], ways[13]));

// Pairs each way with each of these faults. Pairs that make no sense for a command are left out by
// run_with_fault, not here.
INSTANTIATE_TEST_SUITE_P(Way, FlashFaults,
                         testing::Combine(testing::ValuesIn(ways),
                                          testing::Values(Fault::failed, Fault::timed_out, Fault::cut_short,
                                                          Fault::nonsense, Fault::unheard, Fault::left_over)));

}  // namespace
