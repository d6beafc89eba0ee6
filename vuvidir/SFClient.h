#pragma once

#include "platform/queues/Lifetime.h"
#include "vuvidir/ClientRequests.h"
#include "vuvidir/Queues.h"

// A client of conveyd's client service: `client.account().myAccount([](Value record, Error error) { ... })`.
// Lives on its queue, where completions come too. What it holds in the daemon is released with it.
class SFClient {
public:
    explicit SFClient(std::shared_ptr<Queue> queue = SFMainQueue());
    ~SFClient();

    // Held for as long as this object lives, also over a restart of the daemon.
    void activateAssertionWithIdentifier(std::string identifier);

    void diagnosticControl(std::string command, kondu::Reply<Error> completion);
    void diagnosticShow(std::string what, kondu::Reply<std::string, Error> completion);

    SFAccountRequests& account() { return *account_; }

    Task interruptionHandler;  // the daemon was lost; the next request reaches a new one

private:
    std::shared_ptr<kondu::Target> connect();
    void interrupted();

    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<kondu::Connection> connection_;  // none inside conveyd
    std::shared_ptr<SFCoreRequests> core_;
    std::shared_ptr<SFAccountRequests> account_;
    std::vector<std::string> assertions_;
    Lifetime lifetime_;
};
