#include "simulator/declaration.hpp"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

#include "base/text.hpp"

namespace simulator {
namespace {

constexpr std::string_view blanks = " \t\r";

/// Takes the next word off the line. Blanks between quotes belong to it; the quotes do not.
std::string take_word(std::string_view& line) {
  line.remove_prefix(std::min(line.find_first_not_of(blanks), line.size()));
  std::string word;
  bool quoted = false;
  std::size_t i = 0;
  for (; i < line.size() && (quoted || blanks.find(line[i]) == blanks.npos); ++i) {
    if (line[i] == '"')
      quoted = !quoted;
    else
      word += line[i];
  }
  if (quoted) throw std::invalid_argument("a quotation mark is not closed");
  line.remove_prefix(i);
  return word;
}

}  // namespace

Declaration::Declaration(std::string_view line) : kind_(take_word(line)) {
  for (std::string word = take_word(line); !word.empty(); word = take_word(line)) {
    const auto equals = word.find('=');
    if (equals == word.npos) throw std::invalid_argument("'" + word + "' is not a setting of the form name=value");
    settings_.push_back({word.substr(0, equals), word.substr(equals + 1)});
  }
}

std::string Declaration::get(std::string_view name, std::string_view fallback) const {
  const std::lock_guard lock(mutex_);
  const auto setting = std::ranges::find(settings_, name, &Setting::name);
  if (setting == settings_.end()) return std::string(fallback);
  setting->known = true;
  return setting->value;
}

std::uint8_t Declaration::number(std::string_view name, std::uint8_t fallback) const {
  const std::string text = get(name, std::to_string(fallback));
  if (const auto number = number_in<std::uint8_t>(text)) return *number;
  throw std::invalid_argument(std::string(name) + " is a number up to 255, not '" + text + "'");
}

std::chrono::milliseconds Declaration::seconds(std::string_view name) const {
  const std::string text = get(name, "0");
  char* end = nullptr;
  const double seconds = std::strtod(text.c_str(), &end);
  if (text.empty() || *end != 0 || !(seconds >= 0 && seconds <= 3600))
    throw std::invalid_argument(std::string(name) + " is a number of seconds up to 3600, not '" + text + "'");
  return std::chrono::round<std::chrono::milliseconds>(std::chrono::duration<double>(seconds));
}

void Declaration::set(std::string_view name, std::string_view value) {
  {
    const std::lock_guard lock(mutex_);
    const auto setting = std::ranges::find(settings_, name, &Setting::name);
    if (value.empty())
      std::erase_if(settings_, [&](const Setting& candidate) { return candidate.name == name; });
    else if (setting != settings_.end())
      setting->value = value;
    else
      settings_.push_back({std::string(name), std::string(value), true});
  }
  on_change();
}

std::string Declaration::unknown() const {
  const auto setting = std::ranges::find(settings_, false, &Setting::known);
  return setting == settings_.end() ? "" : setting->name;
}

std::string Declaration::line() const {
  const std::lock_guard lock(mutex_);
  std::string line = kind_;
  for (const auto& [name, value, known] : settings_) {
    const bool quoted = value.empty() || value.find_first_of(blanks) != value.npos;
    line += " " + name + "=" + (quoted ? '"' + value + '"' : value);
  }
  return line;
}

}  // namespace simulator
