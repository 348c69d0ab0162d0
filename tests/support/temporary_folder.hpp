// A folder of its own for a test that needs files.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <stdexcept>
#include <string>
#include <system_error>

/// Removed with all that is in it at the end.
class TemporaryFolder {
 public:
  TemporaryFolder() : path_(std::filesystem::temp_directory_path() / "flash_engine.XXXXXX") {
    if (!mkdtemp(path_.data())) throw std::runtime_error("can't create " + path_);
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  ~TemporaryFolder() {
    std::error_code error;
    do std::filesystem::remove_all(path_, error);
    while (error == std::errc::directory_not_empty);  // a flash that was given up has just logged something
  }

  const std::string& path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }

 private:
  std::string path_;
};
