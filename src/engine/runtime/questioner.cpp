#include "engine/runtime/questioner.hpp"

#include <cctype>
#include <charconv>
#include <set>
#include <string_view>

#include "base/text.hpp"
#include "engine/runtime/extensions.hpp"

using namespace Extensions;

namespace {

using Selection = std::set<std::size_t>;

/// Adds what one piece of an answer names: "3", "3-5", "ALL" or "NONE". False when it isn't valid.
bool add(Selection& selection, std::string_view piece, std::size_t count) {
  if (piece == "N" || piece == "NONE") return selection.empty();
  long long first = 1, last = static_cast<long long>(count);
  if (piece != "A" && piece != "ALL") {
    const char* const end = piece.data() + piece.size();
    const auto [rest, error] = std::from_chars(piece.data(), end, first);
    if (error != std::errc()) return false;
    last = first;
    if (rest != end && *rest == '-') {
      const std::errc range = std::from_chars(rest + 1, end, last).ec;  // "3-" is 3
      if (range != std::errc::invalid_argument && (range != std::errc() || last <= first)) return false;
    }
  }
  if (first < 1 || last > static_cast<long long>(count)) return false;
  for (; first <= last; ++first) selection.insert(static_cast<std::size_t>(first - 1));
  return true;
}

/// What an answer such as "1, 3-5" chooses, or nothing when it isn't valid.
std::optional<Selection> parse(const std::string& answer, std::size_t count) {
  const auto digit = [](char c) { return c >= '0' && c <= '9'; };
  std::string input;
  bool blank = false;
  for (const char c : upper_case(answer)) {
    if (std::isspace(static_cast<unsigned char>(c))) {
      blank = true;
      continue;
    }
    if (blank && digit(c) && !input.empty() && digit(input.back())) return {};  // "1 2" doesn't mean 12
    input += c;
    blank = false;
  }
  if (input.find_first_not_of("0123456789,-ALLNONE") != input.npos) return {};
  Selection selection;
  for (const std::string& piece : String::split(input, ","))
    if (!add(selection, piece, count)) return {};
  return selection;
}

}  // namespace

std::vector<std::size_t> Questioner::userSelectFromMenu(const std::vector<std::string>& options,
                                                        const std::string& question, std::size_t pageSize) {
  if (options.empty()) throw EmptyOptionListException();
  std::size_t shown = 0;
  for (const std::vector<std::string>& page : Vector::split(options, pageSize)) {
    if (shown > 0) {
      ask("[ENTER]");
      questions_ << "\n";
    }
    print_menu(page, shown + 1);
    shown += page.size();
  }
  for (;;) {
    const std::string answer = getUserInput(question + "[#,#-#,(A)ll,(N)one]> ");
    if (const auto selection = parse(answer, options.size())) return {selection->begin(), selection->end()};
    complaints_ << "Invalid input, please try again \n";
  }
}

std::string Questioner::getUserInput(const std::string& question, const std::string& by_default) {
  for (;;) {
    const std::string answer = ask(question);
    if (!answer.empty()) return answer;
    if (!by_default.empty()) return by_default;
  }
}

bool Questioner::yesOrNo(const std::string& question, std::optional<bool> by_default) {
  const std::string prompt = question + (!by_default ? "(y/n)? " : *by_default ? "(Y/n)? " : "(y/N)? ");
  for (;;) {
    const std::string answer = upper_case(getUserInput(prompt, !by_default ? "" : *by_default ? "Y" : "N"));
    if (answer == "Y" || answer == "YES") return true;
    if (answer == "N" || answer == "NO") return false;
    complaints_ << "Invalid input, please try again\n";
  }
}

void Questioner::print_menu(const std::vector<std::string>& page, std::size_t first_number) {
  const std::size_t width = std::to_string(first_number + page.size()).size() + 2;
  for (std::size_t i = 0; i < page.size(); ++i) {
    std::string label = std::to_string(first_number + i) + ")";
    label.resize(width, ' ');
    questions_ << label + String::without_controls(page[i]) + "\n";
  }
}

std::string Questioner::ask(const std::string& prompt) {
  questions_ << prompt;
  std::string answer;
  std::getline(answers_, answer);
  // Without its line end it may be only the beginning of an answer.
  if (!answers_ || answers_.eof()) throw EndOfInputException();
  return answer;
}
