/*
 * Builds the root of the device tree at the first call of pRoot and names it by a counter, so a
 * second ModRoot in the process would have another key.
 */
#include "storage/schema/mod_root.hpp"

#include <atomic>

#include "storage/core/module.hpp"

namespace Schema {

namespace {

std::atomic<unsigned> instances = 0;

}  // namespace

ModRoot::ModRoot()
    : Device(names::ATTR_VALUE_TYPE_MOD_ROOT, copy_of<ModRoot>), name_("MR:" + std::to_string(instances++)) {
  namespace Module = Interface::VantleMod;
  Receive(names::ATTR_NAME_UNIQUE_ID, name_);
  Receive(names::ATTR_NAME_VANTLEMOD_VERSION, std::string(Module::Version) + ' ' + std::string(Module::BuildDate));
}

}  // namespace Schema

std::shared_ptr<Core::Device> Core::DeviceFactory::pRoot() {
  // Never destroyed: an abandoned thread may still work on the tree.
  static const auto& root = *new std::shared_ptr<Device>([] {
    auto made = std::make_shared<Schema::ModRoot>();
    // This runs inside the initialisation of a static, so it must not call pRoot again.
    made->Refresh();
    return made;
  }());
  return root;
}
