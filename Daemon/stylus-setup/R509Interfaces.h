#pragma once

#include "Daemon/stylus-setup/SDR509SetupAgentSessionState.h"
#include "vuvidir/SFR509Protocols.h"

// What the user should see. Each pass over the steps works it out anew.
struct R509Screen {
    R509Picture card = R509Picture::nothing, pill = R509Picture::nothing;  // the unlock prompt is always in the pill
};

// Speaks to the stylus card, which belongs to the session, and to the pill, which outlasts it. While the session sends
// no updates both stay as they are. Lives on the agent's queue; part of the agent.
class R509Interfaces {
public:
    enum class Receiver { pill, card };

    R509Interfaces(const R509Session& session, std::shared_ptr<Queue> queue)
        : session_(session), queue_(std::move(queue)) {}

    void startUIService();
    void stopUIService();
    void pillConnected(const std::shared_ptr<kondu::Connection>& connection);  // it shows nothing yet

    void show(const R509Screen& wanted);  // sends what differs
    void showPairingFailure();            // in the card, which then goes

    void updateStateRemotely(Receiver receiver);
    void setOrientation(int orientation);
    void setDrivexBatteryLevel(std::optional<double> level);
    bool hasDrivexBatteryLevel() const { return drivexBatteryLevel_.has_value(); }

    std::weak_ptr<kondu::Connection> uiAgentConnection;

private:
    using Operation = void (SFR509UIProtocol::*)();

    void showInCard(R509Picture picture);
    void showInPill(R509Picture picture);

    bool isSilenced(std::string_view operation) const;
    std::shared_ptr<SFR509UIProtocol> remote(Receiver receiver, std::string_view operation) const;
    void send(Receiver receiver, std::string_view name, Operation operation);

    const R509Session& session_;
    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<kondu::Connection> startKonduServiceCnx_;
    R509Picture inPill_ = R509Picture::nothing;
    std::optional<double> drivexBatteryLevel_;
    int orientation_ = 0;
};
