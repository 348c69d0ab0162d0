// Whole runs of a package for drives behind MegaRAID controllers.
#include "engine/installer/component_main.hpp"
#include "simulator/megaraid_controller.hpp"
#include "tests/run/drive_package.hpp"

namespace {

using simulator::Fault;
using simulator::MegaraidController;
using simulator::Passage;

// One setup to run the package in: the driver that the host talks to and the declaration of the
// drive behind its controller. Tests take both from here, so a setup is described once, and what
// it expects of a run hangs on at_once.
struct Way {
  std::string driver, drive;
  // False means that the run ends with 1 instead of 0, and that the drive goes on with MR01 until
  // the machine is rebooted.
  bool at_once = true;

  // The first word of the declaration. "nvme-drive on=megaraid-controller" gives "nvme-drive"; for
  // "sas-drive" find returns npos, and substr then takes the whole string. The result serves both
  // as the name of the simulated device and as the kind of its image.
  std::string kind() const { return drive.substr(0, drive.find(' ')); }
  // The controller's line comes first and the drive's line last, without a line break behind it.
  // Tests rely on that: they append options such as " away=60", which then belong to the drive.
  std::string host() const {
    return "megaraid-controller serial=MC7 driver=" + driver + "\n" + drive + " model=MR900 firmware=MR01 serial=D1";
  }
  // Lets googletest print the parameter of a failed test, and lets tests stream a Way into their
  // own messages.
  friend std::ostream& operator<<(std::ostream& stream, const Way& way) {
    return stream << way.driver << ", " << way.drive;
  }
};

// Tests pick entries by their index: 0, 1, 2, 3 and 5 are in use. A new entry belongs at the end;
// one put in between would silently change what those tests run against.
const Way ways[] = {
    {"native", "sas-drive"},
    {"native", "sas-drive activation=by-reset", false},
    {"native", "sata-drive"},
    {"native", "nvme-drive on=megaraid-controller"},
    {"native", "nvme-drive on=megaraid-controller activation=by-reset", false},
    {"legacy", "sas-drive"},
    {"legacy", "sata-drive"},
    {"legacy", "nvme-drive on=megaraid-controller"},
    {"legacy-perc9", "sas-drive"},
    {"software-raid", "sata-drive"},
};

// The fixture for tests that take no parameter, and the base of those that do. It adds helpers
// that write the image, change the package's description and look into the simulated machine.
class MegaraidPackage : public DrivePackage {
 protected:
  MegaraidPackage() : DrivePackage("megaraid-drive") {}

