#pragma once

#include "platform/queues/Random.h"
#include "platform/values/Result.h"

// Twelve of the lower-case letters and the digits, with at least one of each.
std::string generateWiFiPassword(Random& random);

// The password of the device's hotspot, an item of its keychain. The calls wait for the keychain, on any queue.
namespace hotspotPassword {

Result<std::string> read();  // empty: there is none yet
Result<void> write(const std::string& password);
// Stores it only while there is none, and answers the one that is stored then: of two callers both get the same.
Result<std::string> writeUnlessStored(const std::string& password);

}  // namespace hotspotPassword
