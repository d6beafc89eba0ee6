#pragma once

#include <cstdint>

// For logs. A code without a name is "?".
const char* SFDeviceActionTypeToString(std::uint32_t type);
const char* SFDeviceSetupProgressEventToString(std::uint32_t event);