  // Opening the file truncates it, so a later call replaces the image of an earlier one. The
  // stream is a temporary and closes at the end of the statement; the image is complete on disk
  // before a run can start.
  void put_image(const simulator::Bytes& image) const {
    std::ofstream(folder / "megaraid-drive.bin", std::ios::binary)
        .write(reinterpret_cast<const char*>(image.data()), std::ssize(image));
  }
  // The default size is chosen by many tests that look for the last piece: 102400 bytes are three
  // pieces of 32768 and a rest of 4096, so a passage that sends 4096 bytes is the end of the
  // image.
  void put_image_for(const Way& way, std::size_t size = 100 * 1024) const {
    put_image(simulator::firmware_image(way.kind(), "MR02", size));
  }
  // Copies everything from <sw_keys_and> up to </sw_keys> and inserts the copy right before
  // </sw_keys>, so the same conditions stand there twice. Both tags have to be in the file:
  // without the closing one, insert would throw for a position of npos.
  void name_model_twice() const {
    std::ostringstream text;
    text << std::ifstream(folder / "CP000006.xml").rdbuf();
    // The text has to be in memory before the file is opened for writing below, because that
    // empties it.
    std::string description = text.str();
    const std::size_t begin = description.find("<sw_keys_and>"), end = description.find("</sw_keys>");
    std::ofstream(folder / "CP000006.xml") << description.insert(end, description.substr(begin, end - begin));
  }
  // Asks the simulated drive itself and not the package's output, so a test can compare what a run
  // claims with what the drive really holds.
  static std::string running(const Machine& machine, const Way& way) {
    return machine->device(way.kind()).declaration().get("firmware", "");
  }
  // Longer than a run waits, yet small enough to be added to a clock's time. Tests also compare
  // with it to tell the cases in which a trouble never ends.
  static constexpr std::chrono::seconds endless{1'000'000};
  /// Those commands are answered so for that long, from the first one on.
  static void answer(const Machine& machine, const simulator::Match& match, std::chrono::seconds time,
                     const simulator::Answer& answer) {
    // The matcher keeps the end of the time as its own state. It is copied into the traffic along
    // with match, so whatever match refers to has to outlive the runs on that machine.
    machine->traffic.answer(
        [=, clock = machine->traffic.clock(), end = simulator::Clock::Time()](const Passage& passage) mutable {
          if (!match(passage)) return false;
          // Zero stands for "not begun". The first command that matches sets the end: with 60
          // seconds and a first match at second 5, commands are answered so until second 65, and
          // from then on they reach the device again.
          if (end.count() == 0) end = clock->now() + time;
          return clock->now() < end;
        },
        answer);
  }
  // Joins the log files in the package's folder. A directory is listed in no particular order, so
  // look for a message within one file and not for an order of messages across files.
  std::string log() const {
    std::ostringstream text;
    for (const auto& file : std::filesystem::directory_iterator(folder.path()))
      if (file.path().extension() == ".log") text << std::ifstream(file.path()).rdbuf();
    return text.str();
  }
};

// Adds the parameter in a class of its own, because the tests written with TEST_F need the same
// fixture without one.
class MegaraidFlash : public MegaraidPackage, public testing::WithParamInterface<Way> {};

TEST_P(MegaraidFlash, EndsWithTheNewFirmware) {
  const Way& way = GetParam();
  // One image is exactly one piece of 32768 bytes, so its first piece is also its last. The other
  // one has 32 full pieces and no shorter rest.
  for (const std::size_t size : {32768, 1024 * 1024}) {
    put_image_for(way, size);
    const Machine machine{way.host()};
    EXPECT_EQ(run({"--silent"}), way.at_once ? 0 : 1) << output;
    // Checked before the reboot, this tells firmware that is running already from firmware that
    // only waits in the drive. After the reboot both kinds of setup have to agree.
    EXPECT_EQ(running(machine, way), way.at_once ? "MR02" : "MR01");
    machine->reboot();
    EXPECT_EQ(running(machine, way), "MR02");
    // Status 2 says that there was nothing left to do: the package has to recognise its own
    // version on the drive.
    EXPECT_EQ(run({"--silent"}), 2) << output;
  }
}

INSTANTIATE_TEST_SUITE_P(Way, MegaraidFlash, testing::ValuesIn(ways));

/// The package has only the end of it.
TEST_F(MegaraidPackage, KnowsAVersionThatIsLongerThanItsOwn) {
  put_image(simulator::firmware_image("nvme-drive", "ABCDMR02", 32768));
  for (const bool is_answer_lost : {false, true}) {
    const Machine machine{"megaraid-controller", "nvme-drive on=megaraid-controller model=MR900 firmware=ABCDMR01"};
    // The answer to the NVMe command 0x10, which activates firmware, gets lost twice. The run then
    // has to judge by the version that the drive reports, and "ABCDMR02" has to count as success.
    if (is_answer_lost) machine->traffic.disturb(Fault::unheard, simulator::nvme(0x10), 2);
    EXPECT_EQ(run({"--silent"}), 0) << output;
  }
}

/// Once, though the host sees the drive behind an adapter too.
TEST_F(MegaraidPackage, IsOfferedForItsDrives) {
  // The second host's drive is the same one that the MegaRAID controller shows, as also-on
  // declares. The two plain SAS drives name no model and serve as neighbours that the package has
  // to pass over.
  const Machine machine{"controller\nsas-drive\nmegaraid-controller serial=MC7\nsas-drive",
                        "host-bus-adapter\nsas-drive model=MR900 firmware=MR01 also-on=megaraid-controller"};
  EXPECT_EQ(run({"--inventory"}), 3) << output;
  EXPECT_NE(output.find("MR900"), std::string::npos) << output;
  EXPECT_NE(output.find("Drive 0:252:1(MegaRAID 8i in Slot 2)"), std::string::npos) << output;

  EXPECT_EQ(run({"-z", folder / "devices.xml"}), 3) << output;
  std::ostringstream text;
  text << std::ifstream(folder / "devices.xml").rdbuf();
  const std::string file = text.str();
  EXPECT_NE(file.find("id=\"MC:MC7,PD:0:252:1\""), std::string::npos) << file;
  // The first and the last match are the same, so the element occurs once. If it didn't occur at
  // all, both would be npos and equal too; the expectation above rules that out.
  EXPECT_EQ(file.find("<device id"), file.rfind("<device id")) << file;
}

/// A line names those that can't be flashed as they are. They are offered all the same.
TEST_F(MegaraidPackage, FlashesNoDriveThatItsArrayCannotSpare) {
  put_image_for(ways[0]);
  constexpr std::uint16_t online = 0x18, spare = 0x02, failed = 0x11, jbod = 0x40;
  constexpr std::uint8_t optimal = 3, degraded = 2, writes_later = 1;
  // An optimal volume whose wanted cache mode differs from the current one, which stays zero here.
  // That difference alone must not keep a drive from its flash, as the second case shows.
  const Megaraid_LogicalDriveInfo without_cache{.wantedCache = writes_later, .state = optimal};
  // The states of the drive and of two volumes, and the status of a plain run. One degraded volume
  // blocks an online drive and a spare, but not a JBOD drive, which is part of no volume. A failed
  // drive is refused even though both volumes are optimal.
  const struct {
    std::uint16_t state;
    Megaraid_LogicalDriveInfo first, second;
    int status;
  } cases[] = {
      {online, {.state = optimal}, {.state = optimal}, 0}, {online, without_cache, {.state = optimal}, 0},
      {online, without_cache, {.state = degraded}, 6},     {spare, {.state = optimal}, {.state = degraded}, 6},
      {jbod, {.state = optimal}, {.state = degraded}, 0},  {failed, {.state = optimal}, {.state = optimal}, 6},
  };
  for (const auto& [state, first, second, status] : cases) {
    SCOPED_TRACE(testing::Message() << state << ", " << int{second.state});
    const auto answer = [&](const Machine& machine) {
      // Matches the question about one volume. Byte 4 of the command carries its target number, so
      // the two volumes can be given different states.
      const auto about = [](std::uint8_t drive) {
        return [drive](const Passage& passage) {
          return simulator::megaraid(MegaraidCommand::logical_drive_info)(passage) && passage.block.at(4) == drive;
        };
      };
      // Overwrites the state in each description of a drive that the controller gives, so it holds
      // for the whole run and for the forced one after it.
      machine->device<MegaraidController>("megaraid-controller").tells = [=](auto& info) { info.state = state; };
      machine->traffic.answer(
          simulator::megaraid(MegaraidCommand::logical_drive_list),
          {bytes_of(Megaraid_LogicalDriveList{.count = 2, .entries = {{.target = 0}, {.target = 1}}})});
      machine->traffic.answer(about(0), {bytes_of(first)});
      machine->traffic.answer(about(1), {bytes_of(second)});
    };
    const Machine machine{ways[0].host()};
    answer(machine);
    EXPECT_EQ(run({"--silent"}), status) << output;
    // The two sides are compared as booleans: the line with the drive's status has to be there
    // exactly when the run refused the drive.
    EXPECT_EQ(output.find("Drive 0:252:0(MegaRAID 8i in Slot 1)\n   Status: ") != std::string::npos, status != 0)
        << output;
    EXPECT_EQ(running(machine, ways[0]), status == 0 ? "MR02" : "MR01");
    // The same machine is used again. A drive that was flashed in the first run is up to date and
    // gives 2; one that was refused gets its firmware now, since the option overrides the refusal,
    // and gives 0.
    EXPECT_EQ(run({"--silent", "--force-ignore-bad-dev-status"}), status == 0 ? 2 : 0) << output;
  }
}

TEST_F(MegaraidPackage, LeavesOutWhatItHasNoImageForAndWhatIsNoDisk) {
  put_image_for(ways[0]);
  // The image is moved aside and not deleted, because the last part of the test needs it again.
  std::filesystem::rename(folder / "megaraid-drive.bin", folder / "hidden");
  const Machine machine{ways[0].host()};
  EXPECT_EQ(run({"--silent"}), 3) << output;
  EXPECT_NE(output.find("has no firmware image for drives behind"), std::string::npos) << output;
  {
    // The description now names the model twice, and the drive must still be counted as one device
    // that was left out. The second host's drive runs MR02 already, which makes the status 2
    // instead of 3.
    name_model_twice();
    const Machine mixed{ways[0].host(), "host-bus-adapter\nsas-drive model=MR900 firmware=MR02"};
    EXPECT_EQ(run({"--silent"}), 2) << output;
    EXPECT_NE(output.find("1 device(s) left out: The package has no firmware image"), std::string::npos) << output;
  }

  std::filesystem::rename(folder / "hidden", folder / "megaraid-drive.bin");
  // In SCSI inquiry data a disk has the peripheral type 0, and 5 is another kind of device. With
  // the image back in place, the type is the one reason left for not flashing it.
  machine->device<MegaraidController>("megaraid-controller").tells = [](auto& info) { info.inquiry.peripheral = 5; };
  EXPECT_EQ(run({"--silent"}), 3) << output;
  EXPECT_EQ(running(machine, ways[0]), "MR01");
}

/// Which has the text that drives on other roads have.
TEST_F(MegaraidPackage, HeedsATaskFileThatNamesAModel) {
  // The text is what a rule of the task file is compared with. SCSI inquiry data pads the vendor
  // to eight characters, so "QN" is followed by six spaces and "ATA" by five, and then comes the
  // model. An NVMe drive has the model alone.
  const std::pair<const Way&, const char*> drives[] = {
      {ways[0], "QN      MR900"}, {ways[2], "ATA     MR900"}, {ways[3], "MR900"}};
  for (const auto& [way, model] : drives)
    for (const bool is_forbidden : {true, false}) {
      put_image_for(way);
      // With "eq" the rule hits the drive, with "ne" it hits those of other models. The second
      // round shows that the text really matched, and that the flash didn't just fail to happen
      // for another reason.
      forbid(is_forbidden ? "eq" : "ne", model);
      // The SAS drive gets a twin behind a plain adapter. One rule has to hit both, which is why
      // two devices are left out below, and one for the other kinds.
      const Machine machine{way.host(),
                            way.kind() == "sas-drive" ? "host-bus-adapter\nsas-drive model=MR900 firmware=MR01" : ""};
      EXPECT_EQ(run({"--silent"}), is_forbidden ? 3 : 0) << model << output;
      EXPECT_EQ(running(machine, way), is_forbidden ? "MR01" : "MR02") << model << output;
      const char* const count =
          way.kind() == "sas-drive" ? "\n2 device(s) left out: Not these\n" : "\n1 device(s) left";
      EXPECT_TRUE(!is_forbidden || output.find("opted to not flash ") != std::string::npos) << output;
      EXPECT_EQ(output.find(count) != std::string::npos, is_forbidden) << output;
    }
}

/// Its controller calls the array degraded until a while after a drive's restart, and the drives online.
TEST_F(MegaraidPackage, FlashesTheNextDriveOfAnArrayWhenTheFirstIsWell) {
  put_image_for(ways[0]);
  const std::string drive = "\nsas-drive model=MR900 firmware=MR01 away=30";
  for (const std::chrono::seconds time : {std::chrono::seconds(20), endless}) {
    const Machine machine{"megaraid-controller" + drive + drive};
    put_in_array(machine);
    constexpr std::uint8_t optimal = 3, degraded = 2;
    // Matches a question about the volume from the moment a drive restarts until some time after
    // it is back. back_at() is zero for a drive that hasn't restarted, and such a drive counts as
    // settled. With 20 seconds and a return at second 50, the volume is degraded until second 70.
    const auto is_settling = [&, clock = machine->traffic.clock()](const Passage& passage) {
      const auto is_new = [&](const char* name) {
        const auto back = machine->device(name).back_at();
        return back.count() != 0 && clock->now() < back + time;
      };
      return simulator::megaraid(MegaraidCommand::logical_drive_info)(passage) &&
             (is_new("sas-drive") || is_new("sas-drive-2"));
    };
    machine->traffic.answer(simulator::megaraid(MegaraidCommand::logical_drive_list),
                            {bytes_of(Megaraid_LogicalDriveList{.count = 1, .entries = {{.target = 0}}})});
    // This narrower answer is registered before the general one below, which matches the same
    // questions.
    machine->traffic.answer(is_settling, {bytes_of(Megaraid_LogicalDriveInfo{.state = degraded})});
    machine->traffic.answer(simulator::megaraid(MegaraidCommand::logical_drive_info),
                            {bytes_of(Megaraid_LogicalDriveInfo{.state = optimal})});
    const bool is_over = time != endless;
    // If the volume recovers, the second drive is flashed after the wait. If it never does, the
    // run gives up on that drive with 6 and leaves it at MR01, so the volume doesn't lose a second
    // drive.
    EXPECT_EQ(run({"--silent"}), is_over ? 0 : 6) << output;
    EXPECT_EQ(machine->device("sas-drive-2").declaration().get("firmware", ""), is_over ? "MR02" : "MR01") << output;
    EXPECT_EQ(output.find("Not all arrays of its controller are optimal now") == output.npos, is_over) << output;
  }
}

/// Drives that get their firmware after another one, or don't.
class MegaraidNeighbours : public MegaraidPackage {
 protected:
  // Ends with a space, so that options such as "away=95" can be appended directly.
  static constexpr const char* drive = "sas-drive model=MR900 firmware=MR01 ";

