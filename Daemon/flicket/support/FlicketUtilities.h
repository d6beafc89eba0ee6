#pragma once

#include "platform/power/PowerAssertions.h"
#include "platform/queues/Queue.h"

// What the sending and the receiving side share inside one daemon. For any queue of the program.

class SDFlicketConnection;

// Whoever suspends it resumes it exactly as often.
std::shared_ptr<Queue> flicketQueue();

// Posted on the main queue, with the owner as its object.
inline constexpr std::string_view kFlicketPeerChanged = "com.velmar.Flicket.PeerChanged";

// The records of the transfers in progress. Addresses are used again, so an owner removes its record before it dies.
void addCurrentPeerInfo(Dictionary peerInfo, const void* owner);
void removeCurrentPeerInfo(const void* owner);
std::optional<Dictionary> copyCurrentPeerInfo();  // the oldest

// Who serves an HTTP connection. The registry keeps the HTTP connection alive, but not the one who serves it.
void setFlicketConnection(std::shared_ptr<const void> serverConnection, std::weak_ptr<SDFlicketConnection> connection);
std::shared_ptr<SDFlicketConnection> getFlicketConnection(const void* serverConnection);
void removeFlicketConnection(const void* serverConnection);

// Copies the count of copied files, so that it never points past the last of the destination's files.
void storeFilesCopied(Dictionary& destination, const Dictionary& source);

// About what a value takes in memory. That can be many times its size in a property list, which names an object once
// and may use it often.
std::int64_t footprintOf(const Value& value);
std::int64_t footprintOf(const Dictionary& entries);

// To be released with PowerAssertions::release() when the transfer ends.
PowerAssertionID preventIdleSleepAssertion();
