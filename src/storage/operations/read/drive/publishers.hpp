// What the read of a drive behind a RAID controller publishes, topic by topic.
#pragma once

#include "storage/operations/read/drive/drive_reply.hpp"

namespace Operations {

// What kind of drive it is (kind.cpp), and whether it is genuine, encrypted and locked (security.cpp).
void publishKind(const DriveReply& reply);
void publishSecurity(const DriveReply& reply);

// Only of a drive that the controller could identify, so that another keeps its place and name: where it sits
// (location.cpp), how large it is (capacity.cpp), which one it is (identity.cpp) and what else there is to say
// (condition.cpp).
void publishLocation(const DriveReply& reply);
void publishCapacity(const DriveReply& reply);
void publishIdentity(const DriveReply& reply);
void publishCondition(const DriveReply& reply);

// Which controller made it part of an array (creator.cpp). That costs many commands, so it is read only when asked for.
void publishCreator(const DriveReply& reply);

// What it can be used for (use.cpp). This builds on most of the others.
void publishUse(const DriveReply& reply);

// How far a solid-state drive is worn (wear.cpp).
void publishWear(const DriveReply& reply);

// How it can be made to erase all that it holds by itself (sanitize.cpp).
void publishSanitize(const DriveReply& reply);
/// Whether the drives of a controller are asked, and erase themselves, because the controller can't have them do it.
bool drivesSanitizeThemselves(const Schema::ArrayController& controller);

// How it is (status.cpp), also when the controller didn't answer. With it come an erase that it goes through
// (erase.cpp) and, of one that is well, what was counted on it (statistics.cpp).
void publishStatus(const DriveReply& reply);
/// Returns the erase as the drive's status; empty when there is none.
std::string_view publishErase(const DriveReply& reply);
void publishStatistics(const DriveReply& reply);

// The ports that it hangs on (connectors.cpp).
void publishConnectors(const DriveReply& reply);

}  // namespace Operations
