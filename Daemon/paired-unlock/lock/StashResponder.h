#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

// The watch's side of making a stash bag. Lives on the main queue; owned by the lock manager.
class StashResponder {
public:
    explicit StashResponder(SDUnlockSessionManager& manager);

    void handleStashKeyExchangeRequest(ByteView data);
    void handleStashToken(ByteView data);
    void reset();

    const VKXSession& session() const { return stashBagSession_; }

private:
    SDUnlockSessionManager& manager_;
    VKXSession stashBagSession_;
    Timer sessionTimer_;  // for a phone that never goes on
    LastSend lastSend_;
};