  // A test that uses another kind of drive has to write its own image, which then replaces this
  // one.
  MegaraidNeighbours() { put_image_for(ways[0]); }

  // The SCSI command TEST UNIT READY consists of six zero bytes, so the whole block can be
  // compared.
  static bool is_test_unit_ready(const Passage& passage) { return passage.block == simulator::Bytes(6); }
  // Takes the name of a device, because these tests have several of one kind: the first is
  // "sas-drive", the next "sas-drive-2" and so on. It hides the base's function of the same name,
  // so a Way can't be passed in these tests.
  static std::string running(const Machine& machine, const std::string& name) {
    return machine->device(name).declaration().get("firmware", "");
  }
};

/// Their controller bridges the restart of each, and never calls the array degraded. They start with the host, too, or
/// sleep when their turn comes.
TEST_F(MegaraidNeighbours, NeverRestartTogetherInAnArray) {
  const simulator::Answer starting = simulator::Answer::refusal(simulator::becoming_ready),
                          silence{.command_status = simulator::driver_refuses};
  // The pairs hold references on purpose. Further down a case is recognised by the address of its
  // answer, and a copy would never be equal to it.
  const std::pair<const char*, const simulator::Answer&> cases[] = {{"becoming-ready", starting},
                                                                    {"refused", starting},
                                                                    {"held", starting},
                                                                    {"no-such-device", starting},
                                                                    {"refused", silence}};
  for (const auto& [while_away, before] : cases) {
    SCOPED_TRACE(while_away);
    const std::string restarts = std::string(drive) + "away=95 attentions=4 while-away=" + while_away;
    const Machine machine{"megaraid-controller", restarts, restarts};
    put_in_array(machine);
    // An image piece for the second drive while the first one is still away. Before the first one
    // restarts, back_at() is zero and nothing is early. Such a piece is made to fail, so a run
    // that is too hasty can't end with 0.
    const auto is_early = [&, clock = machine->traffic.clock()](const Passage& passage) {
      return simulator::scsi(0x3B)(passage) && passage.device == "sas-drive-2" &&
             clock->now() < machine->device("sas-drive").back_at();
    };
    machine->traffic.disturb(Fault::failed, is_early);
    const auto is_question = [&](const Passage& passage) {
      // A driver that refuses commands refuses INQUIRY (0x12) too. A drive that is merely starting
      // answers that one as usual, so only TEST UNIT READY is covered then.
      return is_test_unit_ready(passage) || (&before == &silence && simulator::scsi(0x12)(passage));
    };
    answer(machine, is_question, std::chrono::seconds(60), before);
    EXPECT_EQ(run({"--silent"}), 0) << output;
    EXPECT_EQ(running(machine, "sas-drive-2"), "MR02") << output;
  }
}

/// Then nobody can tell whether a drive is ready, and nobody waits for it.
TEST_F(MegaraidNeighbours, WaitForNoAnswerThatTheirControllerKeepsBack) {
  constexpr std::uint8_t wrong_state = 0x32;
  std::string healthy;
  // What the controller says to TEST UNIT READY in place of its drives: that all is well, a status
  // of its own, or a refusal by the driver. The first round is the healthy one, and the others are
  // measured against its output.
  for (const simulator::Answer& told :
       std::vector<simulator::Answer>{{}, {.status = wrong_state}, {.command_status = simulator::driver_refuses}}) {
    const Machine machine{"megaraid-controller", drive, drive};
    put_in_array(machine);
    machine->traffic.answer(is_test_unit_ready, told);
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 0) << output;
    // The limit is on the machine's own clock. A run that waited for a drive to become ready after
    // such answers would go beyond it.
    EXPECT_LT(machine->steady_now() - start, std::chrono::seconds(10));
    if (healthy.empty()) healthy = output;
    EXPECT_EQ(output, healthy);
  }
}

/// The first one never answers a question, though it is well.
TEST_F(MegaraidNeighbours, HaveTimeToStartThoughAnotherOneWasWaitedForInVain) {
  const Machine machine{"megaraid-controller", drive, drive};
  put_in_array(machine);
  // The first drive refuses both questions by which its return could be noticed, often enough to
  // last for the whole run. It still takes its image.
  const auto is_question = [](const Passage& passage) {
    return passage.device == "sas-drive" && (is_test_unit_ready(passage) || simulator::scsi(0x12)(passage));
  };
  machine->traffic.disturb(Fault::refused, is_question, 1000);
  // The second drive is still starting when its turn comes, and for 40 seconds it takes no image
  // pieces either. The time that was spent on the first one mustn't be taken from the time it is
  // given.
  const auto needs_medium = [](const Passage& passage) {
    return passage.device == "sas-drive-2" && (is_test_unit_ready(passage) || simulator::scsi(0x3B)(passage));
  };
  answer(machine, needs_medium, std::chrono::seconds(40), simulator::Answer::refusal(simulator::becoming_ready));
  EXPECT_EQ(run({"--silent"}), 0) << output;
  EXPECT_EQ(running(machine, "sas-drive") + running(machine, "sas-drive-2"), "MR02MR02") << output;
}

/// It changes over with the last piece of its image. Its controller sends it that once more, and hears of the reset, or
/// that it is busy.
TEST_F(MegaraidNeighbours, GoOnAfterADriveThatGotItsLastPieceTwice) {
  const simulator::Bytes image = simulator::firmware_image("sas-drive", "MR02", 100 * 1024);
  // 102400 % 32768 leaves the last 4096 bytes. The image's size must not be a multiple of 32768:
  // the span would be empty, and its size would match each passage that sends nothing. It refers
  // to the image, which therefore has to live as long.
  const std::span<const std::uint8_t> last = std::span(image).last(image.size() % 32768);
  for (const bool is_busy : {false, true}) {
    const Machine machine{"megaraid-controller", std::string(drive) + "attentions=1", drive};
    machine->traffic.answer(
        [&, is_sent = false](const Passage& passage) mutable {
          const bool is_end = passage.device == "sas-drive" && passage.sent == last.size();
          // Hands the piece to the drive directly, the first time only. If the matcher then
          // returns false, the regular passage reaches the drive as well, which makes it two. If
          // it returns true, the host hears status 0x08, busy, although the drive has the piece.
          if (is_end && !std::exchange(is_sent, true))
            machine->device("sas-drive").answer({.block = passage.block, .sent = last});
          return is_end && is_busy;
        },
        {.status = 0x08});
    EXPECT_EQ(run({"--silent"}), 0) << output;
    EXPECT_EQ(running(machine, "sas-drive-2"), "MR02") << output;
  }
}

/// Their controller goes on describing it from memory, and may answer in its place.
TEST_F(MegaraidNeighbours, GetNoFirmwareThatADriveInSilenceMayHaveDiedOf) {
  constexpr std::uint8_t wrong_state = 0x32, drive_refused = 0x2D;
  const struct {
    bool are_in_array;
    std::optional<simulator::Answer> always = {};  ///< what it says itself to TEST UNIT READY
  } cases[] = {{true}, {true, {{.status = wrong_state}}}, {false}, {false, simulator::Answer()}};
  // Each case is run twice: once with the commands to the drive simply held while it is away, and
  // once with the controller answering them with a status of its own. Neither may pass for a sign
  // of life.
  for (const auto& [are_in_array, always] : cases)
    for (const bool speaks_for_it : {false, true}) {
      const Machine machine{"megaraid-controller", std::string(drive) + "away=3600 while-away=held", drive, drive};
      if (are_in_array) put_in_array(machine);
      // From the drive's restart on this stays true, since an hour away is longer than the run
      // looks for it.
      const auto is_away = [&](const Passage& passage) {
        return passage.device == "sas-drive" && machine->device("sas-drive").back_at().count() != 0;
      };
      if (speaks_for_it) machine->traffic.answer(is_away, {.status = drive_refused});
      if (always) machine->traffic.answer(is_test_unit_ready, *always);
      EXPECT_EQ(run({"--silent"}), 6) << output;
      // The third drive is held back as well, and it doesn't matter whether the drives share an
      // array: the image may be what silenced the first one.
      EXPECT_EQ(running(machine, "sas-drive-2") + running(machine, "sas-drive-3"), "MR01MR01") << output;
    }
}

