/*
 * Passes controller commands, limits, cached sizes and wait counts one level up the device tree. A
 * parent that forwards too passes them on in the same way, so a call climbs until some device
 * answers for itself. Where the parent can't take them, sending fails, numbers read as 0 and
 * writes are dropped.
 */
#include "storage/schema/bmic_forward_device.hpp"

#include "storage/core/device.hpp"

namespace {

/// Null when the parent takes no controller commands. The tree keeps it alive.
BMICDevice* above(const BMICForwardDevice& device) {
  // The two classes are unrelated by type, so this casts across to the other base of the same
  // object.
  const auto* const self = dynamic_cast<const Core::Device*>(&device);
  return self ? dynamic_cast<BMICDevice*>(self->pParent().get()) : nullptr;
}

}  // namespace

bool BMICForwardDevice::sendBMICCommand(BmicCommand& command) {
  BMICDevice* const parent = above(*this);
  // False means either that there is no fitting parent or that the parent failed to send.
  return parent && parent->sendBMICCommand(command);
}

std::uint16_t BMICForwardDevice::maxLogicalUnits() const {
  const BMICDevice* const parent = above(*this);
  return parent ? parent->maxLogicalUnits() : std::uint16_t{0};
}

std::uint16_t BMICForwardDevice::maxPhysicalUnits() const {
  const BMICDevice* const parent = above(*this);
  return parent ? parent->maxPhysicalUnits() : std::uint16_t{0};
}

std::uint32_t BMICForwardDevice::readSizeFromCacheFor(std::uint8_t opcode) const {
  const BMICDevice* const parent = above(*this);
  return parent ? parent->readSizeFromCacheFor(opcode) : 0;
}

void BMICForwardDevice::WriteSizeToCacheFor(std::uint8_t opcode, std::uint32_t size) {
  if (BMICDevice* const parent = above(*this)) parent->WriteSizeToCacheFor(opcode, size);
}

unsigned BMICForwardDevice::vainWaits() const {
  const BMICDevice* const parent = above(*this);
  return parent ? parent->vainWaits() : 0;
}

void BMICForwardDevice::setVainWaits(unsigned count) {
  if (BMICDevice* const parent = above(*this)) parent->setVainWaits(count);
}
