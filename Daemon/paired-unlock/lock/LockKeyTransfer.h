#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

// The watch's side of the exchange of long-term keys that the phone starts while they are being paired. The daemon does
// not exit for a change of language while it runs. Lives on the main queue; owned by the lock manager.
class LockKeyTransfer {
public:
    explicit LockKeyTransfer(SDUnlockSessionManager& manager);

    void handleStartLTK();
    void handleLongTermKeyResponse(ByteView data);
    void resetLongTermKeyRequest();

    bool isOutstanding() const { return !tempLongTermKey_.empty(); }

private:
    void sendLongTermKeyRequest();

    SDUnlockSessionManager& manager_;
    Bytes tempLongTermKey_;
    std::string requestID_;
    Timer longTermKeyTimer_;
    LastSend lastSend_;
};

// Signs the phone's key with the watch's new one, and stores both in place of an earlier pair and its escrow record.
bool updateLongTermKeys(SDUnlockSecurityManager& security, const Bytes& ownKey, ByteView phoneKey);
