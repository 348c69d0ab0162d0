// Where text goes: files, logs, the console and the devices' own logs are all written the same way.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <sstream>
#include <string>

class WriteInterface {
 public:
  virtual ~WriteInterface() = default;

  /// How many bytes were written, or -1.
  virtual std::int64_t write(const void* data, std::size_t size) = 0;
  virtual std::int64_t write(const char* text) { return text ? write(text, std::strlen(text)) : -1; }
};

class OutputStreamableInterface : public WriteInterface {
 public:
  template <class T>
  OutputStreamableInterface& operator<<(const T& value) {
    std::ostringstream text;
    text << value;
    const std::string whole = text.str();
    write(whole.data(), whole.size());
    return *this;
  }
};

class PrintInterface {
 public:
  virtual ~PrintInterface() = default;

  /// How many bytes were printed, or -1.
  virtual int print(const char* text) = 0;

  /// Text of any length.
  int printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
  /// The arguments can be used again afterwards.
  int printf(const char* format, std::va_list& arguments) __attribute__((format(printf, 2, 0)));
};

/// One channel with all the ways to write into it.
class OutputInterface : public OutputStreamableInterface, public PrintInterface {
 public:
  int print(const char* text) override { return static_cast<int>(write(text)); }
};
