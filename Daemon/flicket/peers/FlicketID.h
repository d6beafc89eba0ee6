#pragma once

#include <string>

// The 12 characters by which this device is known in beaming: the name of its service, and the sender's identifier in
// its requests. For the main queue.

// In lower case. Made at the first call, and anew when the device is another, since its folder may be a copy. One that
// cannot be stored does for this life of the program.
std::string copyFlicketID();
void clearFlicketID();  // puts another in its place
bool validFlicketID(std::string_view identifier);

// The end of a new UUID, in upper case.
std::string randomFlicketIdentifier();
