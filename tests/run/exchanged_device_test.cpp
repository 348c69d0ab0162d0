// Whole runs in which another device sits in the place of the chosen one, or it has failed, from a command on.
#include "simulator/marvell_tool.hpp"
#include "simulator/megaraid_controller.hpp"
#include "tests/run/ways_to_flash.hpp"

namespace {

using simulator::Passage;

// The sample package to run, the description of the simulated host, and the name under which the
// simulator finds the device that is exchanged or fails.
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
    // The same command with another value in byte 5 doesn't count as the start of a flash.
    const bool pauses_hotplug = bmic(0x98)(passage) && passage.block.at(5) == 1;
    const bool is_large_scsi_command = bmic(0x68)(passage) && passage.sent > 4096;
    return pauses_hotplug || is_large_scsi_command || bmic(0x36)(passage) || scsi(0x3B)(passage) ||
           ata(0x92)(passage) || simulator::nvme(0x11)(passage) ||
           megaraid(MegaraidCommand::prepare_drive_firmware)(passage) ||
           megaraid(MegaraidCommand::take_drive_offline)(passage) || tool_call("flash -o pd -i 1 -f")(passage);
  }
  /// Whether the answer tells how the device is, or else who it is. Shorter inquiry data are asked for the maker only.
  static bool tells_state(const Passage& passage) {
    return simulator::bmic(0x15)(passage) || simulator::megaraid(MegaraidCommand::drive_info)(passage);
  }
  // Whatever tells the state counts here too, so the last look at the identity is never earlier
  // than the last look at the state. The order of the events below relies on it.
  static bool tells_identity(const Passage& passage) {
    using namespace simulator;
    return tells_state(passage) || (scsi(0x12)(passage) && passage.wanted == 96) ||
           (simulator::nvme(0x06)(passage) && passage.block.at(40) == 1) || tool_call("info -o pd -i 1")(passage);
  }
};

void exchange(const Machine& machine, const Road& road) { machine->device(road.device).replace("OTHER", "OTHER"); }

/// Its controller says so. Adapters tell nothing of their devices.
void fail(const Machine& machine, const Road& road) {
  // Behind a MegaRAID controller the answer about a drive is altered at the controller, elsewhere
  // at the device itself.
  if (!road.host.starts_with("megaraid"))
    machine->device(road.device).tells = [](payload::PHYSICAL_DRIVE_STATUS& status) { status.bDeviceFlags = 0; };
  else
    machine->device<simulator::MegaraidController>("megaraid-controller").tells = [](Megaraid_DriveInfo& info) {
      info.state = 0x11;
    };
}

// A healthy run shows which commands come before the first one that flashes. Then the run is
// repeated once for each of them, with the event happening at that command, and nothing may be
// flashed.
TEST_P(ExchangedDevice, GetsNothing) {
  const Road& road = GetParam();
  std::vector<Passage> before;  // its flash
  {
    const Machine machine{road.host};
    run({"--silent"});
    const std::vector<Passage> log = machine->traffic.log();
    const auto flash = std::ranges::find_if(log, is_flash);
    // The commands are copied up to this position, so a run that flashed nothing must end the test
    // here.
    ASSERT_NE(flash, log.end()) << output;
    before.assign(log.begin(), flash);
  }
  // The list of commands is shortened in place and not restored. The exchange comes first because
  // it needs the longer list; the failure then cuts that down to its own last look.
  const struct {
    void (*happen)(const Machine&, const Road&);
    bool (*is_look)(const Passage&);
  } events[] = {{exchange, tells_identity}, {fail, tells_state}};
  for (const auto& [happen, is_look] : events) {
    if (happen == fail && !road.device.ends_with("-drive")) break;  // nobody tells how a processor is
    while (!before.empty() && !is_look(before.back())) before.pop_back();
    // The last round strikes while the last look itself is on its way. If that is command 12, i
    // ends at 11. A later event could go unnoticed, so none is tried.
    for (std::size_t i = 0; i < before.size(); ++i) {
      const Machine machine{road.host};
      // Serves as a hook only: it returns false, so no command is refused, and the count makes the
      // event happen once.
      machine->traffic.disturb(simulator::Fault::refused, [&, sent = std::size_t{0}](const Passage&) mutable {
        if (sent++ == i) happen(machine, road);
        return false;
      });
      const int status = run({"--silent"});
      EXPECT_TRUE(std::ranges::none_of(machine->traffic.log(), is_flash)) << before[i] << "\n" << status << output;
    }
  }
}

std::vector<Road> roads() {
  std::vector<Road> all = {{"marvell-drive", "marvell-drive", "marvell-drive"}};
  for (const Way& way : ways)
    all.push_back({way.kind(), way.controller + ("\n" + std::string(way.device)), way.kind()});
  // The kind is what stands before the first space: "nvme-drive on=megaraid-controller" gives
  // "nvme-drive". Without a space, find returns npos and the whole name is kept.
  for (const char* drive : {"sas-drive", "sata-drive", "nvme-drive on=megaraid-controller"}) {
    const std::string kind = std::string(drive).substr(0, std::string_view(drive).find(' '));
    all.push_back(
        {"megaraid-drive", "megaraid-controller\n" + std::string(drive) + " model=MR900 firmware=MR01", kind});
  }
  return all;
}

INSTANTIATE_TEST_SUITE_P(Road, ExchangedDevice, testing::ValuesIn(roads()));

}  // namespace
