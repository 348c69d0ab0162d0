#include "storage/core/device_operation.hpp"

#include <algorithm>

namespace Core {

Filter Filter::operator+(const Filter& next) const {
  Filter joined = *this;
  joined.refusals_.insert(joined.refusals_.end(), next.refusals_.begin(), next.refusals_.end());
  return joined;
}

Filter Filter::onlyFor(std::string_view type) const {
  Filter narrowed = *this;
  for (Refusal& refusal : narrowed.refusals_)
    refusal.when = [type, when = refusal.when](Device& device) { return device.type() == type && when(device); };
  return narrowed;
}

std::optional<AttributeSource> Filter::refusal(Device& device) const {
  for (const Refusal& refusal : refusals_) {
    if (!refusal.when(device)) continue;
    AttributeSource reason;
    reason.Publish(names::ATTR_NAME_UNAVAILABLE_REASON, refusal.reason);
    reason.Publish(names::ATTR_NAME_UNAVAILABLE_REASON_COMMENT, refusal.comment);
    return reason;
  }
  return std::nullopt;
}

void DeviceOperation::SetArgument(std::string_view name, AttributeValue value, EnAction action) {
  Argument argument{std::string(name), std::move(value), action};
  ClearArgument(argument);
  arguments_.push_back(std::move(argument));
}

bool DeviceOperation::hasArgument(std::string_view name) const {
  return std::ranges::count(arguments_, name, &Argument::name) > 0;
}

const AttributeValue& DeviceOperation::getArgAnyValue(std::string_view name) const {
  static const AttributeValue none;
  const auto argument = std::ranges::find(arguments_, name, &Argument::name);
  return argument != arguments_.end() ? argument->value : none;
}

DeviceOperation::EnSetDefaultArguments DeviceOperation::setDefaultArguments(Device& device) {
  EnSetDefaultArguments outcome = EnSetDefaultArguments::complete;
  setDefaultArguments(getCapability(device), outcome);
  return outcome;
}

void DeviceOperation::setDefaultArguments(const Capability& parent, EnSetDefaultArguments& outcome) {
  for (const Capability& argument : parent.children()) {
    const std::string& name = argument.getValueFor(names::ATTR_NAME_ATTRIBUTE_NAME);
    const std::string& action = argument.getValueFor(names::ATTR_NAME_ACTION);
    const auto defaults = argument.find(names::ATTR_NAME_DEFAULT_VALUE, names::ATTR_VALUE_DEFAULT_VALUE_TRUE);
    if (hasArgument(name)) {
      for (const Argument& given : std::vector(arguments_)) {
        if (given.name != name) continue;
        const auto instances = argument.find(name, given.value.toString());
        if (instances.empty())
          outcome = EnSetDefaultArguments::value_unknown;
        else
          setDefaultArguments(*instances.front(), outcome);
      }
    } else if (action == names::ATTR_VALUE_ACTION_RELATIVE) {
      for (const Capability& instance : argument.children()) {
        const bool is_default = std::ranges::count(defaults, &instance) > 0;
        SetArgument(name, instance.getValueFor(name), is_default ? EnAction::relative_default : EnAction::relative);
        setDefaultArguments(instance, outcome);
      }
    } else {
      const bool needed = action == names::ATTR_VALUE_ACTION_ABSOLUTE || action == names::ATTR_VALUE_ACTION_BOTH;
      if (needed && defaults.empty() && outcome == EnSetDefaultArguments::complete)
        outcome = EnSetDefaultArguments::default_missing;
      for (const Capability* instance : defaults) {
        if (needed) SetArgument(name, instance->getValueFor(name));
        setDefaultArguments(*instance, outcome);
      }
    }
  }
}

}  // namespace Core
