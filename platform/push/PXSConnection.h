#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/values/Value.h"

namespace kondu {
class Connection;
}

inline constexpr std::string_view PXSEnvironmentProduction = "production", PXSEnvironmentDevelopment = "development";

struct PXSIncomingMessage {
    std::string topic;
    Dictionary userInfo;
};

class PXSConnection;

// Called on the connection's queue, never from inside a call. It may destroy the connection.
class PXSConnectionDelegate {
public:
    // Soon after it has become the delegate on a device with an account, and at each sign-in.
    virtual void didReceivePublicToken(PXSConnection&, const std::string& token) = 0;
    virtual void didReceiveToken(PXSConnection&, const std::string& /*token*/, const std::string& /*topic*/) {}
    // The push waits in courierd until this has returned.
    virtual void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) = 0;

protected:
    ~PXSConnectionDelegate() = default;
};

// A program's end of the push service. The delegate port names it on the device: its topics stay enabled after the
// program has ended, and a push that nobody is there for posts the port's name, which as one of the manifest's
// "NotifyNames" starts the program. Making one starts nothing. Lives on its queue; destroying it shuts it down.
class PXSConnection {
public:
    PXSConnection(std::string_view environment, std::string_view namedDelegatePort, std::shared_ptr<Queue> queue);
    ~PXSConnection();

    void setDelegate(PXSConnectionDelegate* delegate);  // without one, pushes wait

    void setEnabledTopics(const std::vector<std::string>& topics);
    std::vector<std::string> enabledTopics() const;

    std::optional<std::string> publicToken() const;  // nothing without an account
    void requestTokenForTopic(std::string topic);

    std::string description() const { return namedDelegatePort + " (" + environment + ")"; }

    const std::string environment, namedDelegatePort;

private:
    class Receiver;

    std::string tokenFor(std::string_view topic) const;
    void lookAtAccount();
    void connectIfDue();
    void disconnect();

    const std::shared_ptr<Queue> queue_;
    PXSConnectionDelegate* delegate_ = nullptr;
    bool toldToken_ = false;
    std::shared_ptr<kondu::Connection> connection_;
    std::vector<std::string> unstoredTopics_;
    Timer pause_, storing_;
    Subscription accountChanges_, courierChanges_;
    Lifetime lifetime_;
};
