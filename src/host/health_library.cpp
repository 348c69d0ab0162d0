#include "host/health_library.hpp"

#include <dlfcn.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "host/vmkernel.hpp"

namespace host {
namespace {

using OpenCall = int(const char* path, int flags);
using CloseCall = int(int descriptor);
using ControlCall = int(int descriptor, unsigned request, void* record);
using SizedControlCall = int(int descriptor, unsigned request, void* record, unsigned size);

class HealthNode : public DeviceNode {
 public:
  HealthNode(void* library, int version)
      : open_(reinterpret_cast<OpenCall*>(dlsym(library, "qnOpenRequest"))),
        close_(reinterpret_cast<CloseCall*>(dlsym(library, "qnCloseRequest"))),
        control_(dlsym(library, "qnIoctlRequest")),
        takes_size_(version > 2) {}

  ~HealthNode() override {
    const MustFinish closing;
    if (descriptor_ != closed) watched("", {}, [&] { return close_(descriptor_); });
  }

  bool usable() const { return open_ && close_ && control_; }
  bool open(const std::string& path, int flags) {
    descriptor_ = open_(path.c_str(), flags);
    return descriptor_ != closed;
  }

 private:
  static constexpr int closed = -1;

  int do_control(unsigned long request, const Record& record) override {
    if (!record.sound()) return EINVAL;
    const auto number = static_cast<unsigned>(request), size = static_cast<unsigned>(record.bytes.size());
    void* const address = address_of(record);
    const int status = takes_size_ ? reinterpret_cast<SizedControlCall*>(control_)(descriptor_, number, address, size)
                                   : reinterpret_cast<ControlCall*>(control_)(descriptor_, number, address);
    return status == 0 ? 0 : EIO;
  }

  OpenCall* open_;
  CloseCall* close_;
  void* control_;
  bool takes_size_;
  int descriptor_ = closed;
};

}  // namespace

Opened<DeviceNode> open_health_node(const std::string& path, int flags, const std::string& library) {
  // Only the name of the file behind the link tells the version.
  std::error_code error;
  const std::string file = std::filesystem::read_symlink(library, error);
  int version = 0, minor = 0;
  if (std::sscanf(file.c_str(), "libqnasmintrfc.so.%d.%d", &version, &minor) != 2) return {nullptr, ENOENT};

  void* const loaded = dlopen(library.c_str(), RTLD_NOW);
  if (!loaded) return {nullptr, ENOENT};
  auto node = std::make_unique<HealthNode>(loaded, version);
  if (!node->usable()) {
    dlclose(loaded);
    return {nullptr, ENOENT};
  }
  if (!node->open(path, flags)) return {nullptr, ENXIO};
  return {std::move(node)};
}

}  // namespace host
