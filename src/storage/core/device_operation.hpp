// Operations do all the work on devices: they read, discover, link and change them. An operation is a function and a
// row that says what it is:
//
//   void read_port(Schema::Port& port) { ... }
//
//   const Core::OperationRows rows = {{names::OPERATION_READ_PORT_INFO, Core::Kind::read, Core::on<read_port>}};
//
// The catalogue gives it to the types of device that have it. Re-enumeration performs it then, and so can others:
//
//   if (const auto flash = drive->getOperation(names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE)) {
//     flash->SetArgument(names::ATTR_NAME_BUFFER_ADDRESS, image);
//     const Core::OperationReturn result = drive->perform(*flash);
//   }
#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "storage/core/capability.hpp"
#include "storage/core/device.hpp"

namespace Core {

/// A reason why a device can't have an operation performed on it.
struct Refusal {
  std::function<bool(Device&)> when;
  std::string_view reason;
  std::string_view comment = {};  ///< a sentence for people
};

/// Reasons in the order in which they are looked at: the first that holds is the one that is reported. Joined with `+`,
/// an operation takes over shared ones and adds its own.
class Filter {
 public:
  Filter() = default;
  Filter(std::initializer_list<Refusal> refusals) : refusals_(refusals) {}

  Filter operator+(const Filter& next) const;
  /// The same reasons, which only count for a type of device.
  Filter onlyFor(std::string_view type) const;
  /// Nothing when the operation is available.
  std::optional<AttributeSource> refusal(Device& device) const;

 private:
  std::vector<Refusal> refusals_;
};

/// Why an operation runs. Without a re-enumeration both say nothing.
struct OperationContext {
  std::string sourceDeviceId;  ///< where the re-enumeration started
  bool isBottomUp = false;     ///< whether the devices below have been read already
};

enum class Kind { read, write, discover, association };

/// When re-enumeration performs an operation that isn't a write by itself.
enum class EnTypeModifier {
  on_request = 0,
  once = 7,
  twice = 15,  ///< a read: before and after the devices below
};

class DeviceOperation;

struct OperationRow {
  std::string_view name;
  Kind kind;
  OperationReturn (*perform)(Device& device, const DeviceOperation& operation);  ///< on<...>
  Filter filter = {};
  /// The arguments that the operation takes, and their values for this device.
  Capability (*capability)(Device& device) = nullptr;
  EnTypeModifier modifier = EnTypeModifier::once;
};

/// An operation that is about to run, with its arguments.
class DeviceOperation {
 public:
  /// How an argument is meant.
  enum class EnAction { relative_default = 1, relative = 4, absolute = 8 };
  struct Argument {
    std::string name;
    AttributeValue value;
    EnAction action;

    bool operator==(const Argument&) const = default;
  };
  enum class EnSetDefaultArguments { complete = 0, default_missing = 1, value_unknown = 2 };

  /// By its name, which has to be that of a row.
  explicit DeviceOperation(std::string_view name);
  /// The row has to outlive it.
  explicit DeviceOperation(const OperationRow& row, OperationContext context = {})
      : row_(row), context_(std::move(context)) {}
  DeviceOperation(const DeviceOperation&) = delete;

  const OperationRow& row() const { return row_; }
  Capability getCapability(Device& device) const { return row_.capability ? row_.capability(device) : Capability(); }

  /// An argument can have several values, but none of them twice.
  void SetArgument(std::string_view name, AttributeValue value, EnAction action = EnAction::absolute);
  /// Takes back the one that is the same in all.
  void ClearArgument(const Argument& argument) { std::erase(arguments_, argument); }
  /// Adds the defaults of getCapability for what is missing.
  EnSetDefaultArguments setDefaultArguments(Device& device);
  const std::vector<Argument>& arguments() const { return arguments_; }
  bool hasArgument(std::string_view name) const;
  /// The first value's text; empty when there is none.
  const std::string& getArgValue(std::string_view name) const { return getArgAnyValue(name).toString(); }
  const AttributeValue& getArgAnyValue(std::string_view name) const;

  const OperationContext& getOperationContext() const { return context_; }

 private:
  friend class Device;

  void setDefaultArguments(const Capability& parent, EnSetDefaultArguments& outcome);

  const OperationRow& row_;
  std::vector<Argument> arguments_;
  const OperationContext context_;
};

/// Whether the device is one that the function serves. It has run then.
template <class Result, class Served, class... Operation>
bool performed(Result (*function)(Served&, Operation...), Device& device, const DeviceOperation& operation,
               OperationReturn& result) {
  auto* const served = dynamic_cast<Served*>(&device);
  if (!served) return false;
  const auto run = [&] {
    if constexpr (sizeof...(Operation) == 0)
      return function(*served);
    else
      return function(*served, operation);
  };
  result = OperationReturn();
  if constexpr (std::is_void_v<Result>)
    run();
  else
    result = run();
  return true;
}

/// Makes plain functions the `perform` of a row. A function's first parameter says which devices it serves: those of a
/// type, all (Core::Device&), or all that take certain commands (BMICDevice&). With a second one, `const
/// DeviceOperation&`, it gets its arguments and context. What returns nothing has succeeded. Of several functions the
/// first that serves the device runs; when none does, the result is ATTR_VALUE_STATUS_PERFORM_NOT_REACHABLE.
template <auto... Functions>
OperationReturn on(Device& device, const DeviceOperation& operation) {
  OperationReturn result(names::ATTR_VALUE_STATUS_PERFORM_NOT_REACHABLE);
  static_cast<void>((performed(Functions, device, operation, result) || ...));
  return result;
}

/// The operations of a source file, known by their names as soon as the program is loaded.
struct OperationRows {
  OperationRows(std::initializer_list<OperationRow> rows);
};

}  // namespace Core
