// Whole runs in which another device sits in the place of the chosen one, or it has failed, from a command on.
#include "simulator/marvell_tool.hpp"
#include "tests/run/ways_to_flash.hpp"

namespace {

using simulator::Passage;

struct Road {
  std::string package, host, device;

  friend std::ostream& operator<<(std::ostream& stream, const Road& road) { return stream << road.host; }
};

class ExchangedDevice : public DrivePackage, public testing::WithParamInterface<Road> {
 protected:
  ExchangedDevice() : DrivePackage(GetParam().package) {}

  /// Whether the command brings firmware to the device, or prepares for it.
  static bool is_flash(const Passage& passage) {
    using namespace simulator;
    return bmic(0x36)(passage) || scsi(0x3B)(passage) || ata(0x92)(passage) || simulator::nvme(0x11)(passage) ||
           megaraid(MegaraidCommand::prepare_drive_firmware)(passage) ||
           megaraid(MegaraidCommand::take_drive_offline)(passage) || tool_call("flash -o pd -i 1 -f")(passage);
  }
  /// Whether the answer tells who the device is. Shorter inquiry data are asked for the maker only.
  static bool is_look(const Passage& passage) {
    using namespace simulator;
    return bmic(0x15)(passage) || (scsi(0x12)(passage) && passage.wanted == 96) || simulator::nvme(0x06)(passage) ||
           megaraid(MegaraidCommand::drive_info)(passage) || tool_call("info -o pd -i 1")(passage);
  }
};

TEST_P(ExchangedDevice, GetsNothing) {
  const Road& road = GetParam();
  std::size_t last_look = 0;
  {
    const Machine machine{road.host};
    run({"--silent"});
    const std::vector<Passage> log = machine->traffic.log();
    const auto flash = std::ranges::find_if(log, is_flash);
    ASSERT_NE(flash, log.end()) << output;
    for (auto passage = log.begin(); passage != flash; ++passage)
      if (is_look(*passage)) last_look = static_cast<std::size_t>(passage - log.begin());
  }
  for (std::size_t i = 0; i <= last_look; ++i) {
    const Machine machine{road.host};
    machine->traffic.disturb(simulator::Fault::refused, [&, sent = std::size_t{0}](const Passage&) mutable {
      if (sent++ == i) machine->device(road.device).replace("OTHER", "OTHER");
      return false;
    });
    const int status = run({"--silent"});
    const std::vector<Passage> log = machine->traffic.log();
    EXPECT_TRUE(std::ranges::none_of(log, is_flash)) << log.at(i) << "\n" << status << output;
  }
}

std::vector<Road> roads() {
  std::vector<Road> all = {{"marvell-drive", "marvell-drive", "marvell-drive"}};
  for (const Way& way : ways)
    all.push_back({way.kind(), way.controller + ("\n" + std::string(way.device)), way.kind()});
  for (const char* drive : {"sas-drive", "sata-drive", "nvme-drive on=megaraid-controller"}) {
    const std::string kind = std::string(drive).substr(0, std::string_view(drive).find(' '));
    all.push_back(
        {"megaraid-drive", "megaraid-controller\n" + std::string(drive) + " model=MR900 firmware=MR01", kind});
  }
  return all;
}

INSTANTIATE_TEST_SUITE_P(Road, ExchangedDevice, testing::ValuesIn(roads()));

}  // namespace
