// Where text can go: to the console, to a file, or into memory. Each can be registered with the log.
#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "storage/common/debug_logger.hpp"

namespace Common {

class OutputStreamToConsole : public OutputStream {
 public:
  void Accept(std::string_view text) override {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
  }
};

/// What was accepted is in the file at once, so that it survives a crash. When the file can't be opened, text is lost.
class OutputStreamToFile : public OutputStream {
 public:
  OutputStreamToFile(const std::filesystem::path& path, bool append)
      : file_(path, append ? std::ios::app : std::ios::trunc) {}

  void Accept(std::string_view text) override { file_ << text << std::flush; }

 private:
  std::ofstream file_;
};

/// Into the log, at the level of commands. It can't be registered there itself.
class OutputStreamToLog : public OutputStream {
 public:
  void Accept(std::string_view text) override { DebugLogger::LogMessage(DebugLogger::command, text); }
};

class OutputStreamToBuffer : public OutputStream {
 public:
  void Accept(std::string_view text) override { text_ += text; }
  const std::string& buffer() const { return text_; }

 private:
  std::string text_;
};

}  // namespace Common
