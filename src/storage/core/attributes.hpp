// Whatever the storage library knows about a device, and whatever an operation reports, is an attribute: a name of
// base/attribute_names.hpp and a value. Three ways lead into a store, and the difference shows:
//
//   drive.Publish(names::ATTR_NAME_DRIVE_MODEL, model);        unless the text is empty; an earlier value stays then
//   drive.PublishFlag(names::ATTR_NAME_NCQ_CAPABLE, capable);  ATTR_VALUE_NCQ_CAPABLE_TRUE or ..._FALSE
//   drive.Receive(names::ATTR_NAME_ARRAY_DRIVE, text);         always
#pragma once

#include <any>
#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/bytes.hpp"
#include "host/host.hpp"

namespace Core {

class AttributeSource;

/// A text, nearly always. A number becomes its decimal digits; a pointer, a list, a record or an image is kept as well,
/// for get().
class AttributeValue {
 public:
  AttributeValue() = default;
  AttributeValue(std::string text) : text_(std::move(text)) {}
  AttributeValue(std::string_view text) : text_(text) {}
  AttributeValue(const char* text) : text_(text ? text : "") {}

  template <class T>
  requires std::is_arithmetic_v<T> AttributeValue(T number) : text_(std::to_string(number)) {}
  template <std::unsigned_integral T, std::endian Order, std::size_t Width>
  AttributeValue(Number<T, Order, Width> number) : AttributeValue(number.value()) {}
  AttributeValue(bool) = delete;  // PublishFlag knows the texts of a flag
  AttributeValue(char) = delete;  // a letter is a text, not a number

  /// The object stays the caller's and has to outlive the value.
  template <class T>
  requires(!std::same_as<std::remove_const_t<T>, char>) AttributeValue(T* object)
      : text_(std::to_string(reinterpret_cast<std::uintptr_t>(object))), object_(object) {}

  /// An image. Its bytes aren't copied either.
  AttributeValue(host::ConstBytes image) : AttributeValue(image.data()) { object_ = image; }

  /// The text of a list is a blank between each two elements.
  AttributeValue(std::vector<AttributeValue> list);
  template <class T>
  AttributeValue(const std::vector<T>& list) : AttributeValue(std::vector<AttributeValue>(list.begin(), list.end())) {}

  /// An element of a list that has attributes of its own. Its text is empty.
  explicit AttributeValue(const AttributeSource& record);

  const std::string& toString() const { return text_; }

  /// The pointer, list, record or image, if it is of exactly this type; otherwise a null pointer or an empty one.
  template <class T>
  T get() const {
    const T* const object = std::any_cast<T>(&object_);
    return object ? *object : T{};
  }

  bool operator==(const AttributeValue& other) const;

 private:
  std::string text_;
  std::any object_;
};

/// The named attributes of one thing.
class AttributeSource {
 public:
  using Attributes = std::map<std::string, AttributeValue, std::less<>>;

  void Receive(std::string_view name, AttributeValue value);
  /// Takes over all that the other has.
  void Receive(const AttributeSource& other);
  void Publish(std::string_view name, AttributeValue value);
  void PublishFlag(std::string_view name, bool value) { PublishChoice(name, value ? "TRUE" : "FALSE"); }
  /// One of the values that are called like the attribute: "PASSED" gives ATTR_NAME_SELFTEST the value
  /// ATTR_VALUE_SELFTEST_PASSED. An empty choice changes nothing.
  void PublishChoice(std::string_view name, std::string_view choice);
  void Clear(std::string_view name);
  void Clear() { attributes_.clear(); }

  bool hasAttribute(std::string_view name) const { return attributes_.contains(name); }
  /// The value's text. Empty when there is no such attribute.
  const std::string& getValueFor(std::string_view name) const { return getPublicValueFor(name).toString(); }
  const AttributeValue& getPublicValueFor(std::string_view name) const;
  bool hasAttributeAndIs(std::string_view name, std::string_view text) const;
  /// An attribute that isn't there is neither true nor false.
  bool hasAttributeAndIsTrue(std::string_view name) const { return endsAfterName(name, "_TRUE"); }
  bool hasAttributeAndIsFalse(std::string_view name) const { return endsAfterName(name, "_FALSE"); }

  /// In the order of their names.
  const Attributes& attributes() const { return attributes_; }

  bool operator==(const AttributeSource& other) const = default;

 private:
  bool endsAfterName(std::string_view name, std::string_view ending) const;

  Attributes attributes_;
};

}  // namespace Core
