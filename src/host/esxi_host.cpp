#include "host/esxi_host.hpp"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <thread>

#include "host/health_library.hpp"

extern char** environ;

namespace host {
namespace {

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

class Node : public DeviceNode {
 public:
  Node(const std::string& path, int flags) : file_(path, flags) {}
  ~Node() override {
    const MustFinish closing;
    watched("", {}, [&] {
      file_.close();
      return true;
    });
  }

  bool open() const { return file_.descriptor() >= 0; }

 private:
  int do_control(unsigned long request, const Record& record) override {
    if (!record.sound()) return EINVAL;
    return ::ioctl(file_.descriptor(), request, address_of(record)) < 0 ? errno : 0;
  }

  File file_;
};

}  // namespace

Opened<DeviceNode> EsxiHost::do_open_node(const std::string& path, Access access) {
  const int flags = access == Access::read ? O_RDONLY | O_NONBLOCK : O_RDWR;
  if (path.starts_with(health_nodes)) return open_health_node(path, flags);
  auto node = std::make_unique<Node>(path, flags);
  if (!node->open()) return {nullptr, errno};
  return {std::move(node)};
}

Opened<ManagementSession> EsxiHost::do_open_session(const ManagementSignature& signature) {
  return vmkernel_.open_session(signature);
}

std::optional<std::string> EsxiHost::system_version() { return vmkernel_.system_version(); }

std::optional<std::string> EsxiHost::do_read_entry(const std::string& path, std::size_t limit) {
  File file(path, O_RDONLY);
  std::string text;
  if (file.descriptor() < 0 || !file.read_into(text, limit)) return std::nullopt;
  return text;
}

std::vector<std::string> EsxiHost::list_entries(const std::string& path) {
  std::vector<std::string> names;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error))
    names.push_back(entry->path().filename());
  std::sort(names.begin(), names.end());
  return names;
}

Link EsxiHost::link_at(const std::string& path) {
  std::error_code error;
  if (!std::filesystem::is_symlink(std::filesystem::symlink_status(path, error))) return Link::none;
  const auto target = std::filesystem::status(path, error);
  const bool is_node = std::filesystem::is_character_file(target) || std::filesystem::is_block_file(target);
  return is_node ? Link::to_device_node : Link::elsewhere;
}

ChildResult EsxiHost::do_run(const std::vector<std::string>& words) {
  constexpr int not_started = 127;
  int ends[2];
  if (words.empty() || ::pipe2(ends, O_CLOEXEC) != 0) return {not_started, ""};
  File output(ends[0]), input(ends[1]);
  ::fcntl(output.descriptor(), F_SETFL, O_NONBLOCK);

  std::vector<char*> arguments;
  for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_adddup2(&files, input.descriptor(), STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, input.descriptor(), STDERR_FILENO);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
  pid_t child = 0;
  const int error = ::posix_spawnp(&child, arguments[0], &files, &attributes, arguments.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (error) return {not_started, ""};

  input.close();
  ChildResult result{-1, ""};
  int status = 0;
  pid_t ended = 0;
  for (bool open = true; ended == 0;) {
    pollfd more{output.descriptor(), POLLIN, 0};
    if (open) ::poll(&more, 1, 100);
    do ended = ::waitpid(child, &status, open ? WNOHANG : 0);
    while (ended < 0 && errno == EINTR);
    // After the wait, so that what the child wrote before it ended is there.
    if (open) open = !output.read_into(result.output, std::string::npos);
  }
  if (ended == child) result.status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return result;
}

std::chrono::system_clock::time_point EsxiHost::now() { return std::chrono::system_clock::now(); }

void EsxiHost::do_sleep(std::chrono::milliseconds time) { std::this_thread::sleep_for(time); }

}  // namespace host
