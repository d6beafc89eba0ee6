#pragma once

#include "platform/chatter/ChatterLog.h"

inline constexpr Log postwright_log{"Postwright"};

// Logs why something is refused, and answers false.
bool refusedBecause(std::string_view format, const auto&... arguments) {
    postwright_log.info(format, arguments...);
    return false;
}
