// Operations do all the work on devices: they read, discover, link and change them. An operation names the types of
// device that it serves, and has a visit() for each:
//
//   class ReadPortInfo : public Core::OperationFor<Schema::Port> {
//    public:
//     ReadPortInfo() : OperationFor({names::OPERATION_READ_PORT_INFO, Kind::read}) {}
//     Core::OperationReturn visit(Schema::Port& port) override;
//   };
//
// The catalogue registers it for a type (operation_registry.hpp). Re-enumeration performs it then, and so can others:
//
//   if (const auto flash = drive->getOperation(names::OPERATION_WRITE_FLASH_PHYSICAL_DRIVE)) {
//     flash->SetArgument(names::ATTR_NAME_BUFFER_SIZE, size);
//     const Core::OperationReturn result = drive->perform(*flash);
//   }
#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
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

class DeviceOperation {
 public:
  enum class Kind { read, write, discover, association };
  /// When re-enumeration performs an operation that isn't a write by itself.
  enum class EnTypeModifier {
    on_request = 0,
    once = 7,
    twice = 15,  ///< a read: before and after the devices below
  };
  struct Description {
    std::string_view name;
    Kind kind;
    EnTypeModifier modifier = EnTypeModifier::once;
    Filter filter = {};
  };

  /// How an argument is meant.
  enum class EnAction { relative_default = 1, relative = 4, absolute = 8 };
  struct Argument {
    std::string name;
    AttributeValue value;
    EnAction action;

    bool operator==(const Argument&) const = default;
  };
  enum class EnSetDefaultArguments { complete = 0, default_missing = 1, value_unknown = 2 };

  DeviceOperation(const DeviceOperation&) = delete;
  DeviceOperation& operator=(const DeviceOperation&) = delete;
  virtual ~DeviceOperation() = default;

  const Description& description() const { return description_; }
  std::string_view name() const { return description_.name; }
  /// The arguments that the operation takes, and their values for this device.
  virtual Capability getCapability(Device&) const { return Capability(); }

  /// An argument can have several values, but none of them twice.
  void SetArgument(std::string_view name, AttributeValue value, EnAction action = EnAction::absolute);
  /// Adds the defaults of getCapability for what is missing.
  EnSetDefaultArguments setDefaultArguments(Device& device);
  const std::vector<Argument>& arguments() const { return arguments_; }
  bool hasArgument(std::string_view name) const;
  /// The first value's text; empty when there is none.
  const std::string& getArgValue(std::string_view name) const { return getArgAnyValue(name).toString(); }
  const AttributeValue& getArgAnyValue(std::string_view name) const;

  const OperationContext& getOperationContext() const { return context_; }

 protected:
  explicit DeviceOperation(Description description) : description_(std::move(description)) {}

 private:
  friend class Device;
  friend class Reenumeration;

  virtual OperationReturn performOn(Device& device) = 0;
  void setDefaultArguments(const Capability& parent, EnSetDefaultArguments& outcome);

  Description description_;
  std::vector<Argument> arguments_;
  OperationContext context_;
};

template <class Type>
class Visitor {
 public:
  virtual ~Visitor() = default;
  virtual OperationReturn visit(Type& device) = 0;
};

/// Serves devices of these types. Performed on another it answers ATTR_VALUE_STATUS_PERFORM_NOT_REACHABLE. With
/// Core::Device it serves all.
template <class... Types>
class OperationFor : public DeviceOperation, public Visitor<Types>... {
 protected:
  using DeviceOperation::DeviceOperation;

 private:
  OperationReturn performOn(Device& device) final {
    OperationReturn result(names::ATTR_VALUE_STATUS_PERFORM_NOT_REACHABLE);
    static_cast<void>((visitAs<Types>(device, result) || ...));
    return result;
  }

  template <class Type>
  bool visitAs(Device& device, OperationReturn& result) {
    Type* const typed = dynamic_cast<Type*>(&device);
    if (typed) result = static_cast<Visitor<Type>&>(*this).visit(*typed);
    return typed;
  }
};

}  // namespace Core