/// It answers for half a second more, as if nothing had happened. With a version that it had before, that tells
/// nothing.
TEST_F(MegaraidNeighbours, AreNotMisledByADriveThatRestartsLate) {
  for (const bool dies : {false, true})
    for (const bool is_rewritten : {false, true}) {
      const std::chrono::seconds away(dies ? 3600 : 60);
      const std::string line = "sas-drive model=MR900 firmware=" + std::string(is_rewritten ? "MR02" : "MR01");
      const Machine machine{"megaraid-controller",
                            line + " while-away=no-such-device away=" + std::to_string(away.count()), line + " away=1"};
      // back_at() minus the time away is the moment of the restart. If the drive restarts at
      // second 100 and is away for 60, it is back at 160, and it counts as late until 100.5.
      const auto is_late = [&, clock = machine->traffic.clock()] {
        const auto back = machine->device("sas-drive").back_at();
        return back.count() != 0 && clock->now() < back - away + std::chrono::milliseconds(500);
      };
      // Covers what the controller tells about the drive; the answer registered below covers what
      // is sent to the drive itself. Both have to play along, or the run would notice the restart
      // at once.
      machine->device<MegaraidController>("megaraid-controller").tells = [&](Megaraid_DriveInfo& info) {
        if (info.drive != 10 || !is_late()) return;
        info.state = 0x40;  // as a single drive
        // The late drive still shows its old version. When MR02 is written over MR02, old and new
        // look the same, so nothing is changed and the version can't serve as evidence.
        if (!is_rewritten) info.inquiry.revision[3] = '1';
      };
      machine->traffic.answer([&](const Passage& passage) { return passage.device == "sas-drive" && is_late(); }, {});
      SCOPED_TRACE(testing::Message() << dies << is_rewritten);
      EXPECT_EQ(run({"--silent", "--rewrite"}), dies ? 6 : 0) << output;
      // Asks whether the second drive has restarted and not which version it has, because in the
      // rewritten case it runs MR02 from the beginning.
      EXPECT_EQ(machine->device("sas-drive-2").back_at().count() != 0, !dies) << output;
    }
}

/// Of the second one at the latest nobody believes that it was pulled.
TEST_F(MegaraidNeighbours, GetNoFirmwareWhoseFirstPieceKills) {
  const Machine machine{"megaraid-controller", drive, drive, drive, drive};
  std::set<std::string> dead;
  machine->traffic.disturb(
      Fault::timed_out,
      [&](const Passage& passage) {
        // More than 1024 bytes can only be a piece of the image here. The drive is marked before
        // the set is asked, so the piece that kills it times out too, and so does everything sent
        // to that drive afterwards.
        if (passage.device.starts_with("sas-drive") && passage.sent > 1024) dead.insert(passage.device);
        return dead.contains(passage.device);
      },
      1'000'000);
  EXPECT_EQ(run({"--silent"}), 6) << output;
  // Four drives would take the image. Two may be lost before the run has to stop, and the others
  // never see a piece.
  EXPECT_EQ(dead.size(), 2) << output;
}

/// Its last answer got lost, so it is to get the image in another way, too.
TEST_F(MegaraidNeighbours, GetNoFirmwareThatADriveDiedOfWithoutAWord) {
  put_image(simulator::firmware_image("sata-drive", "MR02", 100 * 1024));
  const std::string line = "sata-drive model=MR900 firmware=MR01 away=3600 while-away=no-such-device";
  const Machine machine{"megaraid-controller", line, line};
  // Loses the answer to the last piece, 4096 bytes, which the drive has taken. Seen from the host
  // this looks like a failed transfer, and yet the drive is away with the new firmware.
  machine->traffic.disturb(Fault::unheard, [](const Passage& passage) { return passage.sent == 100 * 1024 % 32768; });
  EXPECT_EQ(run({"--silent"}), 6) << output;
  EXPECT_EQ(running(machine, "sata-drive-2"), "MR01") << output;
}

/// Only drives of its array wait for one that starts. The third one is in none.
TEST_F(MegaraidNeighbours, WaitOnceForADriveThatIsNotReady) {
  // For how long the first drive is away, the options of the run, and the version that the second
  // drive ends with. After 300 seconds the array goes on, after an hour it doesn't, unless the
  // user forces it.
  const struct {
    const char* away;
    std::vector<std::string> options;
    const char* next;
  } cases[] = {{"300", {"--silent"}, "MR02"},
               {"3600", {"--silent"}, "MR01"},
               {"3600", {"--silent", "--force-ignore-bad-dev-status"}, "MR02"}};
  for (const auto& [away, options, next] : cases) {
    const Machine machine{"megaraid-controller", std::string(drive) + "while-away=becoming-ready away=" + away, drive,
                          drive};
    machine->device<MegaraidController>("megaraid-controller").tells = [](Megaraid_DriveInfo& info) {
      // Drives are numbered from 10 here, so 10 and 11 are online members of an array, and 12
      // keeps its own state and doesn't have to wait.
      if (info.drive < 12) info.state = 0x18;  // online
    };
    EXPECT_EQ(run(options), 6) << output;
    EXPECT_NE(output.find("It isn't ready since"), output.npos) << output;
    EXPECT_EQ(running(machine, "sas-drive-2"), next) << output;
    EXPECT_EQ(running(machine, "sas-drive-3"), "MR02") << output;
    // The advice appears exactly when the second drive was held back. The comparison goes through
    // string_view because two const char pointers would be compared by address.
    EXPECT_EQ(output.find("Drive 0:252:0(MegaRAID 8i in Slot 1) isn't ready since its flash. Find out why before you "
                          "run this package again") != output.npos,
              std::string_view(next) == "MR01")
        << output;
  }
}

/// Whichever controller they hang on. The second one comes first.
TEST_F(MegaraidNeighbours, GetNoFirmwareThatADriveMayHaveDiedOf) {
  const std::string failed = "Its controller calls it FAILED now", bad = "Its controller calls it UNCONFIGURED_BAD now",
                    silent = "It hasn't answered since", for_ever = "away=3600 while-away=no-such-device";
  // The options in away belong to the drive on the second controller, which is flashed first. next
  // is the version that the two drives on the other controller end with. The last two cases differ
  // in nothing but the option that forces the flash.
  const struct {
    std::string kind, away, text;
    std::vector<std::string> options;
    std::string next;
  } cases[] = {
      {"sas-drive", "away=300 while-away=no-such-device", failed, {"--silent"}, "MR02"},
      {"sas-drive", for_ever, failed, {"--silent"}, "MR01"},
      {"sata-drive", for_ever, failed, {"--silent"}, "MR01"},
      {"nvme-drive", for_ever, silent, {"--silent"}, "MR01"},
      {"sas-drive", "away=0", bad, {"--silent"}, "MR01"},
      {"sas-drive", "away=0", bad, {"--silent", "--force-ignore-bad-dev-status"}, "MR02"},
  };
  for (const auto& [kind, away, text, options, next] : cases) {
    SCOPED_TRACE(kind + " " + away);
    put_image(simulator::firmware_image(kind, "MR02", 100 * 1024));
    const std::string line = kind + " model=MR900 firmware=MR01 on=megaraid-controller";
    // "-2" is appended to the end of the line, where it completes the controller's name:
    // on=megaraid-controller-2. The third drive thus hangs on the second controller, and its
    // options follow behind the space.
    const Machine machine{"megaraid-controller", "megaraid-controller", line, line, line + "-2 " + away};
    machine->device<MegaraidController>("megaraid-controller-2").tells = [&](Megaraid_DriveInfo& info) {
      // Once the drive shows MR02, its controller calls it bad. It answers and has the new
      // firmware, and still its state is reason enough to keep the image from the others.
      if (text == bad && info.inquiry.revision[3] == '2') info.state = 0x01;  // unconfigured, bad
    };
    const auto start = machine->steady_now();
    EXPECT_EQ(run(options), 6) << output;
    // Far less than the hour for which some of these drives are away: the run has to give up
    // waiting long before they return.
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(15));
    EXPECT_NE(output.find(text), output.npos) << output;
    for (const char* number : {"", "-2"}) EXPECT_EQ(running(machine, kind + number), next) << output;
    EXPECT_EQ(output.find("Drive 1:252:0(MegaRAID 8i in Slot 2) hasn't answered since its flash. Find out why") !=
                  output.npos,
              next == "MR01")
        << output;
  }
}

/// It took nothing of the image, so that can't be what it died of.
TEST_F(MegaraidNeighbours, AreFlashedAfterADriveThatWasPulledBefore) {
  const Machine machine{"megaraid-controller", drive, drive};
  bool is_pulled = false;
  machine->traffic.disturb(
      Fault::refused,
      [&](const Passage& passage) {
        // The first piece is refused and marks the drive as pulled, and from then on its
        // controller calls it failed. The order matters: the drive has to look well when it is
        // chosen, and it has to have taken nothing when it fails.
        const bool is_image = simulator::scsi(0x3B)(passage) && passage.device == "sas-drive";
        is_pulled = is_pulled || is_image;
        return is_image;
      },
      1000);
  machine->device<MegaraidController>("megaraid-controller").tells = [&](Megaraid_DriveInfo& info) {
    if (is_pulled && info.drive == 10) info.state = 0x11;  // failed
  };
  EXPECT_EQ(run({"--silent"}), 6) << output;
  // The counterpart to the tests in which a drive dies with the image: the run still ends with 6
  // for the first drive, but the second one gets its firmware.
  EXPECT_EQ(running(machine, "sas-drive-2"), "MR02") << output;
}

