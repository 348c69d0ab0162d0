/*
 * Holds one root node for the object's whole life and has the builder renew the tree on it, so
 * that a root handed out earlier shows the new inventory too; the rest reads the environment and
 * the kernel.
 */
#include "engine/hal/system_interface.hpp"

#include <sys/utsname.h>

#include <cstdlib>

#include "base/text.hpp"
#include "engine/hal/device_tree_builder.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/lab_data.hpp"

using namespace Extensions;

namespace {

std::string variable(const char* name) {
  const char* const value = std::getenv(name);
  // A std::string can't be made from a null pointer, so a variable that isn't set reads as empty
  // text.
  return value ? value : "";
}

bool plays_manager() { return LabData::hasVar(LabData::SimulatorQuarvelVarName); }
bool in_update_environment() { return plays_manager() || String::endsWithi(variable("HDU_BOOTENV_SMPJTB"), "yes"); }
bool started_by_manager() { return plays_manager() || leading_number<int>(variable("ZIDOVUD")) >= 1; }

}  // namespace

SystemInterface::SystemInterface() : root_(std::make_shared<hal::FlashDeviceBase>("", nullptr)) {}

void SystemInterface::refreshHardwareInventory(hal::StorageApiInterface& api) {
  hal::DeviceTreeBuilder(api).build(*root_);
}

std::string SystemInterface::getStorageInfo() const { return root_->printTree(); }

// Not the opposite of runningFromQuarvel: if just one of the two conditions holds, both functions
// return false. The LabData variable fulfils both conditions at once, which gives false here and
// true below.
bool SystemInterface::isOnline() { return !in_update_environment() && !started_by_manager(); }
bool SystemInterface::runningFromQuarvel() { return in_update_environment() && started_by_manager(); }

std::string SystemInterface::getKernelInfo() {
  utsname kernel{};
  uname(&kernel);
  std::string text = std::string("Name:    ") + kernel.sysname + "\n";
  text += std::string("Version: ") + kernel.version + "\n";
  text += std::string("Node:    ") + kernel.nodename + "\n";
  text += std::string("Release: ") + kernel.release + "\n";
  text += std::string("Arch:    ") + kernel.machine + "\n";
  return text;
}
