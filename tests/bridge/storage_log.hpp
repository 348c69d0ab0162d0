// The engine's storage hardware with a log that can be read.
#pragma once

#include <string>

#include "engine/hal/open_storage.hpp"

struct StorageLog : PrintInterface {
  std::string text;

  int print(const char* line) override {
    text += line;
    return 0;
  }
  bool has(const std::string& words) const { return text.find(words) != text.npos; }
};
