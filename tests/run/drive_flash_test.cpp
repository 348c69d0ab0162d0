// Whole runs that flash what hangs on a controller, in each way in which it can get its firmware.
#include "simulator/kestro_array.hpp"
#include "tests/run/ways_to_flash.hpp"

namespace {

using simulator::Fault;

class DriveFlash : public FlashInOneWay, public testing::WithParamInterface<Way> {
 protected:
  DriveFlash() : FlashInOneWay(GetParam()) {}
};

TEST_P(DriveFlash, EndsWithTheNewFirmware) {
  // For the larger one, a program that sends it in pieces would be too long for the controller.
  for (const std::size_t size : {100 * 1024, 1024 * 1024}) {
    resize_image(size);
    const Machine machine{way.controller, way.device};
    const auto was_sent = [&](const simulator::Match& command) {
      return std::ranges::any_of(machine->traffic.log(), command);
    };
    EXPECT_EQ(run({"--silent"}), way.at_once ? 0 : 1) << output;
    EXPECT_EQ(was_sent(simulator::bmic(0x36)), way.takes_package());
    EXPECT_FALSE(way.takes_package() && (was_sent(simulator::scsi(0x3B)) || was_sent(simulator::ata(0x92))));
    std::size_t sent = 0;
    for (const simulator::Passage& passage : machine->traffic.log())
      sent += simulator::scsi(0x3B)(passage) * passage.sent;
    EXPECT_LE(sent, size) << "once is enough";
    EXPECT_EQ(firmware(machine).running(), way.runs_at_once() ? after : before);
    machine->reboot();
    EXPECT_EQ(firmware(machine).running(), after);
    EXPECT_EQ(run({"--silent"}), 2) << output;
  }
}

TEST_P(DriveFlash, WaitsForADriveThatIsBusyForAMoment) {
  const bool is_hidden =
      std::string_view(way.controller).find("aacraid") != std::string_view::npos;  // its commands travel in others
  if (way.takes_package() || is_hidden || (way.kind() != sas && way.kind() != sata)) return;
  resize_image(100 * 1024);
  for (const int taken : {0, 1}) {
    const Machine machine{way.controller, way.device};
    simulator::Clock::Time end{};
    machine->traffic.answer(
        [&, clock = machine->traffic.clock(), pieces = 0](const simulator::Passage& passage) mutable {
          if (!passage.device.starts_with(way.kind()) || passage.sent <= 1024 || pieces++ < taken) return false;
          if (end.count() == 0) end = clock->now() + std::chrono::seconds(3);
          return clock->now() < end;
        },
        {.status = 0x08});
    EXPECT_EQ(run({"--silent"}), way.at_once ? 0 : 1) << output;
    EXPECT_GT(end.count(), 0);
  }
}

TEST_P(DriveFlash, IsNoSuccessWhenWhoTookTheFirmwareDidNothingWithIt) {
  resize_image(100 * 1024);
  for (const auto& command : {simulator::bmic(0x36), simulator::bmic(0x37), simulator::scsi(0x3B), simulator::ata(0x92),
                              simulator::nvme(0x10)}) {
    const Machine machine{way.controller, way.device};
    machine->traffic.disturb(Fault::ignored, command, 1000);
    const int status = run({"--silent"});
    machine->reboot();
    if (firmware(machine).running() == after) continue;
    // A drive can't be asked for firmware that waits in itself. The next run finds out.
    EXPECT_EQ(status, way.takes_package() || way.at_once ? 7 : 1) << output;
    EXPECT_NE(run({"--silent"}), 2) << output;
  }
}

TEST_P(DriveFlash, SendsNothingOfAnImageThatTheCommandsCannotCarry) {
  if (way.takes_package()) return;
  constexpr std::size_t too_large = 33 << 20, no_whole_blocks = 100 * 1024 + 1;
  std::vector<std::size_t> sizes = {0};
  if (way.kind() != nvme) sizes.push_back(too_large);
  if (way.kind() == sata || way.kind() == nvme) sizes.push_back(no_whole_blocks);
  for (const std::size_t size : sizes) {
    SCOPED_TRACE(size);
    replace_image(simulator::Bytes(size));
    const Machine machine{way.controller, way.device};
    EXPECT_GE(run({"--silent"}), 3) << output;
    for (const simulator::Passage& passage : machine->traffic.log())
      EXPECT_FALSE(simulator::scsi(0x3B)(passage) || simulator::ata(0x92)(passage) || simulator::nvme(0x11)(passage))
          << passage;
  }
}

INSTANTIATE_TEST_SUITE_P(Way, DriveFlash, testing::ValuesIn(ways));

/// A drive that expects to fail gets its firmware all the same, and anything does when somebody insists.
TEST_F(DrivePackage, FlashesWhatWasJudgedFit) {
  for (const char* state : {"predicts-failure", "erasing"})
    for (const char* controller : {"controller", "controller drive-firmware=direct"}) {
      const Machine machine{controller, std::string("sas-drive state=") + state};
      EXPECT_LT(run({"--silent", "--force-ignore-bad-dev-status"}), 2) << output;
      machine->reboot();
      EXPECT_EQ(machine->device("sas-drive").declaration().get("firmware", ""), "SA02");
    }
}

/// The search has seen that. Right before the flash and after it, the controller refuses to say so again.
TEST_F(DrivePackage, FlashesADriveThatNoArrayUsesThoughItsControllerIsSilentForAMoment) {
  for (const int look : {2, 3}) {
    const Machine machine{"controller", "sas-drive"};
    const auto follows_look = [=, looks = 0](const simulator::Passage& passage) mutable {
      looks += simulator::bmic(0x15)(passage);
      return looks == look && simulator::bmic(0x11)(passage);
    };
    machine->traffic.disturb(Fault::refused, follows_look, 2);
    EXPECT_EQ(run({"--silent"}), 1) << output;
    EXPECT_EQ(output.find("degraded"), std::string::npos) << output;
  }
}

class SataPackage : public DrivePackage {
 protected:
  SataPackage() : DrivePackage("sata-drive") {}
};

/// What it can do while the host is at work stands in a log that not every drive keeps.
TEST_F(SataPackage, IsNotAlarmedByADriveThatAbortsAQuestion) {
  for (const char* controller : {"controller mode=hba", "host-bus-adapter"}) {
    const Machine machine{controller, "sata-drive"};
    machine->device<simulator::ScsiDevice>("sata-drive").logs.erase(0xD000);
    EXPECT_EQ(run({"--silent"}), SystemInterface::isOnline() ? 3 : 0) << output;
    EXPECT_EQ(output.find("doesn't answer"), std::string::npos) << output;
  }
}

TEST_F(SataPackage, FlashesADriveWhoseAnswerIsDoubtfulOnce) {
  using simulator::Passage;
  const auto reads_log = [](int log) {
    return [=](const Passage& passage) { return simulator::ata(0x2F)(passage) && passage.block.at(8) == log; };
  };
  for (const char* controller : {"controller mode=hba", "host-bus-adapter"})
    for (const int log : {0x00, 0xD0}) {
      const Machine cut{controller, "sata-drive"};
      cut->traffic.disturb(Fault::cut_short, reads_log(log));
      EXPECT_EQ(run({"--silent"}), 0) << output;
      const Machine aborted{controller, "sata-drive"};
      constexpr std::uint8_t unknown[] = {0x85, 0x08, 0x0E, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0};
      const simulator::Answer abort = aborted->device("sata-drive").execute({.block = unknown});
      aborted->traffic.answer(
          [=, asked = 0](const Passage& passage) mutable { return reads_log(log)(passage) && asked++ == 0; }, abort);
      EXPECT_EQ(run({"--silent"}), 0) << output;
    }
}

/// DOWNLOAD MICROCODE doesn't have all modes of WRITE BUFFER.
TEST_F(SataPackage, TriesEachWayThatTheDriveKnows) {
  const Machine machine{"host-bus-adapter", "sata-drive"};
  auto& drive = machine->device<simulator::ScsiDevice>("sata-drive");
  drive.logs[0xD000][41] = 0x40;  // it knows them all
  const auto comes_in_pieces = [](const simulator::Passage& passage) {
    return simulator::ata(0x92)(passage) && passage.block.at(4) != 0x07;
  };
  machine->traffic.disturb(Fault::failed, comes_in_pieces, 1000);
  EXPECT_EQ(run({"--silent"}), 0) << output;
  EXPECT_EQ(drive.firmware().running(), "SB02");
}

/// An adapter gives its SATA drives their addresses, so that another drive in the same place has the same one.
TEST_F(SataPackage, SendsNothingWhenTheChosenDriveIsGone) {
  using simulator::Answer;
  const struct {
    simulator::Bytes question;  ///< which is answered so from the second time on
    Answer answer;
    const char* reason;
  } cases[] = {{{0x12, 1, 0x80}, {{0, 0x80, 0, 5, 'O', 'T', 'H', 'E', 'R'}}, "serial number has changed"},
               {{0x12, 1, 0x80}, Answer::refusal(simulator::invalid_field), "status is no longer OK"},
               {{0x12, 0, 0, 0, 96}, Answer::refusal(simulator::invalid_field), "status is no longer OK"}};
  for (const auto& [question, answer, reason] : cases) {
    const Machine machine{"host-bus-adapter", "sata-drive serial=CHOSEN"};
    machine->traffic.answer(
        [&question, times = 0](const simulator::Passage& passage) mutable {
          return std::ranges::mismatch(question, passage.block).in1 == question.end() && ++times > 1;
        },
        answer);
    EXPECT_EQ(run({"--silent"}), 7) << output;
    EXPECT_NE(output.find(reason), std::string::npos) << output;
    EXPECT_EQ(std::ranges::count_if(machine->traffic.log(), simulator::ata(0x92)), 0);
  }
}

}  // namespace
