// The drives that no RAID controller stands before: behind a host bus adapter, in an enclosure there, or with an
// adapter of their own, as NVMe drives have it.
#pragma once

#include "storage/schema/asked_drive.hpp"

namespace Schema {

/// It is known by its handles alone, wherever it hangs.
class NonKestroArrayPhysicalDrive : public Core::Device,
                                    public AskedDrive,
                                    public ConcreteCSMIDevice,
                                    public ConcreteNVMEDevice {
 public:
  /// NVMe commands go by a handle of their own: that of the drive's adapter.
  NonKestroArrayPhysicalDrive(const std::string& handle, const std::string& nvmeHandle);

  Core::Device& device() override { return *this; }

 private:
  std::string key() const override { return identifier_; }
  std::string toStringImpl() const override { return "NONKAPD:" + identifier_; }
  /// Only what the last discovery told counts.
  void UpdateWith(const Core::Device& /*found*/) override { Clear(); }

  const std::string identifier_;
};

}  // namespace Schema
