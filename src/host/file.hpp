// Files of the real machine.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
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
      const ssize_t count = ::read(descriptor_, part, std::min(sizeof part, limit - text.size()));
      if (count == 0) return true;
      if (count > 0)
        text.append(part, static_cast<std::size_t>(count));
      else if (errno != EINTR)
        return false;
    }
    return true;
  }

 private:
  int descriptor_;
};

}  // namespace host
