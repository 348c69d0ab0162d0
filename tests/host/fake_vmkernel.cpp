// Stands in for the libraries of ESXi: a driver whose callback 18 fills the buffer that its record points to.
#include <cstdarg>
#include <cstdint>
#include <cstring>

namespace {
int open_sessions = 0;
}

extern "C" {

__attribute__((visibility("default"))) int vmk_MgmtUserInit(const void* signature, std::uint64_t, void** handle) {
  const bool known = std::strcmp(static_cast<const char*>(signature) + 4, "fake.api") == 0;
  if (!known) return 42;
  *handle = &open_sessions;
  ++open_sessions;
  return 0;
}

__attribute__((visibility("default"))) int vmk_MgmtUserBegin(void*) { return 0; }

__attribute__((visibility("default"))) int vmk_MgmtUserCallbackInvokeInt(void*, std::uint64_t, std::uint64_t callback,
                                                                         std::uint32_t count, ...) {
  std::va_list records;
  va_start(records, count);
  const auto* const number = va_arg(records, std::uint8_t*);
  const auto* const packet = va_arg(records, std::uint8_t*);
  va_end(records);
  if (callback != 18 || count != 2) return 43;
  char* buffer;
  std::memcpy(&buffer, packet + 4, sizeof buffer);
  std::memset(buffer, *number, 4);
  return 0;
}

__attribute__((visibility("default"))) int vmk_MgmtUserDestroy(void*) {
  --open_sessions;
  return 0;
}

__attribute__((visibility("default"))) int fake_open_sessions() { return open_sessions; }

__attribute__((visibility("default"))) int VmkuserVersion_GetSystemVersion(char*, char* version, char*, char*, char*,
                                                                           std::uint32_t*) {
  std::strcpy(version, "8.0.2");
  return 0;
}
}
