/*
 * Sends requests to the daemon through proxies that share one line, so a single interruption
 * concerns all of them.
 */
#include "vuvidir/SFClient.h"

#include "vuvidir/SetupRequests.h"

SFClient::SFClient(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)),
      line_(queue_, [this] { interrupted(); }),
      setup_(line_.remote<SFSetupRequests>()),
      headphones_(line_.remote<SFHeadphoneRequests>()) {}

void SFClient::interrupted() {
    // A new daemon knows none of these assertions, so they are activated again before the handler
    // runs and can send requests that rely on them.
    for (const auto& identifier : assertions_) core_->activateAssertionWithIdentifier(identifier);
    if (const Task handler = interruptionHandler) handler();
}

void SFClient::activateAssertionWithIdentifier(std::string identifier) {
    queue_->assertCurrent();
    assertions_.push_back(identifier);
    core_->activateAssertionWithIdentifier(std::move(identifier));
}

void SFClient::diagnosticControl(std::string command, kondu::Reply<Error> completion) {
    core_->diagnosticControl(std::move(command), std::move(completion));
}

void SFClient::diagnosticShow(std::string what, kondu::Reply<std::string, Error> completion) {
    core_->diagnosticShow(std::move(what), std::move(completion));
}
