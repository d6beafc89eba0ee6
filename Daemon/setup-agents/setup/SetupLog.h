#pragma once

#include <span>

#include "platform/log/Log.h"

inline constexpr Log gLogCategory_SDSetupAgent{"SDSetupAgent"};
inline constexpr const Log& setupLog = gLogCategory_SDSetupAgent;

// "0x11 < HasProblem WiFi >", by the names of the bits from the lowest on.
inline std::string describeFlags(std::uint64_t flags, std::span<const char* const> names) {
    std::string text = formatText("0x%llX <", flags);
    for (std::size_t bit = 0; bit < names.size(); ++bit)
        if (flags >> bit & 1) text += std::string(" ") + names[bit];
    return text + " >";
}
