#pragma once

#include <functional>

#include "vuvidir/SFR509SetupObserver.h"

// Plays the stylus card or the pill, and tells the name of each call that it hears. Lives on the main queue.
class StylusProbe final : public SFR509UIProtocol {
public:
    explicit StylusProbe(std::function<void(std::string)> heard) : heard_(std::move(heard)) { observer.activate(); }

    SFR509SetupObserver observer{*this};
    std::optional<double> shownLevel;
    std::uint64_t edge = 0;

private:
    void updateDeviceInfoWithName(std::string, double level, bool known, std::uint64_t at, std::uint64_t) override {
        shownLevel = known ? std::optional(level) : std::nullopt;
        edge = at;
    }
    void showPairingStarted() override { heard_(__func__); }
    void showPairingSuccess() override { heard_(__func__); }
    void showPairingFailure() override { heard_(__func__); }
    void showSubsequentPairSuccess() override { heard_(__func__); }
    void showChargingStatus() override { heard_(__func__); }
    void showUnlockPrompt() override { heard_(__func__); }
    void showPairConsentPrompt() override { heard_(__func__); }
    void stopUIService() override { heard_(__func__); }

    const std::function<void(std::string)> heard_;
};

void stylusUICommand();
