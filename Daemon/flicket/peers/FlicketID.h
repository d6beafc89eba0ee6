#pragma once

#include <optional>
#include <string>

// The 12 characters by which this device is known in beaming: the name of its service, and the sender's identifier in
// its requests. For the main queue.

std::optional<std::string> copyFlicketID();  // in lower case; made at the first call. Nothing if it cannot be stored
void clearFlicketID();
bool validFlicketID(std::string_view identifier);

// The end of a new UUID, in upper case.
std::string randomFlicketIdentifier();
