#include "engine/runtime/log_streams.hpp"

#include <cerrno>
#include <filesystem>
#include <utility>

#include "engine/runtime/common_time.hpp"
#include "engine/runtime/extensions.hpp"
#include "host/watch.hpp"

using Extensions::String::replaceAll;

void FileLogStream::reopen(const std::string& path) {
  const CommonLock lock(mutex_);
  const int error = open(path);
  if (!path.empty()) require_open(path, error);
}

void FileLogStream::create(const std::string& path) {
  const CommonLock lock(mutex_);
  const std::filesystem::path name(path);
  std::string free = path;
  int error = 0;
  for (int number = 2; (error = open(free, Mode::create)) == EEXIST && !file_.isOpen(); ++number)
    free = name.parent_path() / (name.stem().string() + "_" + std::to_string(number) + name.extension().string());
  require_open(free, error);
}

void FileLogStream::require_open(const std::string& path, int error) const {
  if (file_.isOpen()) return;
  throw FailedOpenException() << "The log <" << path
                              << "> can't be opened: " << FileManager::FileInterface::why_closed(error);
}

std::string FileLogStream::getPath() const {
  const CommonLock lock(mutex_);
  return file_.getPath();
}

std::string FileLogStream::readBuffer() const {
  const CommonLock lock(mutex_);
  return text_;
}

int FileLogStream::failure() const {
  const CommonLock lock(mutex_);
  return failure_;
}

void FileLogStream::toggleTimestamp(bool on) {
  const CommonLock lock(mutex_);
  timestamps_ = on;
}

std::string FileLogStream::timestamp() { return "[ " + CommonTime().toStr() + " ] "; }

std::int64_t FileLogStream::write(const void* data, std::size_t size) {
  const auto* const text = static_cast<const char*>(data);
  const CommonLock lock(mutex_);
  const std::string added = format({text, strnlen(text, size)});
  text_ += added;
  if (const std::string path = file_.getPath(); !path.empty() && !append(added)) {
    const int error = open(path);
    failure_ = append(text_) ? 0 : file_.isOpen() ? errno : error;
  }
  return static_cast<std::int64_t>(size);
}

int FileLogStream::open(const std::string& path, Mode mode) {
  std::error_code no_directory;
  if (!own_directory_.empty() && std::filesystem::path(path).parent_path() == own_directory_)
    std::filesystem::create_directories(own_directory_, no_directory);
  FileManager::FileHandler file(path, mode);
  const int error = errno;  // closing the file before would change it
  file_ = std::move(file);
  // That the name of a directory is taken, by a link to nowhere, would sound as if the file were there.
  return error == ENOENT && no_directory && no_directory.value() != EEXIST ? no_directory.value() : error;
}

std::string FileLogStream::format(const std::string& text) const {
  std::string lines = replaceAll(text, "\r\n", "\n");
  if (!timestamps_ || lines.empty()) return lines;
  const std::string time = timestamp();
  const bool ended = lines.ends_with('\n');
  if (ended) lines.pop_back();
  lines = replaceAll(lines, "\n", "\n" + time);
  if (ended) lines += '\n';
  return text_.empty() || text_.ends_with('\n') ? time + lines : lines;
}

bool FileLogStream::append(const std::string& text) {
  // A file that was deleted can still be written, but nobody would find the text.
  return FileManager::FileInterface::exists(file_.getPath()) &&
         file_.write(text.data(), text.size()) == static_cast<std::int64_t>(text.size());
}

std::int64_t OutputLogStream::write(const void* data, std::size_t size) {
  const std::string text = Extensions::String::without_controls({static_cast<const char*>(data), size}, "\n\t");
  return host::at_leisure([&] {
    const CommonLock lock(mutex_);
    const bool written = (stream_ << text << std::flush).good();
    stream_.clear();  // the next text has a chance of its own
    return written ? static_cast<std::int64_t>(size) : -1;
  });
}
