#include "engine/runtime/lab_data.hpp"

#include <map>

#include "engine/runtime/synchronization.hpp"

namespace LabData {
namespace {

CommonMutex mutex;
std::map<std::string_view, unsigned> variables;

}  // namespace

std::optional<unsigned> getVar(std::string_view name) {
  const CommonLock lock(mutex);
  const auto variable = variables.find(name);
  return variable == variables.end() ? std::nullopt : std::optional(variable->second);
}

Override::Override(std::string_view name, unsigned value) : name_(name), before_(getVar(name)) {
  const CommonLock lock(mutex);
  variables[name] = value;
}

Override::~Override() {
  const CommonLock lock(mutex);
  if (before_)
    variables[name_] = *before_;
  else
    variables.erase(name_);
}

}  // namespace LabData
