/*
 * Wraps a connection to an endpoint and ties its callbacks to a lifetime, so that ending the
 * lifetime silences them.
 */
#include "platform/nfc/BrambleKonduAgent.h"

#include "platform/log/Log.h"

namespace {

constexpr Log konduAgentLog{"BrambleKonduAgent"};

}  // namespace

BrambleKonduAgent::BrambleKonduAgent(std::shared_ptr<Queue> queue, std::string label, Endpoint listenerEndpoint)
    : label_(std::move(label)), connection_(kondu::Connection::toEndpoint(listenerEndpoint, std::move(queue))) {}

void BrambleKonduAgent::activateWithCompletion(std::function<void(const Error&)> completion) {
    konduAgentLog.debug("%{public}s: Activate", label_);
    // The handlers are copied into the connection here, before it is resumed, so one that is set
    // after activation has no effect.
    if (interruptionHandler) connection_->interrupted = lifetime_.guard(interruptionHandler);
    if (invalidationHandler) connection_->invalidated = lifetime_.guard(invalidationHandler);
    connection_->resume();
    connection_->queue()->async(lifetime_.guard([this, completion = std::move(completion)] {
        completion(connection_->isValid() ? Error() : posixError(posix::notConnected, "the endpoint is gone"));
    }));
}

void BrambleKonduAgent::invalidate() {
    // Goes first, so that guarded callbacks, a pending completion among them, are cut off before
    // the connection closes.
    lifetime_.reset();
    connection_->invalidate();
}
