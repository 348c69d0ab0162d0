// Whole runs of a package for drives, on a simulated host: what it lists, what it tells the update manager of, and what
// it flashes.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <thread>

#include "engine/runtime/signals.hpp"
#include "simulator/megaraid_controller.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/package_call.hpp"
#include "tests/support/temporary_folder.hpp"

extern "C" int esxi_flash(int count, char** words);

class DrivePackage : public testing::Test {
 protected:
  explicit DrivePackage(const std::string& drive = "sas-drive") {
    std::filesystem::copy(SOURCE_FOLDER "/sample/" + drive, folder.path());
  }

  int run(std::vector<std::string> words) { return call_package(esxi_flash, folder.path(), std::move(words), output); }

  /// Tells the run to end, as a shutdown would.
  static void end_run() {
    kill(getpid(), SIGTERM);
    while (!StopSignals::last()) std::this_thread::yield();  // it arrives at another thread, which may be asleep
  }

  /// Has TASK.xml forbid the drives whose model compares so, "eq" or "ne", with this one. It also asks for their WWID,
  /// which not all controllers tell.
  void forbid(const std::string& comparison, const std::string& model,
              const std::string& description = "Not these") const {
    std::ofstream(folder / "TASK.xml")
        << "<task><installation><install><install_caps online='yes'/></install></installation><dependencies>"
           "<description>"
        << description
        << "</description><restrictions><expr operator='OR'><expr operator='eq' lhs='device:PhysicalDriveAttrWWID' "
           "rhs='1'/><expr operator='"
        << comparison << "' lhs='device:PhysicalDriveAttrModel' rhs='" << model
        << "'/></expr></restrictions></dependencies></task>";
  }

  /// Whatever is well behind the first MegaRAID controller is part of an array from now on.
  static void put_in_array(const Machine& machine) {
    machine->device<simulator::MegaraidController>("megaraid-controller").tells = [](Megaraid_DriveInfo& info) {
      constexpr std::uint16_t single = 0x40, online = 0x18;
      if (info.state == single) info.state = online;
    };
  }

  /// The rows of the listing, without serial numbers.
  std::string inventory() {
    EXPECT_EQ(run({"--inventory"}), 3) << output;
    std::string rows;
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) {
      if (!line.ends_with(" |")) continue;
      std::istringstream words(line);
      for (std::string word; words >> word;)
        if (!word.starts_with("SIM") && !word.starts_with("5000")) rows += word + " ";
      rows.back() = '\n';
    }
    return rows;
  }

  /// The drives that the update manager is told of: where each sits, and the firmware that it runs.
  using Drives = std::vector<std::string>;
  Drives discovery() {
    const std::string path = folder / "devices.xml";
    EXPECT_EQ(run({"-z", path}), 3) << output;
    Drives drives;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      const std::string value = line.substr(line.find('"') + 1, line.rfind('"') - line.find('"') - 1);
      if (line.find("<physical_location") != line.npos) drives.push_back(value);
      if (line.find("<active_version") != line.npos) drives.back() += " " + value;
    }
    return drives;
  }

  const TemporaryFolder folder;
  std::string output;
};

/// Each of its tests runs for every way in which a command can go wrong.
class DisturbedPackage : public DrivePackage, public testing::WithParamInterface<simulator::Fault> {
 protected:
  /// Has each command to a device that isn't among the undisturbed ones go wrong, a discovery for each. `check` gets
  /// the command and the drives that were offered.
  void disturb_all(const char* host, const std::set<std::string>& undisturbed, const auto& check) {
    using simulator::Passage;
    using Command = std::pair<std::string, simulator::Bytes>;
    const auto command_of = [](const Passage& passage) {
      simulator::Bytes block = passage.block;
      block.resize(7);  // how much the reply may hold differs from run to run
      return Command(passage.device, block);
    };
    std::map<Command, Passage> commands;
    {
      const Machine machine{host};
      check(Passage{}, discovery());
      for (const Passage& passage : machine->traffic.log())
        if (!undisturbed.contains(passage.device)) commands.emplace(command_of(passage), passage);
    }
    EXPECT_GT(commands.size(), 30);
    for (const auto& [command, passage] : commands) {
      SCOPED_TRACE(testing::PrintToString(command));
      const Machine machine{host};
      machine->traffic.disturb(
          GetParam(), [&](const Passage& other) { return command_of(other) == command; }, 1000);
      check(passage, discovery());
    }
  }
};
