#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

// The phone's side of having the watch make a stash bag. A second request joins the running one. Lives on the main
// queue; owned by the key manager.
class StashRequest {
public:
    explicit StashRequest(SDUnlockSessionManager& manager);

    void establishStashBag(SFUnlockProtocol::FlagReply reply);
    void handleStashKeyExchangeResponse(ByteView data);
    void handleStashConfirmation(ByteView data);

    const VKXSession& session() const { return stashBagSession_; }

private:
    bool initiateStashBagCreation();
    SDUnlockSessionManager::ErrorHandler restartStashTimer();  // and answers the handler of the send that follows
    void notifyStashStateWithError(const Error& error);
    void reset();

    SDUnlockSessionManager& manager_;
    std::vector<SFUnlockProtocol::FlagReply> stashHandlers_;
    VKXSession stashBagSession_;
    Timer stashTimer_;
    LastSend lastSend_;
};
