#include "simulator/declaration.hpp"

#include <algorithm>
#include <charconv>
#include <stdexcept>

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

const Declaration::Setting* Declaration::find(std::string_view name) const {
  const auto setting = std::ranges::find(settings_, name, &Setting::name);
  if (setting == settings_.end()) return nullptr;
  setting->known = true;
  return &*setting;
}

std::string Declaration::get(std::string_view name, std::string_view fallback) const {
  const Setting* setting = find(name);
  return setting ? setting->value : std::string(fallback);
}

unsigned Declaration::number(std::string_view name, unsigned fallback) const {
  const Setting* setting = find(name);
  if (!setting) return fallback;
  const std::string& text = setting->value;
  unsigned number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc{} || end != text.data() + text.size())
    throw std::invalid_argument(setting->name + " is not a number: '" + text + "'");
  return number;
}

void Declaration::set(std::string_view name, std::string_view value) {
  std::erase_if(settings_, [&](const Setting& setting) { return setting.name == name && value.empty(); });
  if (const Setting* setting = find(name))
    const_cast<Setting*>(setting)->value = value;
  else if (!value.empty())
    settings_.push_back({std::string(name), std::string(value), true});
  on_change();
}

std::string Declaration::unknown() const {
  const auto setting = std::ranges::find(settings_, false, &Setting::known);
  return setting == settings_.end() ? "" : setting->name;
}

std::string Declaration::line() const {
  std::string line = kind_;
  for (const auto& [name, value, known] : settings_) {
    const bool quoted = value.empty() || value.find_first_of(blanks) != value.npos;
    line += " " + name + "=" + (quoted ? '"' + value + '"' : value);
  }
  return line;
}

}  // namespace simulator
