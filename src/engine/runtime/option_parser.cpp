#include "engine/runtime/option_parser.hpp"

#include <algorithm>
#include <utility>

namespace {

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

auto* find(auto& options, char letter) {
  const auto found = std::ranges::find(options, letter, [](const auto& option) { return option.letter; });
  return letter == 0 || found == options.end() ? nullptr : &*found;
}

auto* find(auto& options, std::string_view name) {
  const auto found = std::ranges::find(options, name, [](const auto& option) { return option.name; });
  return name.empty() || found == options.end() ? nullptr : &*found;
}

}  // namespace

/// The words, and where in them the parser stands.
class OptionParser::CommandLine {
 public:
  CommandLine(std::vector<Option>& options, int count, const char* const* words) : options_(options) {
    for (int i = 1; i < count && words[i]; ++i) words_.emplace_back(words[i]);
  }

  /// Returns what follows the options.
  std::vector<std::string> parse() {
    for (; at_ < words_.size() && words_[at_] != "--"; ++at_) {
      const std::string& word = words_[at_];
      if (Option* const option = long_option(word)) {
        const std::size_t value = word.find('=');
        take(*option, value == word.npos ? nullptr : word.c_str() + value + 1);
      } else if (!parse_letters(word)) {
        Option* const help = word.ends_with('?') ? find(options_, '?') : nullptr;
        if (!help) throw FailedParseException() << "Unknown/Unexpected Option(s) at: " << word;
        help->given = true;
      }
    }
    words_.erase(words_.begin(), words_.begin() + std::min(at_ + 1, words_.size()));
    return std::move(words_);
  }

 private:
  Option* long_option(std::string_view word) const {
    if (word.size() < 4 || !word.starts_with("--")) return nullptr;
    return find(options_, word.substr(2, word.find('=') - 2));
  }

  Option* letter_option(std::string_view word, std::size_t position) const {
    const bool letter = word.starts_with('-') && position < word.size() && is_letter(word[position]);
    return letter ? find(options_, word[position]) : nullptr;
  }

  /// False when one of them is no option.
  bool parse_letters(const std::string& word) {
    std::size_t position = 1;
    for (; Option* const option = letter_option(word, position); ++position) {
      const char* const rest = word.c_str() + position + 1;
      take(*option, *rest ? rest : nullptr);
      if (option->kind != NO_ARG) return true;
    }
    return position > 1 && position == word.size();
  }

  /// The argument is the one within the word, if any, or else the next word.
  void take(Option& option, const char* argument) {
    option.given = true;
    if (option.kind == NO_ARG) return;
    const std::string& word = words_[at_];
    if (!argument && at_ + 1 < words_.size()) {
      const std::string& next = words_[at_ + 1];
      if (option.kind == REQUIRE_ARG || !(long_option(next) || letter_option(next, 1))) {
        argument = next.c_str();
        ++at_;
      }
    }
    if (argument) {
      option.argument = argument;
    } else if (option.kind == REQUIRE_ARG) {
      throw FailedParseException() << "Missing option argument at: " << word;
    }
  }

  std::vector<Option>& options_;
  std::vector<std::string> words_;
  std::size_t at_ = 0;
};

void OptionParser::parse(int count, const char* const* words) {
  for (Option& option : options_) {
    option.given = false;
    option.argument.clear();
  }
  additional_ = CommandLine(options_, count, words).parse();
}

void OptionParser::onOpt(char letter, const std::string& longName, ArgumentKind kind, const std::string& help) {
  if (!is_letter(letter) && letter != '?') throw InvalidOptionException() << "Option: " << letter << "\n";
  if (find(options_, letter)) throw DuplicateOptionException() << "Option: " << letter << "\n";
  add({letter, longName, kind, help});
}

void OptionParser::onOpt(const std::string& longName, ArgumentKind kind, const std::string& help) {
  if (longName.empty()) throw InvalidOptionException() << "Empty Option: \n";
  add({0, longName, kind, help});
}

void OptionParser::add(Option option) {
  const bool valid = std::ranges::all_of(option.name, [](char c) { return is_letter(c) || c == '-' || c == '_'; });
  if (!valid || option.name.starts_with('-') || option.name.starts_with('_'))
    throw InvalidOptionException() << "Option: " << option.name << "\n";
  if (find(options_, option.name)) throw DuplicateOptionException() << "Option: " << option.name << "\n";
  options_.push_back(std::move(option));
}

bool OptionParser::hasOpt(char letter) const {
  const Option* const option = find(options_, letter);
  return option && option->given;
}

bool OptionParser::hasOpt(std::string_view longName) const {
  const Option* const option = find(options_, longName);
  return option && option->given;
}

std::string OptionParser::getOptArg(char letter) const {
  if (const Option* const option = find(options_, letter)) return option->argument;
  throw InvalidOptionException() << "Unknown/unregistered short option <" << letter << ">";
}

std::string OptionParser::getOptArg(std::string_view longName) const {
  if (const Option* const option = find(options_, longName)) return option->argument;
  throw InvalidOptionException() << "Unknown/unregistered option <" << longName << ">";
}

std::string OptionParser::toStr() const {
  std::size_t width = 0;
  for (const Option& option : options_) width = std::max(width, option.usage().size() + 2);
  std::string text;
  for (const Option& option : options_) {
    if (option.help.empty()) continue;
    std::string usage = option.usage();
    usage.resize(width, ' ');
    text += usage + option.help + "\n";
  }
  return text;
}

std::string OptionParser::Option::usage() const {
  static constexpr const char* after_letter[] = {"", " <ARG>", " [ARG]"};
  static constexpr const char* after_name[] = {"", "=<ARG>", "[=ARG]"};
  if (name.empty()) return std::string("  -") + letter + after_letter[kind];
  const std::string before = letter ? std::string("  -") + letter + ", --" : "      --";
  return before + name + after_name[kind];
}
