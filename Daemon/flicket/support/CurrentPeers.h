#pragma once

#include "platform/queues/Queue.h"
#include "platform/values/Value.h"

// Whom this device is exchanging files with. For any queue of the program.

// The records of the transfers in progress. Addresses are used again, so an owner removes its record before it dies.
void addCurrentPeerInfo(Dictionary peerInfo, const void* owner);
void removeCurrentPeerInfo(const void* owner);
std::optional<Dictionary> copyCurrentPeerInfo();  // the oldest

// Posted on the main queue, with the owner as its object.
inline constexpr std::string_view kFlicketPeerChanged = "com.velmar.Flicket.PeerChanged";

// Suspended while there is a record. Whoever suspends it resumes it exactly as often.
std::shared_ptr<Queue> flicketQueue();