/// It holds each question for three minutes, and isn't asked about the drives that follow.
TEST_F(MegaraidNeighbours, DoNotHoldUpTheRunWhenTheirControllerDies) {
  const auto is_image = simulator::scsi(0x3B);
  const auto is_end = [](const Passage& passage) { return passage.sent == 100 * 1024 % 32768; };
  // The moments at which the controller dies: as it is to agree to the image, at the first piece,
  // and at the last one, which is recognised by its 4096 bytes.
  for (const simulator::Match& last :
       {simulator::megaraid(MegaraidCommand::prepare_drive_firmware), is_image, simulator::Match(is_end)}) {
    const Machine machine{"megaraid-controller", drive, drive, drive};
    bool is_dead = false, is_asked = false;
    machine->traffic.disturb(
        Fault::timed_out,
        [&](const Passage& passage) {
          is_dead = is_dead || last(passage);
          // Notes a question about a drive other than number 10, the first to be flashed, once the
          // controller is dead. Such a question would cost a whole timeout and could tell nothing.
          is_asked = is_asked || (is_dead && simulator::megaraid(MegaraidCommand::drive_info)(passage) &&
                                  passage.block.at(4) != 10);
          return is_dead;
        },
        100000);
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 6) << output;
    // At three minutes for each question that leaves room for about 13 of them, over all three
    // drives.
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(40));
    EXPECT_FALSE(is_asked);
  }
}

/// Neither controller tells a serial number. The second one comes first.
TEST_F(MegaraidNeighbours, GetTheirFirmwareWhenAnotherControllerDies) {
  const Machine machine{"megaraid-controller serial=\"\"", drive, "megaraid-controller serial=\"\"", drive};
  machine->traffic.disturb(
      Fault::timed_out,
      [is_dead = false](const Passage& passage) mutable {
        is_dead = is_dead || simulator::megaraid(MegaraidCommand::prepare_drive_firmware)(passage);
        return is_dead && passage.device.ends_with("-2");
      },
      100000);
  EXPECT_EQ(run({"--silent"}), 6) << output;
  // The two controllers can't be told apart by their serial numbers. If the run took them for one,
  // the death of the second would keep the firmware from the drive behind the first as well.
  EXPECT_EQ(running(machine, "sas-drive") + running(machine, "sas-drive-2"), "MR02MR01") << output;
}

/// Each has a volume of its own, and their controller is asked for all of them.
TEST_F(MegaraidNeighbours, AreAskedWithoutTheirVolumesWhetherTheyAreBack) {
  constexpr std::uint32_t all = 12;
  Megaraid_LogicalDriveList volumes{.count = all};
  std::string lines;
  for (std::uint8_t i = 0; i < all; ++i) {
    volumes.entries[i].target = i;
    lines += drive + std::string("away=10\n");
  }
  const Machine machine{"megaraid-controller", lines};
  put_in_array(machine);
  const simulator::Match lists_volumes = simulator::megaraid(MegaraidCommand::logical_drive_list);
  machine->traffic.answer(lists_volumes, {bytes_of(volumes)});
  machine->traffic.answer(simulator::megaraid(MegaraidCommand::logical_drive_info),
                          {bytes_of(Megaraid_LogicalDriveInfo{.state = 3})});
  EXPECT_EQ(run({"--silent"}), 0) << output;
  // At most 48 lists for twelve drives. Each drive is asked again and again until it is back from
  // its restart; if each of these questions listed the volumes too, the count would go far beyond
  // that.
  EXPECT_LE(std::ranges::count_if(machine->traffic.log(), lists_volumes), 4 * all);
}

/// It puts the image of each drive off for a while.
TEST_F(MegaraidNeighbours, WaitOnceForAControllerThatAgreesToNoImage) {
  constexpr std::uint8_t one_at_a_time = 0x40, wrong_parameter = 3;
  using std::chrono::seconds;
  // The answer to the command that prepares a flash, how long each drive's controller gives it,
  // and the last digit of each drive's version afterwards. "12211" means that the second and third
  // drive got the firmware and the others didn't. The fifth is put off for 100 seconds like the
  // third, but by then there is no patience left.
  const struct {
    std::string kind;
    std::uint8_t word;
    std::vector<seconds> times;
    // With 24 drives that are all put off for ever, the run has to end within 17 minutes, so it
    // can't wait for each of them in full.
    std::string versions;
    int most_minutes;
  } cases[] = {
      {"sata-drive", one_at_a_time, std::vector(24, endless), std::string(24, '1'), 17},
      {"sas-drive", one_at_a_time, {endless, seconds(10), seconds(100), endless, seconds(100)}, "12211", 20},
      {"sata-drive", wrong_parameter, {endless, seconds(1), endless}, "121", 1},
  };
  for (const auto& [kind, word, times, versions, most_minutes] : cases) {
    put_image(simulator::firmware_image(kind, "MR02", 100 * 1024));
    std::string lines;
    for (std::size_t i = 0; i < times.size(); ++i) lines += kind + " model=MR900 firmware=MR01\n";
    const Machine machine{"megaraid-controller", lines};
    for (std::size_t i = 0; i < times.size(); ++i) {
      // Captures the index by value, since the matcher is used long after this loop. Drives are
      // numbered from 10: for i = 2 it matches a command whose byte 4 is 12.
      const auto prepares = [i](const Passage& passage) {
        return simulator::megaraid(MegaraidCommand::prepare_drive_firmware)(passage) && passage.block[4] == 10 + i;
      };
      answer(machine, prepares, times[i], {.status = word});
    }
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 6) << output;
    EXPECT_LT(machine->steady_now() - start, std::chrono::minutes(most_minutes));
    // The code is printed in decimal, so 0x40 appears as 64.
    EXPECT_NE(output.find("PD FW download could not be started. Error code: " + std::to_string(word)), output.npos);
    std::string now;
    for (std::size_t i = 1; i <= times.size(); ++i)
      now += running(machine, kind + (i == 1 ? "" : "-" + std::to_string(i))).back();
    EXPECT_EQ(now, versions) << output;
  }
}

/// The run is told to end before the drive has taken anything.
TEST_F(MegaraidPackage, SendsNoImageAfterCtrlC) {
  constexpr std::uint8_t not_now = 0x40, busy = 0x08, nothing_unusual = 0;
  const simulator::Match prepares = simulator::megaraid(MegaraidCommand::prepare_drive_firmware);
  // moment is the command at which the user ends the run, and answer is the status the host then
  // gets. With 0 the command goes through as usual, so the run has to notice the end by itself,
  // even after a success.
  const struct {
    const Way& way;
    simulator::Match moment;
    std::uint8_t answer;
  } cases[] = {{ways[0], prepares, not_now},
               {ways[2], prepares, not_now},
               {ways[0], prepares, nothing_unusual},
               {ways[0], simulator::scsi(0x3B), busy},
               {ways[3], simulator::megaraid(MegaraidCommand::take_drive_offline), nothing_unusual}};
  for (const auto& [way, moment, answer] : cases) {
    // The image is a single piece. A drive that is busy for it has taken nothing, and the flash
    // can still be called off.
    put_image_for(way, 32768);
    const Machine machine{way.host()};
    machine->traffic.answer(
        [&, is_told = false](const Passage& passage) mutable {
          if (!moment(passage)) return false;
          // Ends the run at the first such command only; repeated ones are just answered.
          if (!std::exchange(is_told, true)) end_run();
          return answer != nothing_unusual;
        },
        {.status = answer});
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), 5) << way << output;
    EXPECT_LT(machine->steady_now() - start, std::chrono::seconds(10));
    EXPECT_NE(output.find("Canceling Flash of <Drive 0:252:0("), output.npos) << output;
    // A flash that was called off is no failed one, so no error of the download may be shown, even
    // where the controller had refused it.
    EXPECT_EQ(output.find("PD FW"), output.npos) << output;
    EXPECT_EQ(running(machine, way), "MR01");
    // In the last case the drive has just been taken offline when the run is told to end. It has
    // to be brought back before the run leaves.
    EXPECT_FALSE(machine->device<MegaraidController>("megaraid-controller").is_drive_offline);
  }
}

/// While its controller puts the image off.
TEST_F(MegaraidPackage, SendsNoImageToADriveThatChangesBeforeItsTurn) {
  put_image_for(ways[0]);
  constexpr std::uint16_t failed = 0x11;
  // The change that the drive goes through and how long it lasts. A failure that passes within 100
  // seconds is waited out. One that stays, or another serial number, which means another drive,
  // ends its flash.
  const struct {
    std::function<void(Megaraid_DriveInfo&)> event;
    int lasts;  ///< seconds
  } cases[] = {{[](auto& info) { info.state = failed; }, 100},
               {[](auto& info) { info.state = failed; }, 100000},
               {[](auto& info) { info.inquiry.serialNumber[0] = 'X'; }, 100000}};
  for (const auto& [event, lasts] : cases) {
    const Machine machine{ways[0].host()};
    constexpr std::uint8_t not_now = 0x40;
    std::optional<simulator::Clock::Time> begin;
    const auto clock = machine->traffic.clock();
    // Puts off the first request only and notes its time. Before that begin is empty, so the drive
    // looks well while it is chosen, and it changes during the wait.
    machine->traffic.answer(
        [&, is_first = true](const Passage& passage) mutable {
          if (!simulator::megaraid(MegaraidCommand::prepare_drive_firmware)(passage)) return false;
          if (is_first) begin = clock->now();
          return std::exchange(is_first, false);
        },
        {.status = not_now});
    machine->device<MegaraidController>("megaraid-controller").tells = [&](Megaraid_DriveInfo& info) {
      if (begin && clock->now() < *begin + std::chrono::seconds(lasts)) event(info);
    };
    const bool is_over = lasts == 100;
    EXPECT_EQ(run({"--silent"}), is_over ? 0 : 6) << output;
    // The status alone wouldn't show whether a piece was sent in vain, so the log is searched for
    // WRITE BUFFER (0x3B).
    EXPECT_EQ(std::ranges::any_of(machine->traffic.log(), simulator::scsi(0x3B)), is_over);
  }
}

