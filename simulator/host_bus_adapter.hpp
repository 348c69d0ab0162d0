// A SAS host bus adapter with the devices on its phys, and the CSMI ioctls of its driver.
#pragma once

#include "simulator/adapter.hpp"
#include "simulator/device_node.hpp"

namespace simulator {

class HostBusAdapter : public Adapter {
 public:
  HostBusAdapter(Declaration& declaration, std::uint8_t slot)
      : Adapter(declaration), serial_(declaration.serial()), slot_(slot) {}

  void attach(Device& device) override;

  /// It takes ioctls only.
  Answer execute(const Command&) override { return Answer::refusal(invalid_opcode); }

  int control(unsigned long request, const host::Record& record, Traffic& traffic) const;

 private:
  Csmi_ControllerConfiguration configuration() const;
  Csmi_PhyInfo phys() const;

  std::string serial_;
  std::uint8_t slot_;
};

}  // namespace simulator
