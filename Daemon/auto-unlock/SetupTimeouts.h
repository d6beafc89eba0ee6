#pragma once

#include <cstdint>
#include <string_view>

// How long enabling waits. The server bag may set other times for a share of all enablings, so each call draws anew.
struct SetupTimeout {
    std::int64_t seconds;
    bool fromServer = false;
};

SetupTimeout SDAutoUnlockSetupTimeout(std::string_view timeoutKey, std::string_view percentageKey,
                                      std::int64_t defaultSeconds);
SetupTimeout SDAutoUnlockSetupResponseTimeout();    // for each answer of the watch
SetupTimeout SDAutoUnlockSetupQDNMessageTimeout();  // for each message to get there
