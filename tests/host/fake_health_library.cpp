// Stands in for the health driver's library: its one node is number 7, and writes the request and the size of a record
// into it.
#include <fcntl.h>

#include <cstdint>
#include <cstring>

namespace {
int open_nodes = 0;
}

extern "C" {

__attribute__((visibility("default"))) int qnOpenRequest(const char* path, int flags) {
  if (std::strcmp(path, "/dev/zrkhealth/crom") != 0 || flags != O_RDWR) return -1;
  ++open_nodes;
  return 7;
}

__attribute__((visibility("default"))) int qnCloseRequest(int descriptor) {
  open_nodes -= descriptor == 7;
  return 0;
}

__attribute__((visibility("default"))) int qnIoctlRequest(int descriptor, unsigned request, std::uint8_t* record,
                                                          unsigned size) {
  if (descriptor != 7 || request == 0) return -1;
  record[0] = static_cast<std::uint8_t>(request);
  record[1] = static_cast<std::uint8_t>(size);
  return 0;
}

__attribute__((visibility("default"))) int fake_open_nodes() { return open_nodes; }
}
