// How the engine reports a failure: an exception that knows where it was raised and gains details on its way.
#pragma once

#include <concepts>
#include <exception>
#include <ios>
#include <source_location>
#include <sstream>
#include <string>
#include <type_traits>
#include <utility>

#include "engine/runtime/printable.hpp"

/// The base of all of the engine's exceptions. Its text is what failed, and the details in a line below:
///
///   throw DuplicateChildException() << "Adding second child device ID " << id;
class RuntimeExceptionBase : public std::exception, public PrintableInterface {
 public:
  explicit RuntimeExceptionBase(std::string description, std::source_location where = std::source_location::current());
  /// Passes on what another library threw.
  explicit RuntimeExceptionBase(const std::exception& cause,
                                std::source_location where = std::source_location::current());

  /// The text. It tells the place as well once details were added to an exception that had been thrown already.
  const char* what() const noexcept override { return message_.c_str(); }
  std::string getMessage() const { return buildMessage(false); }
  /// The text with the place in front.
  std::string toStr() const override { return buildMessage(true); }
  /// "src/engine/hal/device_base.cpp:12".
  std::string where() const;

  RuntimeExceptionBase(const RuntimeExceptionBase& other);
  RuntimeExceptionBase& operator=(const RuntimeExceptionBase&) = default;

  /// Adds to the details. Manipulators such as std::hex hold for what follows. Never throws.
  template <class T>
  void appendDetail(const T& value) noexcept {
    try {
      std::ostringstream text;
      text.flags(format_);
      text << value;
      format_ = text.flags();
      detail_ += text.str();
      message_ = toStr();
    } catch (const std::exception&) {  // the exception itself matters more than its details
    }
  }

 private:
  std::string buildMessage(bool with_location) const;

  std::string description_;
  std::source_location where_;
  std::string detail_;
  std::string message_;
  std::ios_base::fmtflags format_ = std::ios_base::skipws | std::ios_base::dec;
};

/// Adds a detail and keeps the exception's own type, so that it can be thrown in the same line.
template <class Exception, class T>
requires std::derived_from<std::remove_cvref_t<Exception>, RuntimeExceptionBase> Exception && operator<<(
    Exception&& exception, const T& value) {
  exception.appendDetail(value);
  return std::forward<Exception>(exception);
}

/// An exception of one fixed text, declared within the class that raises it.
#define FW_EXCEPTION(Name, Base, text)                                                                 \
  struct Name : Base {                                                                                 \
    explicit Name(std::source_location place = std::source_location::current()) : Base(text, place) {} \
  }
