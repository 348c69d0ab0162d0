/*
 * Answers the inquiry for device identifiers itself, since they depend on the box number, and
 * passes other commands to ScsiDevice. volume() derives the volume's identifier from the serial
 * number alone, so it is the same whatever the box number.
 */
#include "simulator/external_controller.hpp"

#include <algorithm>

#include "simulator/devices.hpp"

namespace simulator {

namespace {

constexpr ScsiIdentity healthy{
    .peripheral_type = 0x0C, .device_type = 7, .vendor = "SIM FAR", .model = "FARBOX", .firmware = "7.00"};

}  // namespace

ExternalController::ExternalController(Declaration& declaration)
    : ScsiDevice(declaration, healthy), box(declaration.number("box", 1)) {}

/// Its identifiers are its network address, in the last four of 20 bytes, its own SAS address and that of its box.
Answer ExternalController::execute(const Command& command) {
  constexpr std::uint8_t inquiry = 0x12, identifiers = 0x83;
  if (command.block[0] != inquiry || !(command.block[1] & 1) || command.block[2] != identifiers)
    return ScsiDevice::execute(command);
  // The length of 48 leaves out the 4 bytes of the page's own head: 4 + 20 for the network address
  // and twice 4 + 8 for the SAS addresses. Whoever adds an identifier must raise it.
  Bytes page = {0x0C, identifiers, 0, 48, 1, 0, 0, 20};
  // Fills the first 16 of the 20 bytes with zeros, so that the address lands in the last four.
  page.resize(24);
  page.insert(page.end(), {10, 0, 0, box});
  // The two SAS addresses differ in their last byte only: 0 for the controller, the box number for
  // its box.
  for (const std::uint8_t last : {std::uint8_t{0}, box}) {
    SasAddress address = sas_address();
    address.back() = last;
    page.insert(page.end(), {1, 3, 0, 8});
    page.insert(page.end(), address.begin(), address.end());
  }
  return {std::move(page)};
}

std::array<std::uint8_t, 16> ExternalController::volume() const {
  std::array<std::uint8_t, 16> identifier{};
  // A shorter serial number is followed by zeros and a longer one is cut, so two that agree in
  // their first 16 characters give the same identifier.
  std::ranges::copy_n(serial_.begin(), std::min(std::ssize(serial_), std::ssize(identifier)), identifier.begin());
  return identifier;
}

std::unique_ptr<Device> make_external_controller(Declaration& declaration) {
  return std::make_unique<ExternalController>(declaration);
}

}  // namespace simulator
