// A mirror can be split into two logical drives. Each knows the other's signature.
#include "storage/operations/read/logical_drive/publishers.hpp"

namespace Operations {

std::shared_ptr<Schema::LogicalDrive> mirrorPeerLogicalDriveFinder(Schema::LogicalDrive& drive) {
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  if (!controller || !drive.hasAttribute(names::ATTR_NAME_SIGNATURE)) return nullptr;
  const std::string& other = drive.getValueFor(names::ATTR_NAME_SIGNATURE_OTHER);
  for (const auto& candidate : Core::findDown<Schema::LogicalDrive>(*controller))
    if (!other.empty() && candidate->hasAttributeAndIs(names::ATTR_NAME_SIGNATURE, other)) return candidate;
  return nullptr;
}

}  // namespace Operations
