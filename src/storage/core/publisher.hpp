// Most attributes say what one field of a device's reply holds. Each is a row: its name, how to read the field, and at
// times when it is valid.
//
//   using Status = payload::PHYSICAL_DRIVE_STATUS;
//   constexpr Core::Rule<Status> rules[] = {
//       {names::ATTR_NAME_DRIVE_MODEL, Core::as_text<&Status::sDriveModel>},
//       {names::ATTR_NAME_PHY_COUNT, Core::as_number<&Status::wPHYCount>},
//       {names::ATTR_NAME_NCQ_CAPABLE, Core::as_flag<&Status::bDeviceFlags, 3>, [](const Status& s) { return ...; }},
//   };
//   Core::publish(drive, *reply, rules);
//
// A rule that needs an expression is a function of its own in place of these.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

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

template <MadeOfBytes T>
struct Rule {
  std::string_view attribute;
  void (*publish)(AttributeSource& target, std::string_view attribute, const T& record);
  bool (*valid)(const T& record) = nullptr;  ///< always, when left out
};

template <MadeOfBytes T, std::size_t Count>
void publish(AttributeSource& target, const T& record, const Rule<T> (&rules)[Count]) {
  for (const Rule<T>& rule : rules)
    if (!rule.valid || rule.valid(record)) rule.publish(target, rule.attribute, record);
}

template <class T, class Member>
T record_with(Member T::*);
template <auto Member>
using RecordWith = decltype(record_with(Member));

template <auto Member>
void as_number(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.Publish(attribute, record.*Member);
}

/// The text up to its first NUL, without blanks around it.
template <auto Member>
void as_text(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.Publish(attribute, trimmed(field_text(record.*Member)));
}

/// True when the bit is set, or with `Set` false when it is clear.
template <auto Member, unsigned Bit, bool Set = true>
void as_flag(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.PublishFlag(attribute, (record.*Member >> Bit & 1) == Set);
}

inline constexpr std::string_view nothing;

/// By a table of codes. `Otherwise` is what all other numbers mean.
template <auto Member, const auto& Codes, const std::string_view& Otherwise = nothing>
void as_code(AttributeSource& target, std::string_view attribute, const RecordWith<Member>& record) {
  target.Publish(attribute, meaning_of(record.*Member, Codes, Otherwise));
}

}  // namespace Core
