// What the read of a drive behind a RAID controller publishes, topic by topic.
#pragma once

#include "storage/operations/read/drive/drive_reply.hpp"

namespace Operations {

// What kind of drive it is (kind.cpp), whether it is genuine, encrypted and locked (security.cpp), and where it sits
// (location.cpp).
void publishKind(const DriveReply& reply);
void publishSecurity(const DriveReply& reply);
void publishLocation(const DriveReply& reply);

// Only of a drive that the controller could identify: how large it is (capacity.cpp), which one it is (identity.cpp),
// and what else there is to say (condition.cpp).
void publishCapacity(const DriveReply& reply);
void publishIdentity(const DriveReply& reply);
void publishCondition(const DriveReply& reply);

// What it can be used for (use.cpp). This builds on most of the others.
void publishUse(const DriveReply& reply);

}  // namespace Operations
