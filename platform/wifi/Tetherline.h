#pragma once

#include "platform/values/Value.h"

// The tethering service's key in the dynamic store, and what its dictionary holds.
inline constexpr std::string_view kTetherlineKey = "com.velmar.Tetherline";
inline constexpr int kTetherlineStateUnknown = 1020, kTetherlineStateOff = 1022, kTetherlineStateOn = 1023;
inline constexpr int kTetherlineReasonNoConnection = 4;

namespace wifi {

// The tethering service: keeps the hotspot's switch, and publishes it with the count of hosts and with whether there is
// a cellular connection to share. The store has each change when the call returns; one that a full disk did not take is
// there after the next change of any fact. Lives on the radio's queue.
class Tetherline {
public:
    bool isOn() const { return on_; }
    static bool hasConnection();

    void setSwitch(bool on);
    void setHosts(std::int64_t hosts);
    void publish();  // if anything has changed

private:
    bool on_ = false;
    std::int64_t hosts_ = 0;
    Dictionary published_;
};

}  // namespace wifi
