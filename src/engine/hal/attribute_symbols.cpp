#include "engine/hal/attribute_symbols.hpp"

#include <map>

std::string_view hal::meaning_of_symbol(std::string_view symbol) {
  static const auto& meanings = *new std::map<std::string_view, std::string_view>{
#define SYMBOL(symbol, name) {#symbol, names::name},
#define OWN(symbol) {#symbol, names::symbol},
#include "engine/hal/attribute_symbols.def"
#undef SYMBOL
#undef OWN
  };
  const auto found = meanings.find(symbol);
  return found != meanings.end() ? found->second : std::string_view();
}
