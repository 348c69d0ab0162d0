// Whole runs on hosts that are well and take their time, as real ones do. Nobody may notice more of it than that.
#include "tests/run/ways_to_flash.hpp"

namespace {

using simulator::Passage;

// One case for the parameterized runs below: the package to call, the host it runs on, and what a
// faultless run has to say and leave behind. all_ways() fills these, slow() turns host into one
// with the delays of real devices, and healthy_output() and new_version() derive what is expected
// from flashes and at_once. A wrong entry therefore fails as a difference in output, not as a
// broken host.
struct Healthy {
  std::string package, host;
  std::vector<std::string> devices;  ///< by their names
  // One line for each flash, in the order of the run, ending in "[ old -> new ]". new_version()
  // cuts the version out of that ending, so it has to stay the last thing on the line.
  std::string flashes;               ///< what the run says of them
  // True if the new firmware runs when the package ends (status 0), false if it needs a reboot
  // first (status 1).
  bool at_once;

  // GoogleTest prints a parameter with this operator. A host has several lines, so its line breaks
  // become commas to keep each case on one line.
  friend std::ostream& operator<<(std::ostream& stream, const Healthy& healthy) {
    std::string lines = healthy.host;
    std::ranges::replace(lines, '\n', ',');
    return stream << lines;
  }
};

// Collects the hosts in four groups: the controller itself, a mirror of two SAS drives behind it,
// drives behind a MegaRAID controller, and each entry of ways.
std::vector<Healthy> all_ways() {
  // raid_1 starts with a line break because it is appended to the last drive's line.
  const std::string array = "(Kestro Array ZANTRO 0800 in Slot 1)", raid_1 = "\nlogical-drive drives=1-2 raid=1",
                    both = "Drive 1I:0:1 " + array + " [ SA01 -> SA02 ]\nDrive 1I:0:2 " + array + " [ SA01 -> SA02 ]",
                    megaraid = "Drive 0:252:0(MegaRAID 8i in Slot 1) [ MR01 -> MR02 ]";
  std::vector<Healthy> hosts = {
      {"controller", "controller firmware=5.00", {"controller"}, "Kestro Array ZANTRO 0800 in Slot 1 [ 5.00 -> 5.20 ]"},
  };
  // With "at-reboot" the drives take the firmware at the next reboot; the other two values
  // activate it during the run. The message for both drives is the same in all three cases.
  for (const char* drive_firmware : {"at-reboot", "at-once", "direct"})
    hosts.push_back({sas,
                     std::string("controller drive-firmware=") + drive_firmware + "\nsas-drive\nsas-drive" + raid_1,
                     {"sas-drive", "sas-drive-2"},
                     both,
                     std::string(drive_firmware) != "at-reboot"});
  // The same package and message serve all three kinds of drive; the kind only shows in the host
  // and in the name of the device.
  for (const char* drive : {sas, sata, nvme})
    hosts.push_back({"megaraid-drive",
                     std::string("megaraid-controller\n") + drive + " on=megaraid-controller model=MR900 firmware=MR01",
                     {drive},
                     megaraid,
                     true});
  // Two equal lines in a host make two devices, and the second one gets the name "sas-drive-2".
  const std::string member = "\nsas-drive model=MR900 firmware=MR01";
  hosts.push_back({"megaraid-drive",
                   "megaraid-controller" + member + member,
                   {sas, "sas-drive-2"},
                   megaraid + "\nDrive 0:252:1(MegaRAID 8i in Slot 1) [ MR01 -> MR02 ]",
                   true});
  // Version and title depend on the kind of device, the adapter also on whether a controller
  // stands in front of it. A kind that is none of the three drives falls through to 1.00 -> 2.00.
  for (const Way& way : ways) {
    const std::string kind = way.kind(), versions = kind == sas    ? " [ SA01 -> SA02 ]"
                                                    : kind == sata ? " [ SB01 -> SB02 ]"
                                                    : kind == nvme ? " [ SN01 -> SN02 ]"
                                                                   : " [ 1.00 -> 2.00 ]";
    const std::string adapter = way.has_controller() ? array
                                : kind == nvme       ? "(NVME HBA Adapter: Intel Corporation)"
                                                     : "(CSMI HBA Host Bus Adapter in Slot 1)";
    const std::string title = kind == "enclosure-processor" ? "SEP CAGE8 "
                              : way.has_controller()        ? "Drive 1I:0:1 "
                                                            : "Drive DISK ";
    // Without a controller the string is empty, and no line break may be left in front of the
    // device. The serial number DISK is what the title "Drive DISK" shows.
    hosts.push_back({kind,
                     std::string(way.controller) + (*way.controller ? "\n" : "") + way.device + " serial=DISK",
                     {kind},
                     title + adapter + versions,
                     way.at_once});
  }
  return hosts;
}

class HealthyHost : public DrivePackage, public testing::WithParamInterface<Healthy> {
 protected:
  HealthyHost() : DrivePackage(GetParam().package) {
    if (GetParam().package != "megaraid-drive") return;
    // The image is made for the kind of the first device, as one package covers SAS, SATA and NVMe
    // drives here. It replaces megaraid-drive.bin in the folder before a test body runs the
    // package.
    const simulator::Bytes image = simulator::firmware_image(GetParam().devices.front(), "MR02", 100 * 1024);
    std::ofstream(folder / "megaraid-drive.bin", std::ios::binary)
        .write(reinterpret_cast<const char*>(image.data()), std::ssize(image));
  }

