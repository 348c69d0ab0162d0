#include "storage/core/operation_registry.hpp"

#include <algorithm>
#include <list>
#include <map>
#include <string>

namespace Core {

namespace {

struct TypeOperations {
  std::list<RegisteredOperation> declared;
  std::vector<const RegisteredOperation*> active;
};

auto& registry() {
  // Never destroyed: an abandoned thread may still wake up.
  static auto& types = *new std::map<std::string, TypeOperations, std::less<>>;
  return types;
}

}  // namespace

void DeclareOperation(std::string_view type, const RegisteredOperation& operation, bool active) {
  const std::string_view name = operation.description.name;
  auto& declared = registry()[std::string(type)].declared;
  if (std::ranges::any_of(declared, [&](const auto& known) { return known.description.name == name; })) return;
  declared.push_back(operation);
  if (active) Device::RegisterOperation(type, name);
}

const std::vector<const RegisteredOperation*>& registeredOperations(std::string_view type) {
  static const std::vector<const RegisteredOperation*> none;
  const auto known = registry().find(type);
  return known != registry().end() ? known->second.active : none;
}

void Device::RegisterOperation(std::string_view type, std::string_view operation) {
  const auto known = registry().find(type);
  if (known == registry().end()) return;
  auto& [declared, active] = known->second;
  for (const RegisteredOperation& each : declared)
    if (each.description.name == operation && !std::ranges::count(active, &each)) active.push_back(&each);
}

}  // namespace Core
