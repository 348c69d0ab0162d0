// What the read of a drive behind a RAID controller publishes, topic by topic.
#pragma once

#include "storage/operations/read/drive/drive_reply.hpp"

namespace Operations {

// What kind of drive it is (kind.cpp).
void publishKind(const DriveReply& reply);

// The ports that it hangs on (connectors.cpp).
void publishConnectors(const DriveReply& reply);

}  // namespace Operations
