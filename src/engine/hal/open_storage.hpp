// Where the engine gets its storage hardware from. The bridge to the storage library defines this function; a test
// defines its own.
#pragma once

#include <memory>

#include "engine/hal/storage_api_interface.hpp"
#include "engine/runtime/output.hpp"

namespace hal {

/// Nothing is looked for yet: that is what reenumerate() does. The log, if any, must outlive the hardware.
std::shared_ptr<StorageApiInterface> open_storage(PrintInterface* log);

}  // namespace hal
