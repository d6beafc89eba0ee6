#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFRemoteTextInputClient.h"

struct SDSharedRemoteTextInputDelegate {
    virtual ~SDSharedRemoteTextInputDelegate() = default;
    virtual void handleEventWithData(const Dictionary& /*data*/) {}
    virtual void handleInputDidBeginWithFlags(std::uint64_t /*flags*/, const SFRemoteTextSessionInfo&) {}
    virtual void handleInputDidEndWithFlags(std::uint64_t /*flags*/, const SFRemoteTextSessionInfo&) {}
};

// Owns conveyd's one text-input client, tells all delegates what it reports, and logs how long each field had the
// focus. Lives on the client service's queue, for as long as the program.
class SDSharedRemoteTextInputClient final : public Component {
public:
    static std::shared_ptr<SDSharedRemoteTextInputClient> sharedClient();

    // A delegate is removed before it dies.
    void addDelegate(SDSharedRemoteTextInputDelegate& delegate);
    void removeDelegate(SDSharedRemoteTextInputDelegate& delegate);
    void removeAllDelegates() { delegates_.clear(); }

    // While it is not active these do nothing, and answer nothing.
    void handleTextInputData(const Dictionary& data);
    void handleUsername(std::string username, std::string password);
    Dictionary currentPayload() const { return rtiClient_ ? rtiClient_->currentPayload() : Dictionary(); }
    textinput::FieldService* hidClient() const { return rtiClient_ ? rtiClient_->fields() : nullptr; }

    // Component
    void activate(const std::shared_ptr<Queue>& queue) override;
    void invalidate() override;

private:
    void tellDelegates(const std::function<void(SDSharedRemoteTextInputDelegate&)>& call);
    void startClockWithResetIfNeeded();
    void stopClock(std::string_view event);

    std::shared_ptr<Queue> queue_;
    std::vector<SDSharedRemoteTextInputDelegate*> delegates_;
    std::optional<SFRemoteTextInputClient> rtiClient_;
    std::optional<Instant> sessionClock_;
    std::optional<Timer> overrunTimer_;
};
