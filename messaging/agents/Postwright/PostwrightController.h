#pragma once

#include "messaging/agents/Postwright/PWTSMSRoutingAgent.h"
#include "messaging/agents/Postwright/TimeRules.h"

// Answers Postwright's commands from the store, which it only reads. Called on the agent's work queue; each handler
// comes once, on the main queue.
class PostwrightController {
public:
    // Entries by the GUID of their message, and the seconds after which to ask again, or 0.
    using Handler = std::function<void(const Dictionary& result, double interval)>;

    static PostwrightController& sharedInstance();
    PostwrightController();

    void chooseRouteForMessage(const std::string& guid, std::uint32_t error, const std::string& chatGUID,
                               Handler handler);
    void checkForPendingRoutingWithHandler(Handler handler);

    void checkExpireStateForMessage(const std::string& guid, Handler handler);
    void checkExpireStateWithHandler(Handler handler);
    void checkWatchdogForMessage(const std::string& guid, Handler handler);
    void checkWatchdogWithHandler(Handler handler);

private:
    std::optional<IMDChat> copyBestChatWithGuid(const std::string& chatGUID, const std::optional<IMItem>& message);
    Dictionary _chooseRouteForMessage(const std::optional<PWTMessage>& message, std::uint32_t error) const;

    Chatterstore store_;
    PWTSMSRoutingAgent smsRoutingAgent_{store_};
    Watermark expireWatermark_{Watermark::Of::expire}, watchdogWatermark_{Watermark::Of::watchdog};
    Lifetime lifetime_;
};
