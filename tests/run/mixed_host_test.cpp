// A run on a host as they are: many drives, and not all of them can or need to be updated.
#include "simulator/scsi_device.hpp"
#include "tests/run/drive_package.hpp"

namespace {

/// The drives of one controller, and what each runs when the run is over and the host has been rebooted.
constexpr struct {
  // Rows for the enclosure and the logical drives leave becomes null, and the check after the
  // reboot skips them by that. A logical drive's numbers count the drive rows alone: drives=5-7
  // are the three rows right above it, one of them failed.
  const char *line, *becomes;
} declared[] = {
    {"enclosure bays=24"},
    {"sas-drive", "SA02"},
    {"sas-drive", "SA02"},
    {"sas-drive", "SA02"},
    {"sas-drive", "SA02"},
    {"logical-drive raid=5 drives=1-3 spares=4"},
    {"sas-drive", "SA01"},
    {"sas-drive state=failed", "SA01"},
    {"sas-drive", "SA01"},
    {"logical-drive raid=5 drives=5-7"},
    {"sas-drive", "SA01"},
    {"sas-drive", "SA01"},
    {"sas-drive", "SA01"},
    {"logical-drive raid=5 drives=8-10 state=expanding"},
    {"sas-drive", "SA02"},
    {"sas-drive firmware=SA02", "SA02"},
    {"logical-drive raid=1 drives=11-12"},
    {"sas-drive", "SA02"},
    {"sas-drive state=predicts-failure", "SA02"},
    {"sas-drive medium=solid-state", "SA02"},
    {"sas-drive state=erasing", "SA01"},
    {"sas-drive firmware=SA03", "SA03"},
    {"sas-drive firmware=SA03", "SA03"},
    {"sas-drive vendor=OTHER", "SA01"},
    {"sas-drive vendor=OTHER", "SA01"},
    {"sas-drive model=SAS600", "SA01"},
    {"sas-drive model=SAS600", "SA01"},
    {"sata-drive", "SB01"},
    {"sata-drive", "SB01"},
};

/// Two controllers have these drives. The first one's run new firmware at once.
struct MixedHost : DrivePackage {
  static std::string drives() {
    std::string lines;
    for (const auto& [line, becomes] : declared) lines += std::string(line) + "\n";
    return lines;
  }

  const Machine machine{"controller driver=aacraid drive-firmware=at-once", drives(), "controller", drives()};
};

TEST_F(MixedHost, EndsEachDriveAsItShould) {
  EXPECT_EQ(run({"--silent"}), 1) << output;
  // Eight rows per controller are to be flashed: four in the first array, one in the raid=1 pair
  // and three that belong to no array. The first controller's eight are active at once, and the
  // second one's wait for the reboot.
  for (const char* line : {"\nKestro Component opted to not flash 24 devices\n",
                           "\n8 new FW images have been activated\n", "\nReboot needed to activate 8 new FW images\n"})
    EXPECT_NE(output.find(line), std::string::npos) << line << output;

  // The second controller's drives run their new firmware only from here on, so versions can't be
  // compared earlier.
  machine->reboot();
  // The counts run on over both controllers, as devices of a kind are numbered across the host.
  // With 22 sas-drive rows per controller, the second one's begin at sas-drive-23; the very first
  // has no number.
  std::map<std::string, int> count;
  for (const char* controller : {"first", "second"})
    for (const auto& [line, becomes] : declared) {
      if (!becomes) continue;
      const std::string kind = std::string(line).substr(0, std::string_view(line).find(' '));
      const int number = ++count[kind];
      const std::string name = number == 1 ? kind : kind + "-" + std::to_string(number);
      EXPECT_EQ(machine->device<simulator::ScsiDevice>(name).firmware().running(), becomes) << controller << line;
    }
  EXPECT_EQ(run({"--silent"}), 3) << "some have newer ones" << output;
}

/// Their replies have another form.
TEST_F(MixedHost, IsTheSameToARunBehindControllersForFewDrives) {
  // Numbering goes on after the 24 drives of drives(): 25 has failed and has the spare 28, while
  // 30 has failed in a pair without a spare.
  constexpr const char* arrays_that_lost_a_drive = R"(
    enclosure
    sas-drive state=failed
    sas-drive
    sas-drive
    sas-drive
    logical-drive raid=5 drives=25-27 spares=28 name=REBUILDING
    sas-drive
    sas-drive state=failed
    logical-drive raid=1 drives=29-30 name=DEGRADED
    tape-drive
    enclosure-processor)";
  // Gathers what one host shows before, during and after its update, so that the texts for two
  // limits can be compared as a whole.
  const auto tell_all = [&](const std::string& limit) {
    const Machine host{"controller driver=aacraid drive-firmware=at-once " + limit,
                       drives(),
                       arrays_that_lost_a_drive,
                       "controller " + limit,
                       drives(),
                       arrays_that_lost_a_drive};
    std::string all = inventory();
    for (const std::string& drive : discovery()) all += drive + "\n";
    EXPECT_EQ(run({"--silent"}), 1) << output;
    all += output;
    host->reboot();
    return all + inventory();
  };
  const std::string all = tell_all("max-drives=256");
  // Without these words, two texts that both lack the arrays and drives would pass as equal.
  for (const char* text : {"REBUILDING", "INTERIM_RECOVERY", "TAPE6", "CAGE8", "SA02"})
    EXPECT_NE(all.find(text), std::string::npos) << text << all;
  EXPECT_EQ(tell_all("max-drives=128"), all);
}

TEST_F(MixedHost, FinishesTheDriveInWorkWhenTheRunIsInterruptedAndNamesTheOthers) {
  constexpr int last = 3;
  int flashes = 0;
  // The match only counts and returns false, so no flash is refused. The third flash ends the run
  // from within its own command, yet that drive is finished: of 16 drives, 3 are activated and 13
  // count as interrupted.
  machine->traffic.disturb(simulator::Fault::refused, [&](const simulator::Passage& passage) {
    if (simulator::bmic(0x36)(passage) && ++flashes == last) end_run();
    return false;
  });
  EXPECT_EQ(run({"--silent"}), 5) << output;
  EXPECT_EQ(flashes, last);
  for (const char* line :
       {"\n3 new FW images have been activated\n", "\n13 flash attempts failed due to user interrupt\n",
        "\nCanceling Flash of <Drive 1I:1:1 (Kestro Array ZANTRO 0800 in Slot 1)>\n"})
    EXPECT_NE(output.find(line), std::string::npos) << line << output;
}

}  // namespace
