// Ordinary files: logs, XML files and firmware images. Nothing here throws when a file can't be used.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/runtime/output.hpp"

namespace FileManager {

namespace FileInterface {

/// Whether there is something at the path that may be read.
bool exists(const std::string& path);

/// Whether it is a file that only its user can have put there, and only he can change: root, in a run. What somebody
/// else left there must not be run.
bool is_own(const std::string& path);

std::string join(std::string_view directory, std::string_view name);

/// What follows the last "/".
std::string basename(std::string_view path);

/// Why a FileHandler has no file, by the errno that it left.
std::string why_closed(int error);

}  // namespace FileInterface

/// An open file. It is closed with the object.
class FileHandler : public OutputInterface {
 public:
  enum class Mode {
    read,
    write,   ///< creates the file, or empties it unless it has a second name. Follows links of root and the caller only
    append,  ///< creates the file. Nothing is written to what somebody else can have put there to lead elsewhere
    create,  ///< fails when the name is taken
  };

  /// No file.
  FileHandler() = default;
  FileHandler(std::string path, Mode mode);

  bool isOpen() const { return file_ != nullptr; }
  const std::string& getPath() const { return path_; }
  /// -1 when the file isn't open.
  int descriptor() const { return file_ ? fileno(file_.get()) : -1; }

  /// All that follows; nothing when it can't be read to its end, or is longer than `most`, by default more than any
  /// firmware.
  std::optional<std::string> read(std::size_t most = 256 << 20);

  /// The bytes are with the system when this returns. Fewer than were given: the disk is full, for example.
  std::int64_t write(const void* data, std::size_t size) override;
  using OutputInterface::write;

 private:
  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };

  std::string path_;
  std::unique_ptr<std::FILE, Close> file_;
};

class Directory {
 public:
  explicit Directory(std::string path) : path_(std::move(path)) {}

  const std::string& getPath() const { return path_; }
  /// What it holds now, in the system's order, without "." and "..". A directory that can't be read holds nothing.
  std::vector<std::string> names() const;

 private:
  std::string path_;
};

}  // namespace FileManager
