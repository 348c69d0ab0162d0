#include "base/payload_fields.hpp"

#include <map>
#include <type_traits>
#include <vector>

#include "base/payloads.hpp"

namespace payload {

namespace {

constexpr std::string_view plain(std::string_view type) { return type.substr(type.starts_with("KA_") ? 3 : 0); }

}  // namespace

std::span<const Field> fields_of(std::string_view payload) {
  static const std::map<std::string_view, std::vector<Field>> all = {
#define STRUCTURE(name) {#name, {
#define MEMBER(type, name) {#name, sizeof(type), false, plain(#type)},
#define ARRAY(type, name, count) {#name, sizeof(type) * (count), std::is_same_v<type, char>, plain(#type " []")},
#define GAP(bytes) {"", bytes, false, ""},
#define END(name, size) \
  }                     \
  }                     \
  ,
#include "base/payloads.def"
#undef STRUCTURE
#undef MEMBER
#undef ARRAY
#undef GAP
#undef END
  };
  const auto found = all.find(payload);
  return found == all.end() ? std::span<const Field>() : found->second;
}

}  // namespace payload
