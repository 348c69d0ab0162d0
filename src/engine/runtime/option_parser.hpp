// The options of the command line: what there is to choose from, what was given, and the text that explains it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/runtime/exception.hpp"

/// Takes "-s", "-sf", "-uFILE", "-u FILE", "--usexml=FILE" and "--usexml FILE". An option that is given again replaces
/// its argument. The word "--" ends the options.
class OptionParser : public PrintableInterface {
 public:
  /// An optional argument is not taken from the next word when that is an option itself; a required one always is.
  enum ArgumentKind { NO_ARG, REQUIRE_ARG, OPTIONAL_ARG };

  FW_EXCEPTION(FailedParseException, RuntimeExceptionBase, "Error while parsing arguments");
  FW_EXCEPTION(InvalidOptionException, RuntimeExceptionBase, "Error while parsing an option/argument");
  FW_EXCEPTION(DuplicateOptionException, RuntimeExceptionBase, "Option specified twice");

  /// Declares an option. The letter can be '?' too; an unknown word that ends with "?" then stands for it. The long
  /// name can be empty. Without a help text the option doesn't appear in the usage text.
  void onOpt(char letter, const std::string& longName, ArgumentKind kind, const std::string& help);
  void onOpt(const std::string& longName, ArgumentKind kind, const std::string& help);

  /// The first word is the program's name. The options before a wrong one count as given.
  void parse(int count, const char* const* words);

  /// False for an option that wasn't declared.
  bool hasOpt(char letter) const;
  bool hasOpt(std::string_view longName) const;

  /// Empty when there was none.
  std::string getOptArg(char letter) const;
  std::string getOptArg(std::string_view longName) const;

  /// The words behind "--".
  const std::vector<std::string>& getAdditionArguments() const { return additional_; }

  /// The usage text: a line for each option.
  std::string toStr() const override;

 private:
  struct Option {
    char letter;  ///< 0 when it has none
    std::string name;
    ArgumentKind kind;
    std::string help;
    bool given = false;
    std::string argument = {};

    std::string usage() const;
  };
  class CommandLine;

  void add(Option option);

  std::vector<Option> options_;
  std::vector<std::string> additional_;
};
