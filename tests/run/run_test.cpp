// Whole runs of the sample package on a simulated host, through all of the engine.
#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <thread>

#include "engine/runtime/component_main.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/package_call.hpp"
#include "tests/support/temporary_folder.hpp"

extern "C" int esxi_flash(int count, char** words);

namespace {

using simulator::Fault;

class SamplePackage : public testing::Test {
 protected:
  SamplePackage() { std::filesystem::copy(SOURCE_FOLDER "/sample", folder.path()); }

  template <class Entry>
  int run(Entry&& entry, std::vector<std::string> words) {
    return call_package(entry, folder.path(), std::move(words), output);
  }
  int run(std::vector<std::string> words) { return run(esxi_flash, std::move(words)); }

  static const simulator::Firmware& firmware(const Machine& machine) {
    return machine->device<simulator::KestroArray>("controller").firmware();
  }

  const TemporaryFolder folder;
  std::string output;
};

TEST_F(SamplePackage, UpdatesAControllerThatItListedAndThenLeavesItAlone) {
  const Machine machine{"controller firmware=5.00", "sas-drive"};
  const std::string file = folder / "devices.xml";
  EXPECT_EQ(run({"--discovery", file}), 3) << output;
  EXPECT_EQ(firmware(machine).pending(), "");
  EXPECT_EQ(run({"--usexml", file}), 1) << output;
  EXPECT_EQ(firmware(machine).running(), "5.00");
  machine->reboot();
  EXPECT_EQ(firmware(machine).running(), "5.20");
  EXPECT_EQ(run({"--silent"}), 2) << output;
  EXPECT_EQ(firmware(machine).pending(), "");
}

TEST_F(SamplePackage, NeverSaysThatAFailedFlashSucceeded) {
  const std::pair<const char*, std::uint8_t> steps[] = {{"segment", 0xD2}, {"flash", 0xF7}};
  for (const auto& [step, opcode] : steps)
    for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed}) {
      SCOPED_TRACE(step + std::string(", fault ") + std::to_string(static_cast<int>(fault)));
      const Machine machine{"controller firmware=5.00"};
      machine->traffic.disturb(fault, simulator::bmic(opcode));
      EXPECT_EQ(run({"--silent"}), 7) << output;
      EXPECT_NE(output.find("1 flash attempt failed"), std::string::npos) << output;
      EXPECT_EQ(firmware(machine).pending(), "");
    }
}

TEST_F(SamplePackage, NeverSaysMoreThanTheControllerHoldsWhateverCommandGoesWrong) {
  std::set<simulator::Bytes> commands;
  {
    const Machine machine{"controller firmware=5.00"};
    EXPECT_EQ(run({"--silent"}), 1) << output;
    for (const simulator::Passage& passage : machine->traffic.log()) commands.insert(passage.block);
  }
  EXPECT_GT(commands.size(), 10);
  for (const simulator::Bytes& command : commands)
    for (const Fault fault : {Fault::failed, Fault::cut_short, Fault::nonsense}) {
      const Machine machine{"controller firmware=5.00"};
      machine->traffic.disturb(
          fault, [&](const auto& passage) { return passage.block == command; }, 1000);
      const int status = run({"--silent"});
      SCOPED_TRACE(testing::PrintToString(command) + ", fault " + std::to_string(static_cast<int>(fault)) +
                   ", status " + std::to_string(status) + output);
      EXPECT_TRUE(status > 2 || (status == 1 && firmware(machine).pending() == "5.20"));
    }
}

TEST_F(SamplePackage, SaysWhyItFlashesNothing) {
  {
    const Machine machine{};
    EXPECT_EQ(run({"--silent"}), 3) << output;
    EXPECT_NE(output.find("No device was found that this component supports\n"), std::string::npos) << output;
  }
  const Machine machine{"controller firmware=5.00"};
  machine->traffic.disturb(Fault::timed_out, simulator::any_command(), 100000);
  EXPECT_EQ(run({"--silent"}), 3) << output;
  EXPECT_NE(output.find("* Kestro Array ZANTRO 0800 in Slot UNKNOWN\n\nReason:\nRequires device"), std::string::npos)
      << output;
}

TEST_F(SamplePackage, EndsThoughADriverNeverAnswers) {
  const Machine machine{"controller firmware=5.00", "controller firmware=5.00"};
  machine->traffic.disturb(Fault::unanswered, simulator::bmic(0xD2));
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.002}).run(count, words);
  };
  EXPECT_EQ(run(impatient, {"--silent"}), 6) << output;
  EXPECT_NE(output.find("can not be confirmed successful"), std::string::npos) << output;
  std::stringstream log;
  log << std::ifstream(folder / "Component.log").rdbuf();
  EXPECT_NE(log.str().find("isn't confirmed: the controller nqnka"), std::string::npos) << log.str();
}

TEST_F(SamplePackage, WaitsForASilentDriverWhenTold) {
  const Machine machine{"controller firmware=5.00"};
  machine->traffic.disturb(Fault::unanswered, simulator::bmic(0x11));
  const std::jthread driver([&] {
    machine->traffic.wait_for_hang();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    machine->end();
  });
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(1), .patience = 0}).run(count, words);
  };
  EXPECT_EQ(run(impatient, {"--silent", "--force-ignore-timeouts"}), 3) << output;
}

/// Whatever the search for devices asks, and whomever: the run ends and says who doesn't answer.
TEST_F(SamplePackage, EndsThoughTheInventoryHangs) {
  const std::pair<const char*, const char*> hosts[] = {
      {"controller driver=native", "the controller nqnka0 at PCI address 0000:0b:00.0"},
      {"controller driver=legacy", "the controller qnka0"}};
  const auto impatient = [](int count, char** words) {
    return ComponentMain({.refresh = std::chrono::milliseconds(5), .patience = 0.002}).run(count, words);
  };
  for (const auto& [controller, name] : hosts) {
    std::set<simulator::Bytes> commands;
    {
      const Machine machine{controller, "sas-drive", "sata-drive"};
      EXPECT_EQ(run({"--inventory"}), 3) << output;
      for (const simulator::Passage& passage : machine->traffic.log()) commands.insert(passage.block);
    }
    EXPECT_GT(commands.size(), 5);
    for (const simulator::Bytes& command : commands) {
      const Machine machine{controller, "sas-drive", "sata-drive"};
      machine->traffic.disturb(Fault::unanswered, [&](const auto& passage) { return passage.block == command; });
      SCOPED_TRACE(testing::PrintToString(command));
      EXPECT_EQ(run(impatient, {"--silent"}), 6) << output;
      EXPECT_NE(output.find(std::string("flashed: ") + name), std::string::npos) << output;
    }
  }
}

}  // namespace
