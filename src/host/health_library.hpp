// The library of the health driver that a machine's maker gives it. The driver's nodes open only through it, and it is
// looked up when one is asked for.
#pragma once

#include <string>

#include "host/host.hpp"

namespace host {

inline constexpr std::string_view health_nodes = "/dev/zrkhealth/";

/// The error is an error number: ENOENT as well where the library is missing or isn't one that is known.
Opened<DeviceNode> open_health_node(const std::string& path, int flags,
                                    const std::string& library = "/usr/lib/libqnasmintrfc.so");

}  // namespace host
