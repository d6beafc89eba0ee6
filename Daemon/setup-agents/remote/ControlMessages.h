#pragma once

#include <string_view>

#include "platform/log/Log.h"

inline constexpr Log interactionLog{"SDRemoteInteractionAgent"};

// The header fields of the control service's messages.
namespace controlField {
inline constexpr std::string_view opcode = "o", text = "t", payload = "rp", sessionInfo = "tsi", name = "name";
}

inline constexpr unsigned controlRequestInfo = 1;  // the opcodes of events are TextOperation