/// Only a drive that has all of the image may be changing over when it isn't ready. One that is busy did nothing with
/// the piece, and behind a busy driver it never got it. Older drivers don't tell that a drive is busy.
TEST_F(MegaraidPackage, SendsAPieceAgainThatADriveIsNotReadyFor) {
  constexpr std::size_t pieces = 3;
  const Way &newer = ways[0], &older = ways[5];
  put_image_for(older, pieces * 32768);
  // takes_last_again tells whether the last piece may be repeated after that answer, and
  // may_hold_image whether the drive could have the whole image when the run gives up on it.
  const struct {
    const Way& way;
    simulator::Answer answer;
    bool takes_last_again, may_hold_image;
  } cases[] = {
      {older, simulator::Answer::refusal({0x06, 0x29, 0x00, {}}), true, false},
      {older, simulator::Answer::refusal(simulator::becoming_ready), false, true},
      {older, {.status = 0x08}, true, true},
      {newer, {.status = 0x08}, true, true},
      {newer, {.status = 0x28}, true, true},
      {older, {.command_status = simulator::try_again}, true, false}};  // a newer one is called thrice for each
  for (const auto& [way, answer, takes_last_again, may_hold_image] : cases)
    for (std::size_t piece = 0; piece < pieces; ++piece)
      for (const std::size_t times : {1, 10, 11}) {
        const Machine machine{way.host()};
        machine->traffic.answer(
            [=, sent = std::size_t{0}](const Passage& passage) mutable {
              // Counts image pieces from zero, and the second comparison sees the count after the
              // increment. With piece 1 and 10 times, number 0 goes through, numbers 1 to 10 get
              // the answer, and number 11 goes through again.
              return simulator::scsi(0x3B)(passage) && sent++ >= piece && sent <= piece + times;
            },
            answer);
        // Ten repetitions are allowed, so 10 refusals still end well and 11 don't. The last piece
        // is not repeated at all when the answer may mean that the drive is changing over.
        const bool is_last = piece + 1 == pieces, is_repeated = !is_last || takes_last_again,
                   is_taken = is_repeated && times < 11;
        SCOPED_TRACE(testing::Message() << int{answer.status} << ", piece " << piece << ", " << times << " times");
        EXPECT_EQ(run({"--silent"}), is_taken ? 0 : 6) << output;
        // For a flash that succeeds, three pieces and ten refusals make 13 passages. If the second
        // piece is refused 11 times, it is the one before it and 11 attempts: 12. A last piece
        // that isn't repeated leaves 2 + 1 = 3.
        EXPECT_EQ(std::ranges::count_if(machine->traffic.log(), simulator::scsi(0x3B)),
                  is_taken ? pieces + times : piece + (is_repeated ? 11 : 1));
        EXPECT_EQ(output.find("New firmware may be waiting") != output.npos, !is_taken && is_last && may_hold_image)
            << output;
      }
}

/// Whichever command it is that comes too early.
TEST_F(MegaraidPackage, FlashesAsQuietlyWhenADriverIsBusyForASecond) {
  for (const Way& way : {ways[0], ways[3], ways[5]}) {
    put_image_for(way, 65536);
    const auto run_with_busy = [&](std::size_t command) {
      const Machine machine{way.host()};
      // True for each command from that number on. The helper then limits this to one second after
      // the first of them, so the run meets exactly one busy second, at a place of the test's
      // choice.
      const auto is_late = [=, sent = std::size_t{0}](const Passage&) mutable { return sent++ >= command; };
      answer(machine, is_late, std::chrono::seconds(1), {.command_status = simulator::try_again});
      EXPECT_EQ(run({"--silent"}), 0) << way << output;
      return machine->traffic.log();
    };
    // npos is a number that is never reached, so this run is undisturbed. Its log gives the
    // commands to try, and its output is what the other runs have to match to the letter.
    const std::vector<Passage> log = run_with_busy(std::string::npos);
    const std::string healthy = output;
    for (std::size_t i = 0; i < log.size(); ++i) {
      run_with_busy(i);
      EXPECT_EQ(output, healthy) << log[i];
    }
  }
}

/// Its controller is busy or refuses as it is to take the drive offline, or to bring it back.
TEST_F(MegaraidPackage, LeavesNoNvmeDriveOffline) {
  const Way& way = ways[3];
  put_image_for(way);
  using std::chrono::seconds;
  const simulator::Answer busy{.command_status = simulator::try_again}, unknown_command{.status = 1};
  // The values are those of byte 4 of the command, which is the same for both directions: 0 brings
  // the drive online, 1 takes it offline. any isn't sent; it matches both.
  enum Word { online, offline, any };
  const struct {
    Word word;
    int successes;  ///< before it happens
    simulator::Answer answer;
    seconds time;
    int status;
    const char* version;
  } cases[] = {
      {offline, 0, busy, seconds(1), 0, "MR02"}, {offline, 1, busy, seconds(1), 0, "MR02"},
      {online, 0, busy, seconds(1), 0, "MR02"},  {online, 1, busy, seconds(100), 0, "MR02"},
      {online, 1, busy, endless, 6, "MR02"},     {any, 0, unknown_command, endless, 6, "MR01"},
  };
  for (const auto& [word, successes, told, time, status, version] : cases) {
    SCOPED_TRACE(testing::Message() << word << successes << ", " << time.count() << " s");
    const Machine machine{way.host()};
    // Lets as many matching commands through as successes says, and catches those after them. The
    // counter stands last in the condition, so other commands don't use it up.
    const auto is_it = [word = word, left = successes](const Passage& passage) mutable {
      return simulator::megaraid(MegaraidCommand::take_drive_offline)(passage) &&
             (word == any || passage.block[4] == word) && left-- <= 0;
    };
    answer(machine, is_it, time, told);
    const auto start = machine->steady_now();
    EXPECT_EQ(run({"--silent"}), status) << output;
    EXPECT_EQ(running(machine, way), version);
    // Only a controller that never brings the drive back may leave it offline. The firmware is on
    // it then, so the version is MR02, and the run has to say loudly that nobody can use the
    // drive.
    const bool stays_offline = word == online && time == endless;
    EXPECT_EQ(machine->device<MegaraidController>("megaraid-controller").is_drive_offline, stays_offline);
    EXPECT_EQ(output.find("is offline, and nobody can use it") != output.npos, stays_offline) << output;
    EXPECT_EQ(output.find("New firmware may be waiting"), output.npos) << output;
    EXPECT_TRUE(word == online || machine->steady_now() - start < seconds(15));
  }
}

/// Or the command itself. And the drive comes online only when it is back from its restart.
TEST_F(MegaraidPackage, AsksAnNvmeDriveForItsVersionWhenItsLastAnswerIsLost) {
  const Way& way = ways[3];
  put_image_for(way);
  for (const Fault fault : {Fault::unheard, Fault::timed_out}) {
    const Machine machine{way.host() + " away=60"};
    machine->traffic.disturb(fault, simulator::nvme(0x10));
    bool is_early = false;
    // This matcher only watches: it returns false for each command and so disturbs nothing. It
    // notes whether the drive was switched while it was still away.
    machine->traffic.disturb(Fault::failed, [&, clock = machine->traffic.clock()](const Passage& passage) {
      is_early = is_early || (simulator::megaraid(MegaraidCommand::take_drive_offline)(passage) &&
                              clock->now() < machine->device("nvme-drive").back_at());
      return false;
    });
    EXPECT_EQ(run({"--silent"}), 0) << output;
    EXPECT_EQ(output.find("failed"), output.npos) << output;
    // The order is checked for the lost answer alone. There the drive has taken the command and is
    // restarting, while the host knows nothing of it.
    EXPECT_TRUE(fault != Fault::unheard || !is_early);
  }
}

