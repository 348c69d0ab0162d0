#include "engine/runtime/output.hpp"

#include <cstdio>

int PrintInterface::printf(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const int printed = printf(format, arguments);
  va_end(arguments);
  return printed;
}

int PrintInterface::printf(const char* format, std::va_list& arguments) {
  if (!format) return -1;
  std::va_list copy;
  va_copy(copy, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, copy);
  va_end(copy);
  if (length < 0) return -1;
  std::string text(static_cast<std::size_t>(length), '\0');
  va_copy(copy, arguments);
  std::vsnprintf(text.data(), text.size() + 1, format, copy);
  va_end(copy);
  return print(text.c_str());
}
