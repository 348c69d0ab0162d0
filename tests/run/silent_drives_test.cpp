// What becomes of the other drives while one is away with its new firmware, or has died of it.
#include "tests/run/ways_to_flash.hpp"

namespace {

using simulator::Passage;

/// In a host file: drives of a kind, each with the same settings.
std::string drives(int count, const std::string& line) {
  std::string lines;
  for (; count > 0; --count) lines += line + "\n";
  return lines;
}

class DriveThatRestarts : public DrivePackage {
 protected:
  static std::string version(const Machine& machine, const std::string& drive) {
    return machine->device(drive).declaration().get("firmware", "old");
  }
};

/// It tells its new version as soon as it starts, and its array doesn't count as degraded meanwhile. Any answer can get
/// lost.
TEST_F(DriveThatRestarts, IsReadyBeforeTheNextOneOfItsArrayGetsFirmware) {
  constexpr std::chrono::seconds away(80);
  for (const char* controller : {"controller drive-firmware=direct", "controller drive-firmware=at-once"})
    for (const int attentions : {0, 1, 2, 4}) {
      const std::string drive = "sas-drive away=80 while-away=becoming-ready attentions=" + std::to_string(attentions);
      const Machine machine{controller, drives(2, drive), "logical-drive raid=1 drives=1-2"};
      machine->traffic.disturb(simulator::Fault::timed_out,
                               [lost = attentions, asked = 0](const Passage& passage) mutable {
                                 return simulator::scsi(0x00)(passage) && asked++ == lost;
                               });
      EXPECT_EQ(run({"--silent"}), 0) << output;
      const auto back = [&](const char* name) { return machine->device(name).back_at(); };
      EXPECT_GE(back("sas-drive-2") - away, back("sas-drive")) << controller << attentions;
    }
}

/// One that isn't ready in time has failed, and only its own array suffers from it.
TEST_F(DriveThatRestarts, HoldsUpItsArrayWhenItIsNeverReady) {
  for (const char* controller : {"controller drive-firmware=direct", "controller drive-firmware=at-once"}) {
    const Machine machine{controller, "sas-drive away=3600 while-away=becoming-ready attentions=2",
                          drives(3, "sas-drive"), "logical-drive raid=1 drives=1-2\nlogical-drive raid=1 drives=3-4"};
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 7) << output;
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(15));
    EXPECT_EQ(version(machine, "sas-drive-2"), "old") << output;
    EXPECT_EQ(version(machine, "sas-drive-4"), "SA02") << output;
    EXPECT_NE(output.find("1I:0:1 (Kestro Array ZANTRO 0800 in Slot 1) isn't ready since its flash"), output.npos)
        << output;
  }
}

/// Then nobody knows whether it is ready.
TEST_F(DriveThatRestarts, HoldsUpNobodyWhereItsControllerPassesNoQuestionOn) {
  for (const simulator::Fault fault : {simulator::Fault::refused, simulator::Fault::timed_out}) {
    const Machine machine{"controller drive-firmware=direct", drives(2, sas), "logical-drive raid=1 drives=1-2"};
    machine->traffic.disturb(fault, simulator::scsi(0x00), 1000);
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 0) << output;
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(5));
  }
}

/// Those whose firmware waits for the reboot would get it after all.
TEST_F(DriveThatRestarts, WarnsOfTheRebootWhenItDied) {
  const Machine machine{"controller\nsas-drive\nsas-drive", "host-bus-adapter\nsas-drive away=3600"};
  EXPECT_EQ(run({"--silent"}), 7);
  EXPECT_NE(
      output.find("hasn't answered since its flash: the reboot activates the new firmware of 2 other device(s)\n"),
      output.npos)
      << output;
}

/// 24 of them would take half an hour.
TEST_F(DriveThatRestarts, IsNotWaitedForWhereItIsInNoArray) {
  const Machine machine{"host-bus-adapter", drives(24, "sas-drive away=80 while-away=becoming-ready")};
  const auto start = machine->steady_now();
  EXPECT_EQ(run({"--silent"}), 0) << output;
  EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(5));
}

class NvmePackage : public DrivePackage {
 protected:
  NvmePackage() : DrivePackage(nvme) {}
};

/// Its answer to the last command got lost, and it gives no other one for a minute.
TEST_F(NvmePackage, SendsNothingToADriveThatIsBusyWithItsFirmware) {
  const Machine machine{nvme};
  simulator::Clock::Time ready{};
  int pieces = 0;
  machine->traffic.disturb(simulator::Fault::unheard, [&](const Passage& passage) {
    if (simulator::nvme(0x10)(passage)) ready = machine->traffic.clock()->now() + std::chrono::seconds(60);
    return ready.count() != 0;
  });
  machine->traffic.disturb(
      simulator::Fault::timed_out,
      [&](const Passage& passage) {
        const bool is_busy = machine->traffic.clock()->now() < ready;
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
  SeveralDrives() : FlashInOneWay(GetParam()) { resize_image(80 * 1024); }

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
      EXPECT_EQ(run({"--silent", is_forced ? "--force-ignore-bad-dev-status" : "--silent"}), 7);
      SCOPED_TRACE(testing::Message() << while_away << is_forced << "\n" << output);
      EXPECT_EQ(restarted(machine), is_forced ? all : 1);
      if (is_forced) continue;
      EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(15));
      const std::string reason = "hasn't answered since its flash. Find out why before you run this package again";
      EXPECT_NE(output.find(reason), output.npos);
    }
}

TEST_P(SeveralDrives, GetTheirFirmwareWhenOneIsBackLate) {
  const Machine machine{way.controller, drives(all, std::string(way.device) + " away=200")};
  EXPECT_EQ(run({"--silent"}), 7);
  EXPECT_EQ(restarted(machine), all) << output;
}

/// It has taken none of the firmware, so that is not to blame.
TEST_P(SeveralDrives, GetTheirFirmwareWhenOneIsPulledBeforeItsFlash) {
  if (way.by_package) return;  // its controller would notice
  const Machine machine{way.controller, drives(all, way.device)};
  machine->traffic.disturb(
      simulator::Fault::timed_out,
      [&, pulled = std::string()](const Passage& passage) mutable {
        const bool brings_image = passage.device.starts_with(way.kind()) && passage.sent > 1024;
        if (pulled.empty() && brings_image) pulled = passage.device;
        return passage.device == pulled;
      },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 7);
  EXPECT_EQ(restarted(machine), all - 1) << output;
}

INSTANTIATE_TEST_SUITE_P(Way, SeveralDrives,
                         testing::Values(Way{"host-bus-adapter", sas, false, true},
                                         Way{"host-bus-adapter", sata, false, true}, Way{"", nvme, false, false},
                                         Way{"controller drive-firmware=direct", sas, false, true},
                                         Way{"controller drive-firmware=at-once", sas, true, true}));

}  // namespace
