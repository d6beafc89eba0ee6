#pragma once

#include "platform/queues/Timer.h"
#include "platform/values/Value.h"

// The tethering service's key in the dynamic store, and what its dictionary holds.
inline constexpr std::string_view kTetherlineKey = "com.velmar.Tetherline";
inline constexpr int kTetherlineStateUnknown = 1020, kTetherlineStateOff = 1022, kTetherlineStateOn = 1023;
inline constexpr int kTetherlineReasonNoConnection = 4;

namespace wifi {

// The tethering service: keeps the hotspot's switch, and publishes it with the count of hosts and with whether there is
// a cellular connection to share. The store has each change when the call returns, or as soon as the disk takes it.
// Lives on the radio's queue.
class Tetherline {
public:
    explicit Tetherline(std::shared_ptr<Queue> queue) : publishAgain_(std::move(queue), [this] { publish(); }) {}

    bool isOn() const { return on_; }
    static bool hasConnection();

    void setSwitch(bool on);
    void setHosts(std::int64_t hosts);
    void publish();  // if anything has changed

private:
    bool on_ = false;
    std::int64_t hosts_ = 0;
    Dictionary published_;
    Timer publishAgain_;
};

}  // namespace wifi
