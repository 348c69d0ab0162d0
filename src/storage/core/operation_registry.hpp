// Which operations there are, and which of them a type of device has. The catalogue says so before there are devices,
// and nothing but Device::RegisterOperation changes it later:
//
//   Core::DeclareOperation(names::ATTR_VALUE_TYPE_PORT, Core::operation(names::OPERATION_READ_PORT_INFO), true);
#pragma once

#include <string_view>
#include <vector>

#include "storage/core/device_operation.hpp"

namespace Core {

/// By its name, which has to be that of a row.
const OperationRow& operation(std::string_view name);

/// Those that no type of device has.
std::vector<std::string_view> undeclaredOperations();

/// A declared operation waits until Device::RegisterOperation switches it on, an active one is on at once. They run in
/// the order in which they were switched on. A second declaration for the same type changes nothing.
void DeclareOperation(std::string_view type, const OperationRow& operation, bool active);
const std::vector<const OperationRow*>& registeredOperations(std::string_view type);

}  // namespace Core
