// The names that devices, results and operations carry their data under. Each constant's text is its own name, so
// that a name can be written to a log or a table and found again.
#pragma once

#include <string_view>

namespace names {

#define NAME(name) inline constexpr std::string_view name = #name;
#include "base/attribute_names.def"
#undef NAME

}  // namespace names
