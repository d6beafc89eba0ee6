#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

// The watch's side of making a stash bag. Lives on the main queue; owned by the lock manager.
class StashResponder {
public:
    explicit StashResponder(SDUnlockSessionManager& manager);

    void handleStashKeyExchangeRequest(ByteView data);
    void handleStashToken(ByteView data);

private:
    void finish();

    SDUnlockSessionManager& manager_;
    Timer sessionTimer_;  // for a phone that never goes on
    LastSend lastSend_;
};