/// It was online when it was chosen.
TEST_F(MegaraidPackage, TellsWhenAnArrayHasLostADriveSinceItsFlash) {
  put_image_for(ways[0]);
  constexpr std::uint16_t online = 0x18, offline = 0x10, failed = 0x11, unconfigured = 0x00;
  // The drive's state before the flash, the state after it, how long that one lasts once the drive
  // is back, and the name that the remark has to give. Without a name there must be no remark.
  const struct {
    std::uint16_t before, afterwards;
    std::chrono::seconds time;
    const char* name;
  } cases[] = {{online, offline, endless, "OFFLINE"},
               {online, unconfigured, endless, "UNCONFIGURED_GOOD"},
               {online, offline, std::chrono::seconds(100), nullptr},
               {unconfigured, unconfigured, endless, nullptr},
               {failed, failed, endless, nullptr}};
  for (const auto& [before, afterwards, time, name] : cases) {
    const Machine machine{ways[0].host() + " away=1"};
    machine->device<MegaraidController>("megaraid-controller").tells =
        [&, clock = machine->traffic.clock(), is_chosen = false](Megaraid_DriveInfo& info) mutable {
          const auto back = machine->device("sas-drive").back_at();
          const bool is_away = back.count() != 0 && clock->now() < back + time;
          // The first question finds the drive online, whatever the case says. Later ones get
          // before, then afterwards from the restart until the time is over, and then before
          // again.
          info.state = !std::exchange(is_chosen, true) ? online : is_away ? afterwards : before;
        };
    SCOPED_TRACE(testing::Message() << before << ", " << afterwards << ", " << time.count() << " s");
    const auto start = machine->steady_now();
    // The second word has to be there in either case, so --silent is simply given twice when
    // nothing is to be forced.
    EXPECT_EQ(run({"--silent", before == failed ? "--force-ignore-bad-dev-status" : "--silent"}), 0) << output;
    const std::string remark = "Its controller calls it " + std::string(name ? name : "") + " now";
    EXPECT_EQ(output.find(name ? remark : "Its controller calls") != output.npos, name != nullptr) << output;
    // A drive that was in no array when its flash began has nothing to return to, so the run must
    // not wait for it to come online.
    EXPECT_TRUE(before == online || machine->steady_now() - start < std::chrono::seconds(15));
  }
}

/// The drive's state stands behind 184 bytes. It fails right after it was found.
TEST_F(MegaraidPackage, FlashesNoFailedDriveForAnAnswerThatIsCutShort) {
  put_image_for(ways[0]);
  // Cuts another one of the first six questions about a drive in each round, because the run asks
  // at several points, and none of them may take a state that didn't arrive for a good one.
  for (std::size_t cut = 0; cut < 6; ++cut) {
    const Machine machine{ways[0].host()};
    // Well in the first description, failed in those that follow, so the failure is there to be
    // seen before the image is sent.
    machine->device<MegaraidController>("megaraid-controller").tells = [is_found = false](auto& info) mutable {
      if (std::exchange(is_found, true)) info.state = 0x11;  // failed
    };
    machine->traffic.disturb(
        Fault::cut_short,
        [=, sent = std::size_t{0}](const Passage& passage) mutable {
          return simulator::megaraid(MegaraidCommand::drive_info)(passage) && sent++ == cut;
        },
        1, 184);
    EXPECT_EQ(run({"--silent"}), 6) << output;
    EXPECT_EQ(running(machine, ways[0]), "MR01");
  }
}

/// Whichever question fails once, or is answered in part, nobody notices it.
TEST_F(MegaraidPackage, FlashesAsQuietlyWhenAnAnswerIsLost) {
  constexpr std::uint16_t online = 0x18;
  // Questions for which a part of the answer may do. For them only the complete failure is tried,
  // not the shortened answers.
  const auto is_part_enough = [](const Passage& question) {
    return question.block.size() == 4 || simulator::megaraid(MegaraidCommand::controller_info)(question);
  };
  for (const Way& way : {ways[0], ways[3]}) {
    put_image_for(way, 32768);
    // Runs the package on a fresh machine and spoils one single passage, the one with the number
    // lost. npos spoils none. The returned log numbers the passages for the rounds that follow.
    const auto run_without = [&](std::size_t lost, Fault fault = Fault::failed, std::size_t left = 0) {
      const Machine machine{way.host()};
      machine->device<MegaraidController>("megaraid-controller").tells = [](auto& info) { info.state = online; };
      machine->traffic.answer(simulator::megaraid(MegaraidCommand::logical_drive_list),
                              {bytes_of(Megaraid_LogicalDriveList{.count = 1})});
      machine->traffic.answer(simulator::megaraid(MegaraidCommand::logical_drive_info),
                              {bytes_of(Megaraid_LogicalDriveInfo{.state = 3})});
      machine->traffic.disturb(
          fault, [=, sent = std::size_t{0}](const Passage&) mutable { return sent++ == lost; }, 1, left);
      EXPECT_EQ(run({"--silent"}), 0) << output;
      return machine->traffic.log();
    };
    const std::vector<Passage> log = run_without(std::string::npos);
    const std::string healthy = output;
    // Stops at the first command that wants no data back. The ones before it are questions that
    // can be repeated without harm.
    for (std::size_t i = 0; i < log.size() && log[i].wanted != 0; ++i) {  // until the flash itself begins
      run_without(i);
      EXPECT_EQ(output, healthy) << log[i];
      if (is_part_enough(log[i])) continue;
      // Four bytes hold little more than a beginning, while 32 and 72 cut the answers further on.
      // Each time the question has to be asked again, with no trace of it in the output.
      for (const std::size_t left : {4, 32, 72}) {
        run_without(i, Fault::cut_short, left);
        EXPECT_EQ(output, healthy) << log[i] << ", " << left << " bytes came";
      }
    }
  }
}

TEST_F(MegaraidPackage, NamesWhoseAnswerIsAlwaysCutShort) {
  // Here the question is cut each time, so repeating it is no help. Without the list of drives the
  // run can't know what it missed and ends with 7; with a single drive that can't be identified it
  // ends with 3.
  const struct {
    const Way& way;
    simulator::Match question;
    std::size_t left;
    int status;
    const char* who;
  } cases[] = {{ways[0], simulator::megaraid(MegaraidCommand::drive_list), 32, 7, "the MegaRAID controller 0"},
               {ways[3], simulator::nvme(0x06), 72, 3, "Drive 0:252:0(MegaRAID 8i in Slot 1)"}};
  for (const auto& [way, question, left, status, who] : cases) {
    const Machine machine{way.host()};
    machine->traffic.disturb(Fault::cut_short, question, 1000, left);
    EXPECT_EQ(run({"--silent"}), status) << output;
    EXPECT_NE(output.find("These didn't answer all that they were asked\n * " + std::string(who)), output.npos)
        << output;
  }
}

/// It isn't too old, and nobody knows what hangs behind it. One that is busy for some seconds is waited for.
TEST_F(MegaraidPackage, NamesADriverThatStaysBusy) {
  const struct {
    const Way& way;
    unsigned long question;
    const char* who;
  } cases[] = {{ways[0], static_cast<unsigned long>(MegaraidCallback::find_adapter), "the native MegaRAID driver"},
               {ways[3], static_cast<unsigned long>(MegaraidCallback::driver_abilities), "the native MegaRAID driver"},
               {ways[5], static_cast<unsigned long>(MegaraidIoctl::find_adapter), "the driver megaraid_sas"}};
  for (const auto& [way, question, who] : cases)
    for (const bool stays_busy : {false, true}) {
      put_image_for(way);
      const Machine machine{way.host()};
      // Five busy answers are outlasted by repeating the question. A thousand are not, and then
      // the run has to name the driver and end with 7.
      machine->traffic.disturb(Fault::busy, simulator::driver_ioctl(question), stays_busy ? 1000 : 5);
      EXPECT_EQ(run({"--silent"}), stays_busy ? 7 : 0) << output;
      const std::string gap = "These didn't answer all that they were asked\n * " + std::string(who);
      EXPECT_EQ(output.find(gap) != output.npos, stays_busy) << output;
      // A busy driver must not be mistaken for one that is too old for the question, which would
      // send the user after a useless update.
      EXPECT_EQ(log().find("update the driver"), std::string::npos);
    }
}

/// It changes over without a word.
TEST_F(MegaraidPackage, SendsNoSecondImageToADriveThatRunsTheFirst) {
  for (const Way& way : {ways[0], ways[2]})
    for (const char* while_away : {"refused", "no-such-device"}) {
      // The image is one piece, so counting the passages that send 32768 bytes counts the images
      // that were sent.
      put_image_for(way, 32768);
      const Machine machine{way.host() + " away=60 while-away=" + while_away};
      // The drive takes the image, but the answer is lost and the drive is gone for a minute. The
      // run has to wait and read the version before it may try again.
      machine->traffic.disturb(Fault::unheard, simulator::scsi(0x3B));
      EXPECT_EQ(run({"--silent"}), 0) << way << output;
      EXPECT_EQ(output.find("PD FW"), std::string::npos) << output;
      EXPECT_EQ(
          std::ranges::count_if(machine->traffic.log(), [](const Passage& passage) { return passage.sent == 32768; }),
          1)
          << way;
    }
}

