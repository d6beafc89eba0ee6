#pragma once

#include "Daemon/stylus-setup/SDR509SetupAgentSessionState.h"
#include "vuvidir/SFR509Protocols.h"

// Speaks to the stylus card, which belongs to the session, and to the pill, which outlasts it. While the session sends
// no updates only `dismissChargingStatus` gets through. Lives on the agent's queue; part of the agent.
class R509Interfaces {
public:
    enum class Receiver { pill, card };
    enum class Battery { shown, hidden };

    R509Interfaces(const R509Session& session, std::shared_ptr<Queue> queue)
        : session_(session), queue_(std::move(queue)) {}

    void startUIService();
    void stopUIService();

    void showPairingStarted(Receiver receiver);
    void showPairConsentPrompt(Receiver receiver);
    void showPairingSuccess();
    void showPairingFailure();
    void showSubsequentPairSuccess();
    void showChargingStatus(Battery battery);
    void dismissChargingStatus();
    void showUnlockPrompt();  // once in a session
    void dismissUnlockPrompt();

    void updateStateRemotely(Receiver receiver);
    void setOrientation(int orientation);
    void setDrivexBatteryLevel(std::optional<double> level);
    bool hasDrivexBatteryLevel() const { return drivexBatteryLevel_.has_value(); }

    std::weak_ptr<kondu::Connection> uiAgentConnection;

private:
    using Operation = void (SFR509UIProtocol::*)();

    bool mayTell(std::string_view operation, std::string_view detail = "") const;
    std::shared_ptr<SFR509UIProtocol> remote(Receiver receiver, std::string_view operation) const;
    void send(Receiver receiver, std::string_view name, Operation operation);

    const R509Session& session_;
    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<kondu::Connection> startKonduServiceCnx_;
    std::optional<double> drivexBatteryLevel_;
    int orientation_ = 0;
};
