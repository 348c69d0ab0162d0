#include "host/esxi_host.hpp"

#include <fcntl.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <thread>

#include "host/child_process.hpp"
#include "host/file.hpp"
#include "host/health_library.hpp"

namespace host {
namespace {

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

  std::size_t do_write(ConstBytes packet) override {
    return static_cast<std::size_t>(std::max<ssize_t>(0, file_.write(packet.data(), packet.size())));
  }
  std::size_t do_read(Bytes packet) override {
    return static_cast<std::size_t>(std::max<ssize_t>(0, file_.read(packet.data(), packet.size())));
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

int EsxiHost::do_write_entry(const std::string& path, ConstBytes content) {
  const File file(path, O_WRONLY);
  if (file.descriptor() < 0) return errno;
  const ssize_t count = file.write(content.data(), content.size());
  if (count < 0) return errno;
  return static_cast<std::size_t>(count) == content.size() ? 0 : EIO;
}

int EsxiHost::do_remove_entry(const std::string& path) { return ::unlink(path.c_str()) == 0 ? 0 : errno; }

std::optional<std::string> EsxiHost::do_read_memory(std::uint64_t address, std::size_t length) {
  return File("/dev/mem", O_RDONLY).mapped(address, length);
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

ChildResult EsxiHost::do_run(const std::vector<std::string>& words, std::chrono::milliseconds time_limit,
                             AtLimit at_limit) {
  return run_child(words, time_limit, at_limit);
}

std::chrono::system_clock::time_point EsxiHost::now() { return std::chrono::system_clock::now(); }

std::chrono::steady_clock::time_point EsxiHost::steady_now() { return std::chrono::steady_clock::now(); }

void EsxiHost::do_sleep(std::chrono::milliseconds time) { std::this_thread::sleep_for(time); }

}  // namespace host
