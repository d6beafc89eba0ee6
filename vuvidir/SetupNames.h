#pragma once

#include <cstdint>
#include <string>
#include <vector>

// For logs. A code without a name is "?".
const char* SFDeviceActionTypeToString(std::uint32_t type);
const char* SFDeviceSetupProgressEventToString(std::uint32_t event);

// The rooms that most homes have, in the user's language.
std::vector<std::string> SFSuggestedRoomNames();
