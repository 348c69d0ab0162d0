// Questions to the person at the console.
#pragma once

#include <cstddef>
#include <iostream>
#include <optional>
#include <string>
#include <vector>

#include "engine/runtime/exception.hpp"
#include "engine/runtime/log_streams.hpp"

class Questioner {
 public:
  FW_EXCEPTION(EmptyOptionListException, RuntimeExceptionBase, "No options listed for menu printout");
  FW_EXCEPTION(EndOfInputException, RuntimeExceptionBase, "The input ended before the question was answered");

  explicit Questioner(std::istream& answers = std::cin, std::ostream& questions = std::cout,
                      std::ostream& complaints = std::cerr)
      : answers_(answers), questions_(questions), complaints_(complaints) {}

  /// Shows the options as a menu, a page at a time (a page size of 0: all at once), and asks until the answer is valid.
  /// Returns the places of the chosen ones, counted from 0, in ascending order.
  std::vector<std::size_t> userSelectFromMenu(const std::vector<std::string>& options, const std::string& question,
                                              std::size_t pageSize);

  /// Asks until there is an answer. An empty one is the default, if there is any.
  std::string getUserInput(const std::string& question, const std::string& by_default = "");

  /// Asks until the answer is yes or no. An empty one is the default, if there is any.
  bool yesOrNo(const std::string& question, std::optional<bool> by_default = {});

 private:
  void print_menu(const std::vector<std::string>& page, std::size_t first_number);
  std::string ask(const std::string& prompt);

  std::istream& answers_;
  OutputLogStream questions_;
  OutputLogStream complaints_;
};
