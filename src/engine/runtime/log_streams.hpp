// The outputs of the component's log. A text that can't be written is no failure: a full or vanished disk must never
// stop a flash. Any thread may write.
#pragma once

#include <ostream>
#include <string>

#include "engine/runtime/exception.hpp"
#include "engine/runtime/files.hpp"
#include "engine/runtime/output.hpp"
#include "engine/runtime/synchronization.hpp"

/// A log file, and all of its text in memory. When the file can't be written, it is opened again and gets the whole
/// text. Until it has a file, the log is in memory only, and opening one doesn't write what was logged before.
class FileLogStream : public OutputInterface {
 public:
  FW_EXCEPTION(FailedOpenException, RuntimeExceptionBase, "Failed to open stream");

  /// The directory is created as soon as the log is opened in it. Any other must exist.
  explicit FileLogStream(std::string own_directory = "") : own_directory_(std::move(own_directory)) {}

  /// Goes on in another file, behind what is in it. An empty path: in memory only.
  void reopen(const std::string& path);
  /// Goes on in a new file. Where the name is taken, "a.log" becomes "a_2.log".
  void create(const std::string& path);
  std::string getPath() const;

  std::string readBuffer() const;
  /// The system's reason why the file lacks a part of the text; 0 when it has all.
  int failure() const;

  /// Whether each line begins with the time.
  void toggleTimestamp(bool on);
  /// "[ Dec 5 09:03:07 ] "
  static std::string timestamp();

  /// Returns the size, even of a text that didn't reach the file.
  std::int64_t write(const void* data, std::size_t size) override;
  using OutputInterface::write;

 private:
  using Mode = FileManager::FileHandler::Mode;

  /// Returns the system's reason when the file isn't open afterwards.
  int open(const std::string& path, Mode mode = Mode::append);
  void require_open(const std::string& path, int error) const;
  std::string format(const std::string& text) const;
  bool append(const std::string& text);

  mutable CommonMutex mutex_;
  const std::string own_directory_;
  FileManager::FileHandler file_;
  std::string text_;
  int failure_ = 0;
  bool timestamps_ = false;
};

/// Standard output or standard error, where a person reads. What devices and drivers say of themselves can't move the
/// cursor there. A thread that is watched may wait for the person.
class OutputLogStream : public OutputInterface {
 public:
  explicit OutputLogStream(std::ostream& stream) : stream_(stream) {}

  std::int64_t write(const void* data, std::size_t size) override;
  using OutputInterface::write;

 private:
  CommonMutex mutex_;
  std::ostream& stream_;
};
