// The members of the payloads as data, for whoever shows one or finds its members by name.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace payload {

struct Field {
  std::string_view name;
  std::size_t size;
  bool text;
  std::string_view type;  ///< "WORD", "char []" or the payload that lies there
};

/// In the order in which they lie in the payload. None for a name that is no payload's.
std::span<const Field> fields_of(std::string_view payload);

}  // namespace payload
