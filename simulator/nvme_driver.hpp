// The NVMe driver of ESXi.
#pragma once

#include <deque>

#include "base/nvme_driver.hpp"
#include "simulator/driver.hpp"
#include "simulator/traffic.hpp"

namespace simulator {

class NvmeDriver : public Driver {
 public:
  explicit NvmeDriver(Traffic& traffic) : traffic_(traffic) {}

  /// Gives the drive an adapter, which takes calls under a name of its own. Throws std::invalid_argument when the
  /// driver has its 64 adapters.
  Driver& attach(Device& drive);

  bool answers(const host::ManagementSignature& signature) const override;
  int call(std::uint64_t callback, const std::vector<host::Record>& parameters) override;

 private:
  class Adapter : public Driver {
   public:
    Adapter(Traffic& traffic, Device& drive, std::size_t number);

    bool answers(const host::ManagementSignature& signature) const override;
    int call(std::uint64_t callback, const std::vector<host::Record>& parameters) override;

    Nvme_AdapterEntry entry{};

   private:
    /// Returns the driver's status: 0, or why the command did not reach the drive.
    std::uint32_t pass_through(Nvme_PassThrough& block, host::Bytes data);

    Traffic& traffic_;
    Device& drive_;
  };

  Traffic& traffic_;
  std::deque<Adapter> adapters_;
};

}  // namespace simulator
