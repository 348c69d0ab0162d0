// Whole runs in which a question stays open that the search for devices can't do without.
#include "base/search_gaps.hpp"

#include "engine/hal/system_interface.hpp"
#include "simulator/device_node.hpp"
#include "simulator/marvell_tool.hpp"
#include "simulator/nvme_driver.hpp"
#include "tests/run/drive_package.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using simulator::Fault;
using simulator::Match;
using simulator::Passage;

constexpr const char* line = "Not all that hangs on them is found";

struct Question {
  const char* name;
  Match match;
  unsigned hides;  ///< what the search misses without an answer
};

Match any_of(std::initializer_list<std::uint8_t> opcodes) {
  return [opcodes = std::vector(opcodes)](const Passage& passage) {
    return std::ranges::any_of(opcodes, [&](std::uint8_t opcode) { return simulator::bmic(opcode)(passage); });
  };
}

bool is_for_expander(const Passage& passage) {
  return passage.device.starts_with("expander") && passage.block.at(0) == 0x40;
}
/// Once a drive is found, it is asked for more of its answer: then it is seen, and fails by itself.
bool is_first_inquiry(const Passage& passage) {
  return simulator::scsi(0x12)(passage) && passage.block.at(1) == 0 && passage.wanted != 95;
}
bool is_about_nvme_drive(const Passage& passage) { return simulator::nvme(0x06)(passage) && passage.block.at(40) == 1; }

Match adapter(CsmiIoctl question) { return simulator::driver_ioctl(static_cast<unsigned long>(question)); }

constexpr unsigned behind_adapter = unseen::sas_and_sata_drives | unseen::processors;
const Question questions[] = {
    {"a controller", any_of({0x11, 0x66, 0xC1, 0x64, 0x70, 0x72, 0x12, 0x50}), unseen::all},
    {"a box", any_of({0x65}), unseen::drives | unseen::processors},
    {"a controller's devices", simulator::scsi(0xC3), unseen::drives | unseen::processors},
    {"one of them", any_of({0x15}), unseen::only_itself},
    {"what hangs on an adapter", adapter(CsmiIoctl::phy_info), behind_adapter},
    {"an expander", is_for_expander, behind_adapter},
    {"an adapter", adapter(CsmiIoctl::controller_configuration), unseen::only_itself},
    {"a device", is_first_inquiry, unseen::only_itself},
    {"an NVMe drive", is_about_nvme_drive, unseen::only_itself},
    {"a MegaRAID controller", simulator::megaraid(MegaraidCommand::controller_info), unseen::direct_drives},
    {"its drives", simulator::megaraid(MegaraidCommand::drive_list), unseen::direct_drives},
    {"one of them", simulator::megaraid(MegaraidCommand::drive_info), unseen::only_itself},
    {"a boot controller", simulator::tool_call("adapter"), unseen::direct_drives},
    {"one of its drives", simulator::tool_call("info -o pd -i"), unseen::only_itself},
    {"its drives", simulator::tool_call("info -o pd"), unseen::direct_drives},
};

struct Case {
  const char* package;
  unsigned kind;
  std::string host;

  friend std::ostream& operator<<(std::ostream& stream, const Case& one) {
    return stream << one.package << " on " << one.host.substr(0, one.host.find('\n'));
  }
};

class Search : public DrivePackage, public testing::WithParamInterface<Case> {
 protected:
  Search() : DrivePackage(GetParam().package) {}

  /// What the devices run now and after a reboot.
  static std::string firmware(const Machine& machine) {
    std::string text;
    for (const std::string kind : {GetParam().package, "sas-drive"})
      for (const char* number : {"", "-2", "-3"}) {
        try {
          const simulator::Declaration& declaration = machine->device(kind + number).declaration();
          for (const char* setting : {"firmware", "pending", "queued"}) text += declaration.get(setting, "-") + " ";
        } catch (const std::exception&) {  // there are no more
        }
      }
    return text;
  }

  bool tells() const { return output.find(line) != output.npos; }
};

/// The commands that ask the same of the same device have the same beginning.
struct Command {
  std::string device;
  simulator::Bytes beginning;

  explicit Command(const Passage& passage) : device(passage.device), beginning(passage.block) {
    if (device != "mnv_cli") beginning.resize(std::min<std::size_t>(7, beginning.size()));
  }
  auto operator<=>(const Command&) const = default;
  bool operator()(const Passage& passage) const { return Command(passage) == *this; }
};

