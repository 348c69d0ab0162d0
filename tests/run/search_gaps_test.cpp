// Whole runs in which a question stays open that the search for devices can't do without.
#include "base/search_gaps.hpp"

#include "simulator/device_node.hpp"
#include "simulator/marvell_tool.hpp"
#include "simulator/nvme_driver.hpp"
#include "tests/run/drive_package.hpp"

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
  for (const auto& [command, question] : asked) {
    SCOPED_TRACE(question->name + (" of " + command.device) + testing::PrintToString(command.beginning));
    const Machine machine{GetParam().host};
    machine->traffic.disturb(Fault::failed, command);
    EXPECT_EQ(run({"--silent"}), flashed) << output;
    EXPECT_EQ(firmware(machine), result) << output;
    EXPECT_FALSE(tells()) << output;
  }
  const Machine up_to_date{GetParam().host};
  EXPECT_EQ(run({"--silent"}), flashed) << output;
  up_to_date->reboot();
  EXPECT_EQ(run({"--silent"}), 2) << output;
  EXPECT_FALSE(tells()) << output;
  for (const auto& [command, question] : asked) {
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

}  // namespace
