// A KestroArray controller with the devices behind it.
#pragma once

#include "simulator/adapter.hpp"
#include "simulator/firmware.hpp"

namespace simulator {

class KestroArray : public Adapter {
 public:
  struct PciIdentity {
    std::uint16_t vendor, device, subsystem_vendor, subsystem_device;
  };

  explicit KestroArray(Declaration& declaration);

  Answer execute(const Command& command) override;

  /// The device at an eight-byte address, all zero for the controller itself; null when none is there.
  Device* at(std::span<const std::uint8_t> lun);

  const PciIdentity& pci() const { return pci_; }
  const Firmware& firmware() const { return firmware_; }

 private:
  Answer bmic(const Command& command);
  Answer identify_controller() const;
  Answer identify_physical_drive(std::size_t number) const;
  Answer report_physical_luns() const;
  Answer collect(const Command& command);
  Answer pass_on(const Command& command);

  std::string model_;
  std::string serial_;
  PciIdentity pci_;
  Firmware firmware_;
};

}  // namespace simulator
