#pragma once

#include "platform/kondu/Interface.h"

inline constexpr std::string_view kSFR509SetupServiceName = "com.velmar.conveyd.r509setup";
inline constexpr std::string_view kSFPillglassIdentifier = "com.velmar.Vuvidir.Pillglass";  // also its service
inline constexpr std::uint32_t kSFR509ProductID = 509;

// What conveyd tells the stylus card and the pill. Each implements what it can show.
struct SFR509UIProtocol {
    enum Edge : std::uint64_t { top = 1, left = 2, bottom = 4, right = 8 };

    virtual ~SFR509UIProtocol() = default;
    virtual void updateDeviceInfoWithName(std::string /*name*/, double /*batteryLevel*/, bool /*batteryLevelKnown*/,
                                          std::uint64_t /*edge*/, std::uint64_t /*orientation*/) {}
    virtual void showPairingStarted() {}
    virtual void showEnableBluetoothPill() {}
    virtual void showPairingSuccess() {}
    virtual void showPairingFailure() {}  // also just takes the pairing view down
    virtual void showSubsequentPairSuccess() {}
    virtual void showChargingStatus() {}
    virtual void dismissChargingStatus() {}
    virtual void showUnlockPrompt() {}
    virtual void showPairConsentPrompt() {}
    virtual void dismissUnlockPrompt() {}
    virtual void dismissBTPrompt() {}
    virtual void dismissUIAnimated(bool /*animated*/) {}
    virtual void stopUIService() {}
};
template <>
const kondu::Interface& kondu::interfaceOf<SFR509UIProtocol>();

// The user's two taps.
struct SDR509AgentProtocol {
    virtual ~SDR509AgentProtocol() = default;
    virtual void enableBluetoothTapped() = 0;
    virtual void pairTapped() = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SDR509AgentProtocol>();
