#include "storage/core/operation_registry.hpp"

#include <algorithm>
#include <cassert>
#include <map>
#include <stdexcept>
#include <string>

namespace Core {

namespace {

// Neither is ever destroyed: an abandoned thread may still wake up.

/// Made by the first source file whose rows arrive.
auto& known_operations() {
  static auto& rows = *new std::map<std::string_view, const OperationRow>;
  return rows;
}

struct TypeOperations {
  std::vector<const OperationRow*> declared, active;
};

auto& registry() {
  static auto& types = *new std::map<std::string, TypeOperations, std::less<>>;
  return types;
}

}  // namespace

OperationRows::OperationRows(std::initializer_list<OperationRow> rows) {
  for (const OperationRow& row : rows) {
    [[maybe_unused]] const bool is_new = known_operations().emplace(row.name, row).second;
    assert(is_new && "two operations have the same name");
  }
}

const OperationRow& operation(std::string_view name) {
  const auto known = known_operations().find(name);
  if (known == known_operations().end()) throw std::logic_error("No row is called " + std::string(name));
  return known->second;
}

std::vector<std::string_view> undeclaredOperations() {
  std::vector<std::string_view> names;
  for (const auto& [name, row] : known_operations()) {
    const auto has_it = [&](const auto& type) { return std::ranges::count(type.second.declared, &row) != 0; };
    if (std::ranges::none_of(registry(), has_it)) names.push_back(name);
  }
  return names;
}

DeviceOperation::DeviceOperation(std::string_view name) : DeviceOperation(operation(name)) {}

void DeclareOperation(std::string_view type, const OperationRow& operation, bool active) {
  auto& declared = registry()[std::string(type)].declared;
  if (std::ranges::count(declared, &operation)) return;
  declared.push_back(&operation);
  if (active) Device::RegisterOperation(type, operation.name);
}

const std::vector<const OperationRow*>& registeredOperations(std::string_view type) {
  static const std::vector<const OperationRow*> none;
  const auto known = registry().find(type);
  return known != registry().end() ? known->second.active : none;
}

void Device::RegisterOperation(std::string_view type, std::string_view operation) {
  TypeOperations& known = registry()[std::string(type)];
  const auto row = std::ranges::find(known.declared, operation, &OperationRow::name);
  if (row == known.declared.end())
    throw std::logic_error(std::string(type) + " has no " + std::string(operation) + " that could be switched on");
  if (!std::ranges::count(known.active, *row)) known.active.push_back(*row);
}

}  // namespace Core
