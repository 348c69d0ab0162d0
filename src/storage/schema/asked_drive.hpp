// A drive that tells of itself, whatever it hangs on.
#pragma once

#include "storage/command/concrete_devices.hpp"
#include "storage/command/questions.hpp"
#include "storage/core/device.hpp"

namespace Schema {

/// For whatever reason. Such a drive doesn't answer, so nobody asks it.
inline bool hasFailed(const Core::Device& drive) {
  return drive.getValueFor(names::ATTR_NAME_STATUS).starts_with(names::ATTR_VALUE_STATUS_FAILED);
}

class AskedDrive : public ConcreteSCSIDevice, public ConcreteATADevice {
 public:
  /// Asks the drive itself, and within one re-enumeration nothing twice:
  ///
  ///   if (const auto& page = drive.asked<ReadSSMLogPage>().result()) publish(page->percentUsed);
  template <class Query, class... Numbers>
  const Query& asked(Numbers... numbers) {
    return questions_.ask<Query>(*this, device().reenumeration(), numbers...);
  }

  /// The drive in the tree.
  virtual Core::Device& device() = 0;

 protected:
  explicit AskedDrive(const std::string& handle) : ConcreteSCSIDevice(handle), ConcreteATADevice(handle) {}

 private:
  DriveQuestions questions_;
};

}  // namespace Schema
