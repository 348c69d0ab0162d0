// Asks again how far a rebuild or an expansion of a logical drive has come. Only the read of all that there is to say
// of the drive finds out that there is one.
#include "storage/common/fresh_answers.hpp"
#include "storage/operations/read/logical_drive/publishers.hpp"

namespace Operations {

namespace {

using namespace names;

OperationReturn read_progress(Schema::LogicalDrive& drive) {
  const Common::FreshAnswers now;
  OperationReturn result;
  result.Receive(publishProgress(drive, ask<SenseLogicalDriveStatusTrait>(drive, result)));
  return result;
}

bool has_no_progress(Core::Device& drive) {
  return !drive.hasAttribute(ATTR_NAME_STATUS) || !drive.hasAttribute(ATTR_NAME_BLOCKS_PER_DRIVE) ||
         !drive.hasAttribute(ATTR_NAME_USEABLE_BLOCKS) ||
         (!drive.hasAttribute(ATTR_NAME_BLOCKS_LEFT_TO_EXPAND) &&
          !drive.hasAttribute(ATTR_NAME_BLOCKS_LEFT_TO_REBUILD));
}

const Core::OperationRows rows = {{.name = OPERATION_READ_EXPAND_REBUILD_INFO,
                                   .kind = Kind::read,
                                   .perform = on<read_progress>,
                                   .filter = {{has_no_progress, ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}},
                                   .modifier = EnTypeModifier::on_request}};

}  // namespace

}  // namespace Operations
