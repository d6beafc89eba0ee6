#pragma once

#include "messaging/parleyd/IMDaemonCallInterface.h"
#include "messaging/parleyd/Request.h"

class Broadcasting;
class Dispatcher;
class ListenerRegistry;
struct Listener;

// Decides who is let in, makes a listener of him, and gives him the set-up information: at first as the reply, later
// as a listener message. Lives on the main queue; owned by the daemon.
class ListenerSetups final : public IMDaemonCallInterfaceDelegate {
public:
    ListenerSetups(Chatterhub& hub, ListenerRegistry& listeners, Broadcasting& broadcasting,
                   const Dispatcher& dispatcher)
        : hub_(hub), listeners_(listeners), broadcasting_(broadcasting), dispatcher_(dispatcher) {}

    void setListenerCapabilities(Request& request, Capabilities mask);
    void postSetupToAllListeners();

    std::optional<Dictionary> shouldGrantAccess(Connection connection, const std::string& portName,
                                                const Dictionary& setupInfo) override;
    std::optional<Dictionary> shouldGrantPlugInAccess(Connection, const std::string&, const Dictionary&) override {
        return std::nullopt;
    }

private:
    std::optional<Dictionary> _setupListenerConnection(Connection connection, const std::string& listenerID,
                                                       const Dictionary& setupInfo);
    void _postSetupToListener(const Listener& listener, const IMMessageContext& context);

    Chatterhub& hub_;
    ListenerRegistry& listeners_;
    Broadcasting& broadcasting_;
    const Dispatcher& dispatcher_;
    Lifetime lifetime_;
};
