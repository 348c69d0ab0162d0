#include "engine/runtime/files.hpp"

#include <unistd.h>

#include <filesystem>
#include <utility>

namespace FileManager {

bool FileInterface::exists(const std::string& path) { return access(path.c_str(), R_OK) == 0; }

std::string FileInterface::join(std::string_view directory, std::string_view name) {
  return std::string(directory) + "/" + std::string(name);
}

std::string FileInterface::basename(std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); }

FileHandler::FileHandler(std::string path, Mode mode)
    : path_(std::move(path)),
      file_(std::fopen(path_.c_str(), mode == Mode::read    ? "rb"
                                      : mode == Mode::write ? "wb"
                                                            : "ab")) {
  if (file_) std::setvbuf(file_.get(), nullptr, _IONBF, 0);  // so that a write tells at once whether it failed
}

std::optional<std::string> FileHandler::read() {
  if (!file_) return {};
  std::string text;
  char block[1 << 16];
  while (const std::size_t size = std::fread(block, 1, sizeof block, file_.get())) text.append(block, size);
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
