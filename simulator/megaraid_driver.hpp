// The drivers of MegaRAID controllers. The native one answers through the management interface, each of the others has
// a device node for all its controllers.
#pragma once

#include "simulator/driver.hpp"
#include "simulator/megaraid_controller.hpp"

namespace simulator {

class MegaraidDriver : public Driver {
 public:
  explicit MegaraidDriver(Traffic& traffic) : traffic_(traffic) {}

  void attach(MegaraidController& controller) { controllers_.push_back(&controller); }

  // The native driver.
  bool answers(const host::ManagementSignature& signature) const override;
  int call(std::uint64_t callback, const std::vector<host::Record>& parameters) override;

  /// An ioctl on the node. `command` is the one that carries commands.
  int control(unsigned long request, const host::Record& record, MegaraidIoctl command);

 private:
  /// The driver's own answer to a question about the controller. Returns 0 or an error number.
  int answer(std::size_t controller, unsigned long question, const host::Record& record, const Bytes& reply);
  int find_adapter(unsigned long question, const host::Record& record);
  /// Carries out what the packet brings. No answer: it came nowhere.
  std::optional<Answer> carry_out(const host::Record& record, Megaraid_Packet& packet);

  Traffic& traffic_;
  std::vector<MegaraidController*> controllers_;
};

}  // namespace simulator
