// The kinds of replacement in a text that no run needs.
#pragma once

#include <string>
#include <string_view>

#include "base/text.hpp"

namespace Extensions::String {

/// As replaceAll, whatever the case in which `from` stands in the text. What isn't replaced keeps its own.
inline std::string replaceAlli(std::string_view text, std::string_view from, std::string_view to) {
  const std::string upper_text = upper_case(text), upper_from = upper_case(from);
  std::string result;
  std::size_t start = 0;
  for (std::size_t at; !from.empty() && (at = upper_text.find(upper_from, start)) != text.npos;
       start = at + from.size())
    result.append(text.substr(start, at - start)).append(to);
  return result.append(text.substr(start));
}

}  // namespace Extensions::String
