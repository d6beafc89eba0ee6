#pragma once

#include "vuvidir/ClientRequests.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFClientLine.h"

struct SFHeadphoneRequests;
struct SFSetupRequests;

// A client of conveyd's client service: `client.account().myAccount([](Value record, Error error) { ... })`.
// Lives on its queue, where completions come too. What it holds in the daemon is released with it.
class SFClient {
public:
    explicit SFClient(std::shared_ptr<Queue> queue = SFMainQueue());

    // Held for as long as this object lives, also over a restart of the daemon.
    void activateAssertionWithIdentifier(std::string identifier);

    void diagnosticControl(std::string command, kondu::Reply<Error> completion);
    void diagnosticShow(std::string what, kondu::Reply<std::string, Error> completion);

    SFRemoteTriggerRequests& remoteTriggers() { return *remoteTriggers_; }
    SFAccountRequests& account() { return *account_; }
    SFContactRequests& contacts() { return *contacts_; }
    // See SetupRequests.h.
    SFSetupRequests& setup() { return *setup_; }
    SFHeadphoneRequests& headphones() { return *headphones_; }

    Task interruptionHandler;  // the daemon was lost; the next request reaches a new one

private:
    void interrupted();

    const std::shared_ptr<Queue> queue_;
    SFClientLine line_;
    const std::shared_ptr<SFCoreRequests> core_ = line_.remote<SFCoreRequests>();
    const std::shared_ptr<SFRemoteTriggerRequests> remoteTriggers_ = line_.remote<SFRemoteTriggerRequests>();
    const std::shared_ptr<SFAccountRequests> account_ = line_.remote<SFAccountRequests>();
    const std::shared_ptr<SFContactRequests> contacts_ = line_.remote<SFContactRequests>();
    const std::shared_ptr<SFSetupRequests> setup_;
    const std::shared_ptr<SFHeadphoneRequests> headphones_;
    std::vector<std::string> assertions_;
};
