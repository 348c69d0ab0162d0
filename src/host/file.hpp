// Files of the real machine.
#pragma once

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace host {

/// An open file. System calls that a signal cut short are repeated.
class File {
 public:
  explicit File(int descriptor) : descriptor_(descriptor) {}
  File(const std::string& path, int flags) : descriptor_(::open(path.c_str(), flags | O_CLOEXEC)) {}
  File(const File&) = delete;
  File& operator=(const File&) = delete;
  ~File() { close(); }

  int descriptor() const { return descriptor_; }
  void close() {
    if (descriptor_ >= 0) ::close(descriptor_);
    descriptor_ = -1;
  }

  /// Appends what there is to read, up to `limit` bytes in all. False when it did not come to the end or the limit.
  bool read_into(std::string& text, std::size_t limit) {
    while (text.size() < limit) {
      char part[4096];
      const ssize_t count = read(part, std::min(sizeof part, limit - text.size()));
      if (count <= 0) return count == 0;
      text.append(part, static_cast<std::size_t>(count));
    }
    return true;
  }

  /// Each is a single call. It returns how many bytes went; a negative number when it failed.
  ssize_t read(void* bytes, std::size_t length) const { return TEMP_FAILURE_RETRY(::read(descriptor_, bytes, length)); }
  ssize_t write(const void* bytes, std::size_t length) const {
    return TEMP_FAILURE_RETRY(::write(descriptor_, bytes, length));
  }

  /// What stands at the offset, for files whose content can be seen only in memory; none when it can't be mapped.
  /// The file has to be long enough: a look behind its end kills the process.
  std::optional<std::string> mapped(std::uint64_t offset, std::size_t length) const {
    const std::size_t before = offset % static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE));
    const std::size_t whole = before + length;
    void* const place = ::mmap(nullptr, whole, PROT_READ, MAP_SHARED, descriptor_, static_cast<off_t>(offset - before));
    if (place == MAP_FAILED) return std::nullopt;
    std::string bytes(static_cast<const char*>(place) + before, length);
    ::munmap(place, whole);
    return bytes;
  }

 private:
  int descriptor_;
};

}  // namespace host
