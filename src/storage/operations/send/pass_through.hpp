// Runs a caller's own command on a device. The command arrives as a pointer, stays the caller's, and tells afterwards
// how it ended:
//
//   Inquiry inquiry;
//   operation->SetArgument(names::ATTR_NAME_SCSI_COMMAND, static_cast<ScsiCommand*>(&inquiry));
//   device.perform(*operation);
#pragma once

#include "storage/core/device_operation.hpp"

namespace Operations {

/// For commands that bring data or have none.
class ReadSCSICommand : public Core::OperationFor<Core::Device> {
 public:
  ReadSCSICommand();
  Core::OperationReturn visit(Core::Device& device) override;
};

/// For commands that send data, and for plain requests (ATTR_NAME_SCSI_REQUEST) in any direction. A request gets its
/// data and sense bytes, but not its status: the operation's result has that.
class WriteSCSICommand : public Core::OperationFor<Core::Device> {
 public:
  WriteSCSICommand();
  Core::OperationReturn visit(Core::Device& device) override;
};

class ReadBMICCommand : public Core::OperationFor<Core::Device> {
 public:
  ReadBMICCommand();
  Core::OperationReturn visit(Core::Device& device) override;
};

/// It takes plain requests (ATTR_NAME_BMIC_REQUEST) too.
class WriteBMICCommand : public Core::OperationFor<Core::Device> {
 public:
  WriteBMICCommand();
  Core::OperationReturn visit(Core::Device& device) override;
};

}  // namespace Operations
