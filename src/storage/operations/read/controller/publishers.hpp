// What the read of a RAID controller publishes, topic by topic.
#pragma once

#include "storage/operations/read/controller/controller_replies.hpp"

namespace Operations {

// What the controller is (identity.cpp).
void publishIdentifyInfo(const ControllerReplies& replies);

// What it can do (features.cpp).
void publishControllerFeatureInfo(const ControllerReplies& replies);

// Encryption by the controller (encryption.cpp).
void publishEncryptionInfo(const ControllerReplies& replies);

}  // namespace Operations
