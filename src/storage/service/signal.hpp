// A signal from one process to another:
//
//   Common::Synchronization::WaitSem("flashed");    // in the one
//   Common::Synchronization::SignalSem("flashed");  // in the other
//
// Its name can't be that of a Mutex.
#pragma once

#include <string>

#include "host/named_lock.hpp"

namespace Common::Synchronization {

/// Wakes one who waits. False when that failed.
inline bool SignalSem(const std::string& name) { return host::send_signal(name) == 0; }

/// Waits for the next signal: one that came before doesn't count. False when that can't be told.
inline bool WaitSem(const std::string& name) { return host::await_signal(name) == 0; }

/// Gives the name free, once nobody waits any more.
inline bool ClearSem(const std::string& name) { return host::forget_signal(name) == 0; }

}  // namespace Common::Synchronization
