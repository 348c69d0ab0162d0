/*
 * Gives enclosures and drive cages their keys, and carries over on rediscovery what they hold
 * besides attributes.
 */
#include "storage/schema/enclosure.hpp"

#include <algorithm>

#include "base/checksum.hpp"
#include "base/text.hpp"

namespace Schema {

namespace {

// Only ASCII from space to tilde passes unchanged, an empty identifier included. For others the
// key depends on the bytes alone, so the same enclosure gets the same key again.
std::string readable(const std::string& identifier) {
  if (std::ranges::all_of(identifier, [](char c) { return c >= ' ' && c <= '~'; })) return identifier;
  return "CHK_" + std::to_string(checksum(bytes_in(identifier)));
}

}  // namespace

StorageEnclosure::StorageEnclosure(std::uint8_t box, std::string_view serialNumber, const std::string& uniqueIdentifier)
    : AttachedDevice(names::ATTR_VALUE_TYPE_STORAGE_ENCLOSURE, "SE", readable(uniqueIdentifier)) {
  Publish(names::ATTR_NAME_BOX, box);
  Receive(names::ATTR_NAME_SERIAL_NUMBER, serialNumber);
}

void StorageEnclosure::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  const auto& enclosure = dynamic_cast<const StorageEnclosure&>(found);
  // These members aren't attributes, so they have to be taken over one by one; a new member needs
  // its own line here.
  locations_ = enclosure.locations_;
  onExpander = enclosure.onExpander;
}

// Box 2 and port "1I" give the key "201I". The base is built before location_, so the index is
// read before the location is moved away.
DriveCage::DriveCage(DriveCageLocation location, std::string_view port)
    : AttachedDevice(names::ATTR_VALUE_TYPE_DRIVE_CAGE, "DC", (std::to_string(location.boxIndex) + "0").append(port)),
      location_(std::move(location)) {
  Publish(names::ATTR_NAME_PORT, port);
}

void DriveCage::UpdateWith(const Core::Device& found) {
  AttachedDevice::UpdateWith(found);
  location_ = dynamic_cast<const DriveCage&>(found).location_;
}

}  // namespace Schema
