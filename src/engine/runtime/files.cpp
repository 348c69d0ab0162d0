#include "engine/runtime/files.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <utility>

namespace FileManager {

bool FileInterface::exists(const std::string& path) { return access(path.c_str(), R_OK) == 0; }

bool FileInterface::is_own(const std::string& path) {
  const auto only_own = [](const std::string& name, mode_t type) {
    struct stat what {};
    return lstat(name.c_str(), &what) == 0 && (what.st_mode & S_IFMT) == type && what.st_uid == geteuid() &&
           (what.st_mode & (S_IWGRP | S_IWOTH)) == 0;
  };
  return only_own(path.substr(0, path.rfind('/')), S_IFDIR) && only_own(path, S_IFREG);
}

std::string FileInterface::join(std::string_view directory, std::string_view name) {
  return std::string(directory) + "/" + std::string(name);
}

std::string FileInterface::basename(std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); }

std::string FileInterface::why_closed(int error) {
  switch (error) {
    case ELOOP: return "it is a link or a pipe, and may lead anywhere";
    case EMLINK: return "it has a second name, and may be somebody else's file. Remove it";
    default: return std::strerror(error);
  }
}

namespace {

/// Why nothing may be written to the open file; 0 when it may. It can be somebody else's by another name, and a pipe
/// can keep the writer of a log waiting. Only a file that may be written is emptied.
int prepare(int file, FileHandler::Mode mode) {
  const bool is_replaced = mode == FileHandler::Mode::write;
  struct stat what {};
  if (fstat(file, &what) != 0) return errno;
  if (!S_ISREG(what.st_mode)) return S_ISFIFO(what.st_mode) && !is_replaced ? ELOOP : 0;
  if (what.st_nlink > 1) return EMLINK;
  return is_replaced && ftruncate(file, 0) != 0 ? errno : 0;
}

/// Whether root or the caller has put a link there. In a folder such as /tmp nobody else can exchange it.
bool is_trusted_link(const char* path) {
  struct stat what {};
  return lstat(path, &what) == 0 && S_ISLNK(what.st_mode) && (what.st_uid == 0 || what.st_uid == geteuid());
}

/// Returns null, and leaves the reason in errno.
std::FILE* open_file(const char* path, FileHandler::Mode mode) {
  using enum FileHandler::Mode;
  if (mode == read) return std::fopen(path, "rbe");
  const int special = mode == write    ? (is_trusted_link(path) ? 0 : O_NOFOLLOW)
                      : mode == create ? O_APPEND | O_EXCL
                                       : O_APPEND | O_NOFOLLOW | O_NONBLOCK;
  const int file = open(path, O_WRONLY | O_CREAT | O_CLOEXEC | special, 0666);
  if (file < 0) return nullptr;
  const int error = prepare(file, mode);
  if (error == 0) return fdopen(file, mode == write ? "wb" : "ab");
  close(file);
  errno = error;
  return nullptr;
}

}  // namespace

FileHandler::FileHandler(std::string path, Mode mode) : path_(std::move(path)), file_(open_file(path_.c_str(), mode)) {
  if (file_) std::setvbuf(file_.get(), nullptr, _IONBF, 0);  // so that a write tells at once whether it failed
}

std::optional<std::string> FileHandler::read(std::size_t most) {
  if (!file_) return {};
  std::string text;
  char block[1 << 16];
  while (const std::size_t size = std::fread(block, 1, sizeof block, file_.get())) {
    if (size > most - text.size()) return {};
    text.append(block, size);
  }
  if (std::ferror(file_.get())) return {};
  return text;
}

std::int64_t FileHandler::write(const void* data, std::size_t size) {
  return file_ ? static_cast<std::int64_t>(std::fwrite(data, 1, size, file_.get())) : -1;
}

std::vector<std::string> Directory::names() const {
  std::vector<std::string> names;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(path_, error), end; !error && entry != end; entry.increment(error))
    names.push_back(entry->path().filename());
  return names;
}

}  // namespace FileManager
