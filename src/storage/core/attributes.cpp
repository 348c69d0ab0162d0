#include "storage/core/attributes.hpp"

#include <cassert>

namespace Core {

AttributeValue::AttributeValue(std::vector<AttributeValue> list)
    : text_(list.empty() ? 0 : list.size() - 1, ' '), object_(std::move(list)) {}

AttributeValue::AttributeValue(const AttributeSource& record) : object_(record) {}

// A pointer and an image are told apart by the address that is their text.
bool AttributeValue::operator==(const AttributeValue& other) const {
  const auto same = [&]<class T>(T*) {
    const T* const own = std::any_cast<T>(&object_);
    return !own || *own == *std::any_cast<T>(&other.object_);
  };
  return text_ == other.text_ && object_.type() == other.object_.type() &&
         same(static_cast<std::vector<AttributeValue>*>(nullptr)) && same(static_cast<AttributeSource*>(nullptr));
}

void AttributeSource::Receive(std::string_view name, AttributeValue value) {
  const auto known = attributes_.find(name);
  if (known != attributes_.end())
    known->second = std::move(value);
  else
    attributes_.emplace(name, std::move(value));
}

void AttributeSource::Receive(const AttributeSource& other) {
  for (const auto& [name, value] : other.attributes_) Receive(name, value);
}

void AttributeSource::Publish(std::string_view name, AttributeValue value) {
  if (!value.toString().empty()) Receive(name, std::move(value));
}

void AttributeSource::PublishChoice(std::string_view name, std::string_view choice) {
  constexpr std::string_view prefix = "ATTR_NAME_";
  assert(name.starts_with(prefix));
  if (choice.empty()) return;
  std::string text = "ATTR_VALUE_";
  text += name.substr(prefix.size());
  text += '_';
  text += choice;
  Receive(name, std::move(text));
}

void AttributeSource::Clear(std::string_view name) {
  const auto known = attributes_.find(name);
  if (known != attributes_.end()) attributes_.erase(known);
}

const AttributeValue& AttributeSource::getPublicValueFor(std::string_view name) const {
  static const AttributeValue none;
  const auto known = attributes_.find(name);
  return known != attributes_.end() ? known->second : none;
}

bool AttributeSource::hasAttributeAndIs(std::string_view name, std::string_view text) const {
  const auto known = attributes_.find(name);
  return known != attributes_.end() && known->second.toString() == text;
}

// ATTR_VALUE_X_TRUE has one character more before its ending than ATTR_NAME_X. What stands there isn't compared: some
// attributes carry the flag of a neighbour.
bool AttributeSource::endsAfterName(std::string_view name, std::string_view ending) const {
  const std::string_view text = getValueFor(name);
  return text.size() > name.size() && text.substr(name.size() + 1) == ending;
}

}  // namespace Core
