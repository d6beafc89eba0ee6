#include "Daemon/setup-agents/remote/SDSharedRemoteTextInputClient.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"

namespace {

constexpr Log textClientLog{"SDSharedRemoteTextInputClient"};
constexpr Duration overrunTime = 3600s;

}  // namespace

std::shared_ptr<SDSharedRemoteTextInputClient> SDSharedRemoteTextInputClient::sharedClient() {
    return Program::current().shared<SDSharedRemoteTextInputClient>();
}

void SDSharedRemoteTextInputClient::activate(const std::shared_ptr<Queue>& queue) {
    if (rtiClient_) return;
    textClientLog.info("RTI client start");
    queue_ = queue;
    SFRemoteTextInputClient& client = rtiClient_.emplace(SFRemoteTextInputClient::End::field);
    client.dispatchQueue = queue;
    client.eventHandler = [this](const Dictionary& data) {
        textClientLog.info("RTI: event with data (%{public}@)", SFTextInputDataLogString(data));
        tellDelegates([&](auto& delegate) { delegate.handleEventWithData(data); });
    };
    client.textInputDidBeginHandler = [this](std::uint64_t flags, const SFRemoteTextSessionInfo& info) {
        textClientLog.info("RTI: input did begin with flags: %d", flags);
        startClockWithResetIfNeeded();
        tellDelegates([&](auto& delegate) { delegate.handleInputDidBeginWithFlags(flags, info); });
    };
    client.textInputDidEndHandler = [this](std::uint64_t flags, const SFRemoteTextSessionInfo& info) {
        textClientLog.info("RTI: input did end with flags: %d", flags);
        stopClock("End");
        tellDelegates([&](auto& delegate) { delegate.handleInputDidEndWithFlags(flags, info); });
    };
    client.activate();
}

void SDSharedRemoteTextInputClient::invalidate() {
    textClientLog.warning("Invalidate");
    removeAllDelegates();
    stopClock("Invalidate");
    if (rtiClient_) textClientLog.info("RTI client stop");
    rtiClient_.reset();
}

void SDSharedRemoteTextInputClient::addDelegate(SDSharedRemoteTextInputDelegate& delegate) {
    textClientLog.info("Adding delegate: %p", &delegate);
    if (std::ranges::count(delegates_, &delegate) == 0) delegates_.push_back(&delegate);
}

void SDSharedRemoteTextInputClient::removeDelegate(SDSharedRemoteTextInputDelegate& delegate) {
    textClientLog.info("Removing delegate: %p", &delegate);
    std::erase(delegates_, &delegate);
}

void SDSharedRemoteTextInputClient::tellDelegates(const std::function<void(SDSharedRemoteTextInputDelegate&)>& call) {
    for (SDSharedRemoteTextInputDelegate* delegate : std::vector(delegates_))
        if (std::ranges::count(delegates_, delegate) > 0) call(*delegate);
}

void SDSharedRemoteTextInputClient::handleTextInputData(const Dictionary& data) {
    if (rtiClient_) rtiClient_->handleTextInputData(data);
}

void SDSharedRemoteTextInputClient::handleUsername(std::string username, std::string password) {
    if (rtiClient_) rtiClient_->handleUsername(std::move(username), std::move(password));
}

void SDSharedRemoteTextInputClient::startClockWithResetIfNeeded() {
    stopClock("UnexpectedBegin");
    textClientLog.info("Starting session clock");
    sessionClock_ = queue_->engine.now();
    overrunTimer_.emplace(queue_, [this, start = queue_->engine.wallTime()] {
        textClientLog.info("Overrun timer fired, running longer than 1 hr? Start time: %{public}@", start);
        stopClock("Overrun");
    });
    overrunTimer_->arm(overrunTime);
}

void SDSharedRemoteTextInputClient::stopClock(std::string_view event) {
    const auto start = std::exchange(sessionClock_, std::nullopt);
    if (!start) return;
    textClientLog.info("Stopping session clock: %ld ms, event: %{public}@", (queue_->engine.now() - *start) / 1ms,
                       event);
    overrunTimer_.reset();
}
