// The native drivers of KestroArray and of PQI controllers, which answer alike.
#pragma once

#include "base/native_raid_driver.hpp"
#include "simulator/driver.hpp"
#include "simulator/kestro_array.hpp"
#include "simulator/traffic.hpp"

namespace simulator {

class NativeRaidDriver : public Driver {
 public:
  /// Its name, and that of its management interface.
  NativeRaidDriver(Traffic& traffic, std::string_view name, std::string_view interface)
      : traffic_(traffic), name_(name), interface_(interface) {}

  /// Throws std::invalid_argument when the driver has its ten controllers.
  void attach(KestroArray& controller);

  bool answers(const host::ManagementSignature& signature) const override;
  int call(std::uint64_t callback, const std::vector<host::Record>& parameters) override;

 private:
  Native_DriverInfo info() const;
  /// Returns the driver's result: 0, or why the command did not reach a device.
  std::uint32_t pass_through(std::uint32_t controller, Native_PassThrough& packet, host::Bytes data);

  Traffic& traffic_;
  std::string_view name_, interface_;
  std::vector<KestroArray*> controllers_;
};

}  // namespace simulator
