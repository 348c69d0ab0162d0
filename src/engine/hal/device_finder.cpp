#include "engine/hal/device_finder.hpp"

#include <algorithm>

#include "base/text.hpp"

namespace hal {

void DeviceBase::DeviceFinder::add(std::string_view name, std::string_view value, bool exact) {
  if (name.empty()) throw InvalidFinderAttributeNameException();
  if (!any_ && matchers_.contains(name))
    throw DuplicateMatcherException() << "Invalid override of finder attribute " << name;
  matchers_[std::string(name)].push_back({std::string(value), exact});
}

bool DeviceBase::DeviceFinder::deviceMatches(const DeviceBase& device) const {
  if (matchers_.empty()) throw EmptyMatcherListException();
  const auto matches = [&](const auto& matcher) {
    const std::string text = device.getAttr(matcher.first);
    return std::ranges::any_of(matcher.second, [&](const Value& value) {
      return value.exact ? text == value.text : upper_case(text) == upper_case(value.text);
    });
  };
  return any_ ? std::ranges::any_of(matchers_, matches) : std::ranges::all_of(matchers_, matches);
}

DeviceBase::Devices DeviceBase::find(const DeviceFinder& finder) {
  Devices found;
  if (finder.deviceMatches(*this)) found.insert(this);
  for (DeviceBase* child : children_) found.merge(child->find(finder));
  return found;
}

}  // namespace hal