  /// The host with all that real devices can take, but for how its drives are away.
  static std::string slow(const std::string& lines, const std::string& while_away, const std::string& blocks = "512") {
    // Only SAS and SATA drives get a block size; NVMe drives and enclosure processors get the
    // rest.
    const std::string restart = " image-time=20 while-away=" + while_away, disk = restart + " blocks=" + blocks;
    const std::pair<std::string, std::string> settings[] = {
        {"controller", " command-time=5 image-time=200 package-delay=90 package-time=270 package-status=package"},
        {"logical-drive", " settle-time=20"},
        {"nvme-drive", " command-time=1 away=95" + restart},
        {"sas-drive", " command-time=5 attentions=4 away=95" + disk},
        {"sata-drive", " command-time=5 attentions=4 away=60" + disk},
        {"enclosure-processor", " command-time=5 attentions=4 away=60" + restart},
    };
    std::string result;
    std::istringstream stream(lines);
    for (std::string line; std::getline(stream, line);) {
      result += line;
      // The whole first word has to match, so "megaraid-controller" gets nothing from
      // "controller". A line without a space is compared as a whole. For example, "sata-drive
      // serial=DISK" becomes "sata-drive serial=DISK command-time=5 attentions=4 away=60
      // image-time=20 while-away=held blocks=512".
      for (const auto& [kind, added] : settings)
        if (line.substr(0, line.find(' ')) == kind) result += added;
      result += '\n';
    }
    return result;
  }

  // Builds the complete output, so that a single additional line about waiting or trying again
  // fails the comparison. The closing line of a flash comes once after each flash and once more
  // after the exit status.
  std::string healthy_output() const {
    const Healthy& healthy = GetParam();
    std::string text = "Firmware for the simulated " + heading() + ", searching...\n";
    const std::string end = healthy.at_once ? "NDU flashing completed successfully\n"
                                            : "Deferred flashes will be performed on next system reboot\n";
    std::istringstream flashes(healthy.flashes);
    for (std::string flash; std::getline(flashes, flash);) text += "Flashing " + flash + "\n" + end;
    text += "============ Summary ============\nKestro Component Finished\n\nSummary Messages\n================\n";
    // Singular and plural follow the number of devices, so devices and the lines of flashes have
    // to agree in number.
    const bool is_one = healthy.devices.size() == 1;
    if (healthy.at_once)
      text += is_one ? "1 new FW image has been activated\n" : "2 new FW images have been activated\n";
    else
      text += std::string("Reboot needed to activate ") + (is_one ? "1 new FW image\n" : "2 new FW images\n");
    return text + "\nExit Status: " + (healthy.at_once ? "0\n" : "1\n") + end +
           (healthy.at_once ? "Selected devices updated successfully.\n"
                            : "A reboot is required to complete update.\n");
  }

  // A device without a firmware setting reads as "old" and so fails the comparison.
  void expect_new_version(const Machine& machine) const {
    for (const std::string& device : GetParam().devices)
      EXPECT_EQ(machine->device(device).declaration().get("firmware", "old"), new_version()) << output;
  }
  std::string new_version() const {
    const std::string& flashes = GetParam().flashes;
    // The text ends in " ]", so its size minus 3 is the last character of the version. From there
    // the search goes back to the space before it: "[ SA01 -> SA02 ]" gives "SA02". With several
    // lines the last one counts, which works as long as all devices of a host get the same
    // version.
    const std::size_t begin = flashes.rfind(' ', flashes.size() - 3) + 1;
    return flashes.substr(begin, flashes.size() - 2 - begin);
  }

