// A lock that all processes of the machine know by its name: whoever makes it has it. One that ends without giving it
// back keeps it to the next reboot.
#pragma once

#include <string>

namespace host {

/// False when another process has it, or when there can't be one.
[[nodiscard]] bool take_lock(const std::string& name);

/// Only for whoever took it. Returns 0 or an error number.
[[nodiscard]] int free_lock(const std::string& name);

/// Waits until nobody has it. Returns 0 or an error number.
[[nodiscard]] int await_lock(const std::string& name);

// A signal that they know by its name in the same way, which can't be that of a lock. All return 0 or an error number.

/// Wakes one who waits for it.
[[nodiscard]] int send_signal(const std::string& name);

/// Waits for the next one: what was sent before doesn't count.
[[nodiscard]] int await_signal(const std::string& name);

/// Gives the name free, which otherwise stays taken to the next reboot. Whoever still waits isn't reached any more.
[[nodiscard]] int forget_signal(const std::string& name);

}  // namespace host