/// Of each package's devices, and of what they hang on: whichever question fails once, the run does all that it would
/// have done. With one that always fails it says so, and no longer that all is up to date.
TEST_P(Search, MissesNoDeviceInSilence) {
  const Machine healthy{GetParam().host};
  const int flashed = run({"--silent"});
  EXPECT_LT(flashed, 2) << output;
  EXPECT_FALSE(tells()) << output;
  const std::string result = firmware(healthy);
  std::map<Command, const Question*> asked;
  for (const Passage& passage : healthy->traffic.log())
    for (const Question& question : questions)
      if (question.match(passage)) asked.emplace(Command(passage), &question);
  EXPECT_GT(asked.size(), 1);
  constexpr Fault faults[] = {Fault::failed, Fault::refused, Fault::not_ready, Fault::busy};
  for (std::size_t number = 0; const auto& [command, question] : asked) {
    SCOPED_TRACE(question->name + (" of " + command.device) + testing::PrintToString(command.beginning));
    const Machine machine{GetParam().host};
    machine->traffic.disturb(faults[number++ % std::size(faults)], command);  // each way comes about with some question
    EXPECT_EQ(run({"--silent"}), flashed) << output;
    EXPECT_EQ(firmware(machine), result) << output;
    EXPECT_FALSE(tells()) << output;
  }
  const Machine up_to_date{GetParam().host};
  EXPECT_EQ(run({"--silent"}), flashed) << output;
  up_to_date->reboot();
  const auto before = std::ssize(up_to_date->traffic.log());
  EXPECT_EQ(run({"--silent"}), 2) << output;
  EXPECT_FALSE(tells()) << output;
  const std::vector<Passage> log = up_to_date->traffic.log();
  for (const auto& [command, question] : asked) {
    if (std::none_of(log.begin() + before, log.end(), command)) continue;  // it is put before a flash
    SCOPED_TRACE(question->name + (" of " + command.device) + testing::PrintToString(command.beginning));
    const auto is_silent = std::make_shared<bool>(true);
    up_to_date->traffic.disturb(
        Fault::failed, [=](const Passage& passage) { return *is_silent && command(passage); }, 100000);
    const int status = run({"--silent"});
    *is_silent = false;
    EXPECT_EQ(status == 7, (question->hides & GetParam().kind) != 0) << status << output;
    EXPECT_TRUE(tells()) << output;
  }
}

const Case cases[] = {
    {"controller", unseen::controllers, "controller firmware=5.00\ncontroller firmware=5.00"},
    {"sas-drive", unseen::sas_and_sata_drives, "controller\nenclosure\nsas-drive\nsas-drive\nlogical-drive drives=2"},
    {"sas-drive", unseen::sas_and_sata_drives, "controller mode=hba\nsas-drive\nsas-drive"},
    {"sas-drive", unseen::sas_and_sata_drives, "controller driver=aacraid\nsas-drive\nsas-drive"},
    {"sata-drive", unseen::sas_and_sata_drives, "host-bus-adapter\nexpander\nsata-drive\nsata-drive"},
    {"enclosure-processor", unseen::processors,
     "controller\nenclosure\nenclosure-processor\nenclosure\nenclosure-processor"},
    {"enclosure-processor", unseen::processors,
     "host-bus-adapter\nexpander\nenclosure-processor\nhost-bus-adapter\nexpander\nenclosure-processor"},
    {"nvme-drive", unseen::nvme_drives, "nvme-drive\nnvme-drive"},
    {"megaraid-drive", unseen::direct_drives,
     "megaraid-controller\nsas-drive model=MR900 firmware=MR01\n"
     "megaraid-controller driver=legacy\nsas-drive model=MR900 firmware=MR01"},
    {"marvell-drive", unseen::direct_drives, "marvell-drive\nmarvell-drive"},
};
INSTANTIATE_TEST_SUITE_P(Case, Search, testing::ValuesIn(cases));

class SasPackage : public DrivePackage {
 protected:
  /// How often the command was sent in the run.
  auto sent(const Machine& machine, const Match& match) const {
    return std::ranges::count_if(machine->traffic.log(), match);
  }
};

/// Whatever else a device doesn't know hides nothing.
TEST_F(SasPackage, AlarmsNobodyForWhatDevicesDoNotKnow) {
  const char* const hosts[] = {"# nothing", "controller\nenclosure\nsas-drive firmware=SA02\nlogical-drive drives=1",
                               "host-bus-adapter\nexpander\nsas-drive firmware=SA02\nenclosure-processor",
                               "nvme-drive\nmegaraid-controller\nsas-drive\nmarvell-drive"};
  for (const char* host : hosts) {
    const Machine machine{host};
    const auto is_detail = [](const Passage& passage) {
      const bool is_inquiry = simulator::scsi(0x12)(passage) && passage.block.at(1) == 0;
      return !is_inquiry && std::ranges::none_of(questions, [&](const Question& each) { return each.match(passage); });
    };
    machine->traffic.answer(is_detail, simulator::Answer::refusal(simulator::invalid_opcode));
    EXPECT_LT(run({"--silent"}), 4) << output;
    EXPECT_EQ(output.find(line), output.npos) << output;
  }
}

