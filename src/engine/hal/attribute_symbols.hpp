// The attributes that the engine reads from the devices' own replies, since the storage library lacks them, and the
// symbols by which a package's files name attributes and their values. For all other attributes see
// base/attribute_names.hpp.
#pragma once

#include <string_view>

#include "base/attribute_names.hpp"

namespace names {

#define SYMBOL(symbol, name)
#define OWN(symbol) inline constexpr std::string_view symbol = "::hal::STORAGE_API::" #symbol;
#include "engine/hal/attribute_symbols.def"
#undef SYMBOL
#undef OWN

}  // namespace names

namespace hal {

/// The name or the value that a package's files call so. Empty when there is no such symbol.
std::string_view meaning_of_symbol(std::string_view symbol);

}  // namespace hal
