// Most attributes say what one field of a device's reply holds. Each is a row: its name, how to read the field, and at
// times when it is valid.
//
//   using Status = payload::PHYSICAL_DRIVE_STATUS;
//   constexpr Core::Rule<Status> rules[] = {
//       {names::ATTR_NAME_DRIVE_MODEL, Core::as_text<&Status::sDriveModel>},
//       {names::ATTR_NAME_PHY_COUNT, Core::as_number<&Status::wPHYCount>},
//       {names::ATTR_NAME_NCQ_CAPABLE, Core::as_flag<&Status::bDeviceFlags, 3>, [](const Status& s) { return ...; }},
//       {names::ATTR_NAME_MEMORY_SIZE, [](const Status& s) { return s.wMegabytes * 2048u; }},
//       {names::ATTR_NAME_SPEED, Core::as_choice<&Status::bSpeed, speeds>, names::ATTR_NAME_SPEED_SUPPORTED},
//   };
//   Core::publish(drive, *reply, rules);
//
// The last row holds while the other attribute is true. Its table is {{0, "SLOW"}, {1, "FAST"}}: the values are called
// like their attribute, ATTR_VALUE_SPEED_FAST.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>

#include "base/bytes.hpp"
#include "base/text.hpp"
#include "storage/core/attributes.hpp"

namespace Core {

/// What a device means by a number.
struct Code {
  std::uint32_t number;
  std::string_view meaning;
};

/// Empty, unless told otherwise, for a number that isn't in the table: Publish leaves the attribute alone then.
constexpr std::string_view meaning_of(std::uint32_t number, std::span<const Code> codes,
                                      std::string_view otherwise = {}) {
  for (const Code& code : codes)
    if (code.number == number) return code.meaning;
  return otherwise;
}

/// What a lambda returns for a value that is called like its attribute.
struct Choice {
  std::string_view name;
};

template <MadeOfBytes T>
class Rule {
 public:
  using Publisher = void (*)(AttributeSource& target, std::string_view attribute, const T& record);

  /// When the field is valid: always, by a look at the record, or while another attribute is true.
  struct Condition {
    constexpr Condition() = default;
    constexpr Condition(std::string_view attribute) : needed(attribute) {}
    template <std::convertible_to<bool (*)(const T&)> Test>
    constexpr Condition(Test test) : holds(test) {}

    bool (*holds)(const T& record) = nullptr;
    std::string_view needed;
  };

  constexpr Rule(std::string_view attribute, Publisher publisher, Condition condition = {})
      : attribute_(attribute), publisher_(publisher), condition_(condition) {}

  /// By a lambda that makes the value of the record. A bool becomes a flag.
  template <class Value>
  requires std::is_empty_v<Value> && std::is_invocable_v<Value, const T&>
  constexpr Rule(std::string_view attribute, Value, Condition condition = {})
      : Rule(attribute, publish_value<Value>, condition) {}

  std::string_view attribute() const { return attribute_; }

  void apply(AttributeSource& target, const T& record) const {
    if (condition_.holds && !condition_.holds(record)) return;
    if (!condition_.needed.empty() && !target.hasAttributeAndIsTrue(condition_.needed)) return;
    publisher_(target, attribute_, record);
  }

 private:
  template <class Value>
  static void publish_value(AttributeSource& target, std::string_view attribute, const T& record) {
    using Result = std::invoke_result_t<Value, const T&>;
    if constexpr (std::is_same_v<Result, bool>)
      target.PublishFlag(attribute, Value()(record));
    else if constexpr (std::is_same_v<Result, Choice>)
      target.PublishChoice(attribute, Value()(record).name);
    else
      target.Publish(attribute, Value()(record));
  }

  std::string_view attribute_;
  Publisher publisher_;
  Condition condition_;
};

template <MadeOfBytes T, std::size_t Count>
void publish(AttributeSource& target, const T& record, const Rule<T> (&rules)[Count]) {
  for (const Rule<T>& rule : rules) rule.apply(target, record);
}

/// Forgets what an earlier record told, for attributes that a later one can leave out.
template <MadeOfBytes T, std::size_t Count>
void clear(AttributeSource& target, const Rule<T> (&rules)[Count]) {
  for (const Rule<T>& rule : rules) target.Clear(rule.attribute());
}

template <class T, class Member>
T record_with(Member T::*);
template <auto Member>
using RecordWith = decltype(record_with(Member));

template <auto Member>
void as_number(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.Publish(attribute, record.*Member);
}

/// The text up to its first NUL, with the blanks that fill it up: some values are compared with them.
template <auto Member>
void as_text(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.Publish(attribute, field_text(record.*Member));
}

/// The same without blanks around it.
template <auto Member>
void as_trimmed_text(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.Publish(attribute, trimmed(field_text(record.*Member)));
}

/// Whether a bit is set, or with `Set` false whether it is clear. In an array the bits go on from byte to byte.
template <auto Member, unsigned Bit, bool Set = true>
bool bit(const RecordWith<Member>& record) {
  static_assert(Bit < 8 * sizeof(record.*Member));
  const auto* const bytes =
      reinterpret_cast<const std::uint8_t*>(&(record.*Member));  // little-endian, like all replies
  return (bytes[Bit / 8] >> Bit % 8 & 1) == Set;
}

template <auto Member, unsigned Bit, bool Set = true>
void as_flag(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.PublishFlag(attribute, bit<Member, Bit, Set>(record));
}

/// A flag that is never false: without the bit the attribute is gone.
template <auto Member, unsigned Bit>
void as_mark(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  if (bit<Member, Bit>(record))
    target.PublishFlag(attribute, true);
  else
    target.Clear(attribute);
}

inline constexpr std::string_view nothing;

/// By a table of codes. `Otherwise` is what all other numbers mean.
template <auto Member, const auto& Codes, const std::string_view& Otherwise = nothing>
void as_code(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.Publish(attribute, meaning_of(record.*Member, Codes, Otherwise));
}

/// The same when the values are called like the attribute.
template <auto Member, const auto& Codes, const std::string_view& Otherwise = nothing>
void as_choice(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.PublishChoice(attribute, meaning_of(record.*Member, Codes, Otherwise));
}

/// A bit that stands for ENABLED when it is set, and else for DISABLED.
template <auto Member, unsigned Bit, bool Set = true>
void as_switch(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.PublishChoice(attribute, bit<Member, Bit, Set>(record) ? "ENABLED" : "DISABLED");
}

}  // namespace Core
