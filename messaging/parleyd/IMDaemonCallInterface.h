#pragma once

#include "platform/kondu/Listener.h"

struct IMDaemonCallInterfaceDelegate {
    using Connection = const std::shared_ptr<kondu::Connection>&;

    virtual ~IMDaemonCallInterfaceDelegate() = default;

    // Both answer the set-up information, or nothing to refuse.
    virtual std::optional<Dictionary> shouldGrantAccess(Connection connection, const std::string& portName,
                                                        const Dictionary& setupInfo) = 0;
    virtual std::optional<Dictionary> shouldGrantPlugInAccess(Connection connection, const std::string& portName,
                                                              const Dictionary& setupInfo) = 0;
};

// The grant port: the one service through which clients register, and then send their requests. Who connects before it
// is open waits at the launcher. Lives on the main queue; owned by the daemon.
class IMDaemonCallInterface {
public:
    explicit IMDaemonCallInterface(IMDaemonCallInterfaceDelegate& delegate) : delegate_(delegate) {}

    void acceptIncomingGrantRequests();  // only the first call does anything
    void denyIncomingGrantRequests();    // for good

private:
    void accept(kondu::Connection& connection);
    void handleGrantPortMessage(const kondu::Message& message);
    void handleGrantPortDeath() const;

    IMDaemonCallInterfaceDelegate& delegate_;
    std::shared_ptr<kondu::Listener> server_;
    bool shuttingDown_ = false;
    Lifetime lifetime_;
};