/// A controller refuses the question for a number that nothing has, and each does so in its own way.
TEST_F(SasPackage, MissesNothingBehindARefusedNumberWhereAllAreFound) {
  using simulator::Answer;
  const Answer refused_by_driver{.data = simulator::Bytes(8192), .command_status = 4};
  const struct {
    Answer answer;
    bool is_gap;
    int status;
  } refusals[] = {{Answer::refusal(simulator::invalid_field), true, 2},
                  {Answer::refusal(simulator::invalid_data), true, 2},
                  {refused_by_driver, true, 2},
                  {Answer::refusal(simulator::hardware_error), true, 7},
                  {Answer::refusal(simulator::invalid_data), false, 7},
                  {refused_by_driver, false, 7}};
  for (const std::uint8_t question : std::initializer_list<std::uint8_t>{told::drive_configuration, 0x65})
    for (const auto& [answer, is_gap, status] : refusals) {
      const Machine machine{"controller\nenclosure\nenclosure\nsas-drive firmware=SA02\nsas-drive firmware=SA02",
                            "logical-drive drives=1\nlogical-drive drives=2"};
      if (is_gap) {
        told::identity(machine->device<simulator::KestroArray>("controller")).bEnclosureCount = 0xFF;  // one less
        auto& drive = machine->device<simulator::LogicalDrive>("logical-drive");
        auto deleted = drive.configuration();
        deleted.wAssignedDrives = 0;
        drive.configure(deleted);
      }
      machine->traffic.answer(
          [=](const Passage& passage) {
            return simulator::bmic(question)(passage) && passage.block.at(1) == 0 && passage.block.at(5) == 0;
          },
          answer);
      EXPECT_EQ(run({"--silent"}), status) << int{question} << output;
    }
}

TEST_F(SasPackage, CountsWhatItMissedOnlyWhereItChoseByItself) {
  const std::string file = folder / "devices.xml";
  const Machine machine{"controller\nsas-drive firmware=SA02\ncontroller\nsas-drive firmware=SA02"};
  EXPECT_EQ(run({"--discovery", file}), 3) << output;
  machine->traffic.disturb(
      Fault::failed, [](const Passage& passage) { return passage.device == "controller"; }, 100000);
  const std::pair<std::vector<std::string>, int> calls[] = {{{"--silent"}, 7},
                                                            {{"--silent", "--force-ignore-bad-dev-status"}, 2},
                                                            {{"--inventory"}, 3},
                                                            {{"--discovery", folder / "gaps.xml"}, 3},
                                                            {{"--usexml", file}, 6}};
  for (const auto& [words, status] : calls) {
    EXPECT_EQ(run(words), status) << output;
    const std::size_t told = output.find(line);
    EXPECT_TRUE(told != output.npos) << output;
  }
}

/// Then it isn't asked for its drives.
TEST_F(SasPackage, MissesTheDrivesOfAControllerThatActivatesFirmware) {
  for (const std::uint8_t status : std::initializer_list<std::uint8_t>{0x01, 0x42, 0xFF}) {
    const Machine machine{"controller\nsas-drive firmware=SA02"};
    auto& controller = machine->device<simulator::KestroArray>("controller");
    told::add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA>(controller, {.bOFASupport = 3});
    controller.tells<payload::OFA_INITIATE_STATUS_DATA>(told::activation, 3).bCurrentStatus = status;
    const bool is_active = status != 0xFF;
    EXPECT_EQ(run({"--silent"}), is_active ? 7 : 2) << output;
    EXPECT_EQ(output.find(line) != output.npos, is_active) << output;
  }
}

/// It says that it numbers thousands of logical drives, and has made 255.
TEST_F(SasPackage, AsksAgainHowManyLogicalDrivesThereAre) {
  const Machine machine{"controller\nsas-drive\nlogical-drive drives=1"};
  machine->traffic.disturb(Fault::nonsense, simulator::bmic(0x11));
  run({"--inventory"});
  EXPECT_LT(sent(machine, simulator::bmic(0x50)), 400) << output;
}

/// What a drive can do is asked again, and one that doesn't tell isn't unable.
TEST_F(SasPackage, AsksADriveAgainWhatItCanDo) {
  const auto abilities = [](const Passage& passage) {
    const bool is_page = simulator::scsi(0x12)(passage) && passage.block.at(1) == 1 && passage.block.at(2) == 0xD0;
    return passage.device == "sas-drive" && (is_page || simulator::scsi(0x5A)(passage));
  };
  // The update manager's runs needn't know it.
  for (const auto& [times, status] : {std::pair{1u, 0}, {100000u, SystemInterface::isOnline() ? 7 : 0}}) {
    const Machine machine{"host-bus-adapter\nsas-drive\nsas-drive"};
    machine->traffic.disturb(Fault::failed, abilities, times);
    EXPECT_EQ(run({"--silent"}), status) << output;
    EXPECT_EQ(output.find(" doesn't answer") != output.npos, status == 7) << output;
  }
}

TEST(SearchGaps, NameNodesThatMayNotBeOpened) {
  search_gaps::forget();
  search_gaps::add_unopened("/dev/mpt2ctl:0", ENOENT, unseen::drives);
  search_gaps::add_unopened("/dev/mpt2ctl:1", EACCES, unseen::drives);
  const auto gaps = search_gaps::all();
  ASSERT_EQ(gaps.size(), 1);
  EXPECT_EQ(gaps[0].who + ": " + gaps[0].why,
            "/dev/mpt2ctl:1: it can't be opened: Permission denied. This package needs root");
  search_gaps::forget();
}

}  // namespace
