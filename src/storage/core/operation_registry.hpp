// Which operations a type of device has. The catalogue fills it before there are devices, and nothing changes it later:
//
//   Core::RegisterOperations<DiscoverPorts, ReadPortInfo>(names::ATTR_VALUE_TYPE_PORT);
//
// Operations run in the order in which they are switched on.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "storage/core/device_operation.hpp"

namespace Core {

struct RegisteredOperation {
  DeviceOperation::Description description;
  std::unique_ptr<DeviceOperation> (*create)();
};

/// The first declaration of a name for a type counts: a second one changes nothing.
void DeclareOperation(std::string_view type, const RegisteredOperation& operation, bool active);
const std::vector<const RegisteredOperation*>& registeredOperations(std::string_view type);

template <class Operation>
RegisteredOperation registered() {
  return {Operation().description(),
          []() -> std::unique_ptr<DeviceOperation> { return std::make_unique<Operation>(); }};
}

/// Switched on at once.
template <class... Operations>
void RegisterOperations(std::string_view type) {
  (DeclareOperation(type, registered<Operations>(), true), ...);
}

/// For those that wait until Device::RegisterOperation switches them on.
template <class... Operations>
void DeclareOperations(std::string_view type) {
  (DeclareOperation(type, registered<Operations>(), false), ...);
}

}  // namespace Core
