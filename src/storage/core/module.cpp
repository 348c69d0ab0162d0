#include "storage/core/module.hpp"

#include <optional>

#include "base/attribute_names.hpp"
#include "storage/core/event_source_tree_delta.hpp"

namespace Interface::VantleMod {

namespace {

struct Switches {
  bool debug_xml_file = false;
  bool profiling = false;
};
std::optional<Switches> switches;

}  // namespace

void InitializeModule(bool enableDebugXMLFile, bool enableProfiling) {
  if (switches) return;
  switches = {enableDebugXMLFile, enableProfiling};
  Core::RegisterEventSource(std::string(names::EVENT_SOURCE_VANTLEMOD_TREE_DELTA), Core::EventSourceVantleModTreeDelta);
}

bool debugXMLFileEnabled() { return switches && switches->debug_xml_file; }
bool profilingEnabled() { return switches && switches->profiling; }

}  // namespace Interface::VantleMod
