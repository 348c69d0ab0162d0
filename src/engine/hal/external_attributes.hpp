// Attributes that the storage library lacks. They stand in the devices' replies to commands.
#pragma once

#include <map>
#include <string>

#include "engine/hal/storage_api_interface.hpp"
#include "engine/runtime/output.hpp"

namespace hal {

/// By the attributes' names.
using AttributeValues = std::map<std::string, std::string, std::less<>>;

/// What is known of a device.
struct KnownAttributes {
  AttributeValues values;
  std::map<const void*, int> reads;  ///< how often each reply was fetched that tells some of them
};

/// A device, and what is at hand to learn about it.
struct ExternalDevice {
  StorageApiInterface& hardware;  ///< gets the commands
  StorageApiInterface& cache;     ///< is asked for what else must be known of the device
  const std::string& id;
  KnownAttributes& known;
  PrintInterface* log;  ///< can be null
};

/// Adds the attribute to the device's values, and whatever else the same reply tells. One that the device doesn't
/// tell gets no value; a reply without it is fetched twice at most, so a command that failed gets another chance.
/// False: devices of its type have no such attribute.
bool read_external_attribute(const ExternalDevice& device, std::string_view name);

}  // namespace hal