  /// How often something of an image went out.
  static std::ptrdiff_t pieces_sent(const Machine& machine) {
    using namespace simulator;
    // Interrupted passages don't count. One of the commands, 0x68, counts only with more than 4096
    // bytes sent, which leaves out its smaller uses. nvme needs its namespace here because the
    // plain name is also the kind of drive used in the tables.
    return std::ranges::count_if(machine->traffic.log(), [](const Passage& passage) {
      return !passage.interrupted &&
             (bmic(0x36)(passage) || bmic(0xD2)(passage) || (bmic(0x68)(passage) && passage.sent > 4096) ||
              scsi(0x3B)(passage) || ata(0x92)(passage) || simulator::nvme(0x11)(passage));
    });
  }

 private:
  // The version in brackets has to agree with the one in flashes. at() throws for a package that
  // has no entry, so a new package in all_ways() needs one here too.
  std::string heading() const {
    static const std::map<std::string, std::string> headings = {
        {"controller", "Kestro Array controller (5.20)"},
        {"enclosure-processor", "enclosure processor (2.00)"},
        {"megaraid-drive", "drive behind a MegaRAID controller (MR02)"},
        {nvme, "NVMe drive (SN02)"},
        {sas, "SAS drive (SA02)"},
        {sata, "SATA drive (SB02)"}};
    return headings.at(GetParam().package);
  }
};

// Compares each slow run with one on the same host without delays. Equal numbers of pieces mean
// that waiting made the run send no part of an image twice, and the compared output means that it
// reported nothing unusual.
TEST_P(HealthyHost, IsFlashedAsQuietlyAsAQuickOne) {
  const Healthy& healthy = GetParam();
  std::ptrdiff_t pieces = 0;
  {
    // The block ends this machine before the slow ones are made; only the count outlives it.
    const Machine quick{healthy.host};
    run({"--silent"});
    pieces = pieces_sent(quick);
  }
  for (const char* while_away : {"refused", "held", "no-such-device", "becoming-ready"}) {
    SCOPED_TRACE(while_away);
    const Machine machine{slow(healthy.host, while_away)};
    if (healthy.package == "megaraid-drive") put_in_array(machine);
    EXPECT_EQ(run({"--silent"}), healthy.at_once ? 0 : 1);
    EXPECT_EQ(output, healthy_output());
    EXPECT_EQ(pieces_sent(machine), pieces);
    // A deferred flash shows in the firmware setting only after a reboot.
    if (!healthy.at_once) machine->reboot();
    expect_new_version(machine);
  }
}

// Without "--silent" the run asks which devices to flash, and the answer comes from a string in
// place of the console.
TEST_P(HealthyHost, IsOfferedInTheMenuAndFlashed) {
  for (const char* blocks : {"512", "4096"}) {
    const Machine machine{slow(GetParam().host, "becoming-ready", blocks)};
    std::istringstream answer("all\n");
    std::streambuf* const console = std::cin.rdbuf(answer.rdbuf());
    const int status = run({});
    // The buffer belongs to answer, which goes at the end of this round, so std::cin has to get
    // its own back before that.
    std::cin.rdbuf(console);
    EXPECT_TRUE(status == 0 || status == 1) << status << output;
    // Hosts of both sorts come through here, with status 0 or 1, so all are rebooted before their
    // version is read.
    machine->reboot();
    expect_new_version(machine);
  }
}

INSTANTIATE_TEST_SUITE_P(Way, HealthyHost, testing::ValuesIn(all_ways()));

/// Those that start have just been switched on with their host, and are offered. The others are busy for hours.
TEST_F(DrivePackage, WaitsOnlyForDrivesThatStart) {
  constexpr std::uint8_t becoming_ready = 0x01, sleeping = 0x02, formatting = 0x04, testing_itself = 0x09,
                         awaiting_spin_up = 0x11, being_sanitized = 0x1B;
  // Never is about eleven and a half days, far beyond each limit below.
  constexpr std::chrono::seconds soon(30), never(1'000'000);
  // The drives refuse until ready, and discovery has to end before longest. With {becoming_ready,
  // 30 s, 60 s} both drives must be offered in less than a minute. A drive that awaits its spin-up
  // but never starts may cost up to 130 seconds, whereas the states that last for hours must cost
  // less than 30.
  const struct {
    std::uint8_t reason;
    std::chrono::seconds ready, longest;
  } cases[] = {
      {becoming_ready, soon, 2 * soon},
      {awaiting_spin_up, soon, 2 * soon},
      {awaiting_spin_up, never, std::chrono::seconds(130)},
      {sleeping, never, soon},
      {formatting, never, soon},
      {testing_itself, never, soon},
      {being_sanitized, never, soon},
  };
  for (const char* controller : {"controller mode=hba", "host-bus-adapter"})
    for (const auto& [reason, ready, longest] : cases) {
      const Machine machine{controller, "sas-drive\nsas-drive"};
      machine->traffic.answer(
          [&](const Passage& passage) {
            // Commands that match 0x12 still get their normal answer, so the drives can be found
            // while they refuse everything else.
            const bool is_asked = passage.device.starts_with("sas-drive") && !simulator::scsi(0x12)(passage);
            return is_asked && machine->traffic.clock()->now() < ready;
          },
          simulator::Answer::refusal({SenseData::not_ready, 0x04, reason, {}}));
      // Time is taken from the machine's clock, the one that its delays move.
      const auto start = machine->steady_now();
      const Drives offered = discovery();
      EXPECT_LT(machine->steady_now() - start, longest) << controller << int{reason};
      // Only drives that become ready have to be offered; for the others just the duration counts.
      EXPECT_TRUE(ready == never || offered.size() == 2) << controller << int{reason} << output;
    }
}

/// They are chosen all the same, and waited for once more then.
TEST_F(DrivePackage, WaitsForNoDriveThatNeverStartsAfterCtrlC) {
  if (!SystemInterface::isOnline()) return;  // for the update manager they needn't tell anything before
  const Machine machine{"host-bus-adapter", "sas-drive\nsas-drive\nsas-drive"};
  constexpr std::chrono::seconds end(150);
  // The predicate also serves as a timer: at the first passage from 150 seconds on it ends the run
  // as Ctrl-C would. Asking for the last signal first keeps it from doing so twice.
  machine->traffic.answer(
      [&, clock = machine->traffic.clock()](const Passage& passage) {
        if (clock->now() >= end && !StopSignals::last()) end_run();
        return passage.device.starts_with("sas-drive") && !simulator::scsi(0x12)(passage);
      },
      simulator::Answer::refusal(simulator::becoming_ready));
  EXPECT_EQ(run({"--silent"}), 5) << output;
  // After the interrupt the run has five seconds left, however many drives it still had to wait
  // for.
  EXPECT_LT(machine->traffic.now(), end + std::chrono::seconds(5));
  EXPECT_NE(output.find("\n3 flash attempts failed due to user interrupt\n"), output.npos) << output;
}

/// Its driver holds each question for half a minute, the last one until more than two are over.
TEST_F(DrivePackage, WaitsForADriveThatIsBackJustInTime) {
  const Machine machine{"host-bus-adapter\nsas-drive away=110 while-away=held"};
  EXPECT_EQ(run({"--silent"}), 0) << output;
}

/// One answer in a million gets lost on the way. Whichever it is, the drives of an array get their firmware.
TEST_F(DrivePackage, SparesNoArrayForAnAnswerThatIsLost) {
  constexpr const char* host = "controller\nsas-drive\nsas-drive\nlogical-drive raid=1 drives=1-2";
  std::vector<Passage> commands;
  {
    // The undisturbed run supplies the list of commands, and with it the number of runs that
    // follow.
    const Machine machine{host};
    EXPECT_EQ(run({"--silent"}), 1) << output;
    commands = machine->traffic.log();
  }
  for (std::size_t i = 0; i < commands.size(); ++i) {
    const Machine machine{host};
    // The counter lives in the predicate and goes up with each passage, so only number i is hit.
    // If the run repeats that command, the repetition has a higher number and gets through.
    machine->traffic.disturb(simulator::Fault::unheard,
                             [sent = std::size_t{0}, i](const Passage&) mutable { return sent++ == i; });
    const int status = run({"--silent"});
    SCOPED_TRACE(testing::Message() << commands[i] << "\n" << output);
    EXPECT_EQ(status, 1);
    // Both members have to hold the firmware for the next reboot; one alone would leave the array
    // with mixed versions.
    for (const char* drive : {"sas-drive", "sas-drive-2"})
      EXPECT_EQ(machine->device(drive).declaration().get("queued", ""), "SA02") << drive;
  }
}

}  // namespace