/// The run says who doesn't answer, and which flash it doesn't know the end of.
TEST_F(MegaraidPackage, EndsThoughADriverNeverAnswers) {
  // A main with very little patience, because here a call never comes back and the run has to give
  // up by itself. It has to be started by call_package, as run takes no other main.
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.0005}).run(count, words);
  };
  // A silent controller is met once before the flash and once in the middle of it. In the second
  // case the two drives need different words: the first may have the firmware, and the second was
  // never started.
  const struct {
    simulator::Match silent;
    const char* message;
  } cases[] = {
      {simulator::megaraid(MegaraidCommand::drive_list),
       "Nothing was flashed: the MegaRAID controller 0 doesn't answer"},
      {simulator::scsi(0x3B),
       "The flash of Drive 0:252:0(MegaRAID 8i in Slot 1) isn't confirmed: the MegaRAID controller 0 stopped "
       "answering\n"
       "The flash of Drive 0:252:1(MegaRAID 8i in Slot 1) was not started: the MegaRAID controller 0 stopped "
       "answering\n"},
  };
  for (const auto& [silent, message] : cases) {
    const Machine machine{
        "megaraid-controller\nsas-drive model=MR900 firmware=MR01\nsas-drive model=MR900 firmware=MR01"};
    machine->traffic.disturb(Fault::unanswered, silent);
    EXPECT_EQ(call_package(impatient, folder.path(), {"--silent"}, output), 6) << output;
    EXPECT_NE(log().find(message), std::string::npos) << log();
  }
}

TEST_F(MegaraidPackage, SaysWhenNobodyConfirmsTheNewFirmware) {
  put_image_for(ways[0], 32768);
  const Machine machine{ways[0].host()};
  bool is_sent = false;
  machine->traffic.disturb(
      Fault::timed_out,
      [&](const Passage& passage) { return std::exchange(is_sent, is_sent || simulator::scsi(0x3B)(passage)); }, 1000);
  // The drive has the whole image but can't be asked for its version. That is neither success nor
  // failure, so the run asks for a reboot.
  EXPECT_EQ(run({"--silent"}), 1) << output;
  EXPECT_NE(output.find("Deferred flashing completed successfully and reboot required\n"
                        "It hasn't answered since, so the new firmware isn't confirmed"),
            std::string::npos)
      << output;
}

/// It took all of the image, and then it may not be sent it in another way.
TEST_F(MegaraidPackage, SaysThatFirmwareMayWaitInADriveThatFailsDuringItsFlash) {
  const Way& sata = ways[2];
  put_image_for(sata, 32768);
  const Machine machine{sata.host()};
  // The fault also serves as the moment of the failure: as the image is sent, the controller
  // begins to call the drive failed, and the answer gets lost. The drive may have taken it
  // nevertheless, which the message has to admit.
  machine->traffic.disturb(Fault::unheard, [&](const Passage& passage) {
    if (!simulator::scsi(0x3B)(passage)) return false;
    machine->device<MegaraidController>("megaraid-controller").tells = [](Megaraid_DriveInfo& info) {
      info.state = 0x11;  // failed
    };
    return true;
  });
  EXPECT_EQ(run({"--silent"}), 6) << output;
  EXPECT_NE(output.find("New firmware may be waiting all the same"), std::string::npos) << output;
}

// Combines a setup with a fault. Each test breaks single commands of a run and compares what the
// run claims with what the drive holds.
class MegaraidFaults : public MegaraidPackage, public testing::WithParamInterface<std::tuple<Way, Fault>> {
 protected:
  /// Of the commands like this one those from that number on go wrong, so many times.
  void run_with_fault(const Passage& command, std::size_t from, unsigned times);
};

// Does a whole life of a drive on a fresh machine: a run with the fault, a reboot, and runs
// without it. The first has to be honest about its result, and the last has to bring the new
// firmware whatever happened before.
void MegaraidFaults::run_with_fault(const Passage& command, std::size_t from, unsigned times) {
  const auto& [way, fault] = GetParam();
  const Machine machine{way.host()};
  std::size_t sent = 0;
  bool is_over = false;
  machine->traffic.disturb(
      fault, [&](const Passage& passage) { return sent++ >= from && !is_over && passage.block == command.block; },
      times);
  const int status = run({"--silent"});
  // Ends the fault for the later runs on this machine, even when it has times left.
  is_over = true;
  std::ostringstream text;
  text << command << "\nfrom " << from << " on, " << times << " times, status " << status << ", runs "
       << running(machine, way) << "\n"
       << output;
  SCOPED_TRACE(text.str());
  // 2 would mean that the drive had the firmware already, and it started with MR01.
  EXPECT_NE(status, 2);
  EXPECT_TRUE(status != 0 || running(machine, way) == "MR02");
  // The drive may stay offline only if the broken command is the switch itself, and if it failed
  // again and again or was ignored without an error. In the other cases the run has to have
  // brought it back.
  const bool is_deaf = times != 1 || fault == Fault::ignored,
             is_switch = simulator::megaraid(MegaraidCommand::take_drive_offline)(command);
  // A reference into the simulated controller: it shows the state after each later run, and the
  // test sets it to bring the drive back.
  bool& is_offline = machine->device<MegaraidController>("megaraid-controller").is_drive_offline;
  EXPECT_TRUE((is_deaf && is_switch) || !is_offline);
  // Has to be worked out before the reboot, which may install waiting firmware, and before the
  // next run replaces the output. If the run gave no hint of the new firmware, the drive has to
  // come out of the reboot with MR01.
  const bool is_told = status < 2 || running(machine, way) == "MR02" ||
                       output.find("New firmware may be waiting all the same") != std::string::npos;
  machine->reboot();
  EXPECT_TRUE(is_told || running(machine, way) == "MR01") << "the reboot installed what failed";
  if (is_offline) {
    // A later run must report the drive and leave it offline. It ends with 2 if the firmware is on
    // it already and with 6 if it would still need a flash.
    EXPECT_EQ(run({"--silent"}), running(machine, way) == "MR02" ? 2 : 6) << output;
    EXPECT_NE(output.find("Drive 0:252:0(MegaRAID 8i in Slot 1) is offline, and nobody can use it"), std::string::npos)
        << output;
    EXPECT_TRUE(is_offline) << "there may be old data on it";
    is_offline = false;
  }
  // 0, 1 and 2 are all fine here: flashed, flashed but waiting for a reboot, or up to date
  // already. The reboot that follows makes them equal.
  EXPECT_LT(run({"--silent"}), 3) << output;
  machine->reboot();
  EXPECT_EQ(running(machine, way), "MR02");
}

TEST_P(MegaraidFaults, ClaimNothingThatTheDriveDoesNotHold) {
  const auto& [way, fault] = GetParam();
  put_image_for(way);
  const Machine machine{way.host()};
  EXPECT_EQ(run({"--silent"}), way.at_once ? 0 : 1) << output;
  const std::vector<Passage> log = machine->traffic.log();
  // Each command of the healthy run is broken in turn, once and then for good. A single failure
  // tries the repetition, a lasting one the way the run gives up.
  for (std::size_t i = 0; i < log.size(); ++i) {
    run_with_fault(log[i], i, 1);
    run_with_fault(log[i], i, 100000);
  }
}

// Five setups and eight faults make 40 tests, each with two runs or more for each command in the
// log. A further setup is expensive, so these are the ones that differ most in driver, kind of
// drive and time of activation.
INSTANTIATE_TEST_SUITE_P(Way, MegaraidFaults,
                         testing::Combine(testing::Values(ways[0], ways[1], ways[2], ways[3], ways[5]),
                                          testing::Values(Fault::refused, Fault::timed_out, Fault::failed, Fault::busy,
                                                          Fault::cut_short, Fault::nonsense, Fault::ignored,
                                                          Fault::unheard)));

TEST_F(MegaraidPackage, GoesOnBehindAControllerOrDriveThatDoesNotAnswer) {
  const Way& way = ways[0];
  put_image_for(way);
  const Machine machine{"megaraid-controller\nsas-drive model=MR900 firmware=MR01", way.host()};
  // Narrows a matcher to the first controller, so the second stays well. The question is copied
  // into the result, because the parameter is only a reference.
  const auto on_first = [](const simulator::Match& question) {
    return [=](const Passage& passage) { return passage.device == "megaraid-controller" && question(passage); };
  };
  // Two failures are enough for the inventory to show UNKNOWN, and the drive is listed
  // nevertheless.
  machine->traffic.disturb(Fault::failed, on_first(simulator::megaraid(MegaraidCommand::drive_info)), 2);
  EXPECT_EQ(run({"--inventory"}), 3) << output;
  EXPECT_NE(output.find("| UNKNOWN "), output.npos) << output;
  // Now the first controller doesn't describe itself for the whole run. The drive behind the
  // second one has to get its firmware all the same, and the output has to name the controller
  // that kept silent.
  machine->traffic.disturb(Fault::failed, on_first(simulator::megaraid(MegaraidCommand::controller_info)), 1000);
  EXPECT_EQ(run({"--silent"}), 0) << output;
  EXPECT_EQ(machine->device("sas-drive-2").declaration().get("firmware", ""), "MR02");
  EXPECT_NE(output.find(" * the MegaRAID controller "), output.npos) << output;
}

}  // namespace
