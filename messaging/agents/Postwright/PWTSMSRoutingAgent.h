#pragma once

#include "messaging/agents/Postwright/PWTMessage.h"
#include "messaging/agents/Postwright/Watermark.h"
#include "platform/queues/Lifetime.h"

// After a store that could not be read: without a call-back nobody might ever ask again.
inline constexpr double secondsUntilStoreIsReadAgain = 60;

// A service that a message may fall back to. This one takes none.
class PWTRoutingAgent {
public:
    // Those that are due now, and the seconds until the next one is, or 0.
    using RoutableHandler = std::function<void(const std::vector<PWTMessage>& ready, double interval)>;

    virtual ~PWTRoutingAgent() = default;

    virtual bool shouldSendMessage(const PWTMessage&) const { return false; }  // one that has failed
    virtual bool canSendMessage(const PWTMessage&) const { return false; }     // by its content
    virtual void getRoutableMessages(RoutableHandler handler) { handler({}, 0); }
};

// Decides which messages may go as SMS or MMS instead, and when. Lives on the main queue, where the handler comes; only
// getRoutableMessages is called on the store's queue.
class PWTSMSRoutingAgent final : public PWTRoutingAgent {
public:
    explicit PWTSMSRoutingAgent(Chatterstore& store) : store_(store) {}

    bool shouldSendMessage(const PWTMessage& message) const override;
    bool canSendMessage(const PWTMessage& message) const override;
    void getRoutableMessages(RoutableHandler handler) override;

private:
    Result<std::vector<PWTMessage>> _getCandidateMessages();
    bool isEligible(const PWTMessage& candidate) const;
    void judge(const std::vector<PWTMessage>& candidates, const RoutableHandler& handler) const;

    Chatterstore& store_;
    Watermark watermark_{Watermark::Of::downgrade};
    Lifetime lifetime_;
};
