// The libraries with which ESXi lets a program talk to native drivers and tells its version. They are looked up at run
// time, so that the engine also loads where they are missing.
#pragma once

#include <string>

#include "host/host.hpp"

namespace host {

class Vmkernel {
 public:
  explicit Vmkernel(const std::string& management_library = "libvmkmgmt.so",
                    const std::string& user_library = "libvmkuser.so");

  Opened<ManagementSession> open_session(const ManagementSignature& signature) const;
  std::optional<std::string> system_version() const;

 private:
  void* management_;
  void* user_;
};

/// Writes the addresses of the attached buffers into a sound record, and returns the record's own.
void* address_of(const Record& record);

}  // namespace host
