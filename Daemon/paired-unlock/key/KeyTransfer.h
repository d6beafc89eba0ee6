#pragma once

#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

// The phone's side of exchanging long-term keys: it starts the exchange while a watch is being paired, and holds its
// key bag unlocked meanwhile. Lives on the main queue; owned by the key manager.
class KeyTransfer {
public:
    explicit KeyTransfer(SDUnlockSessionManager& manager);

    void deviceDidEnterConfigurationState();
    void handleConfigState();
    void keyBagLockStateChange();
    void handleLongTermKeyRequest(ByteView data);
    void pairingEnded();

private:
    bool isPairingUnderWay() const;
    bool keyBagIsOpen() const;
    void startLTKExchange();
    void sendStartLTKTransfer();
    void sendLongTermKeyResponse(const Bytes& key, const proto::text& requestID);
    void takeVaultineAssertion();
    void finish();

    SDUnlockSessionManager& manager_;
    bool ltkWaitingForUnlock_ = false;
    Subscription keybagAssertion_;
    Timer longTermKeyTimer_;
    LastSend lastSend_;
};

// Makes a new key for this phone, signs the watch's with it, and stores both in place of an earlier pair.
bool updateLongTermKey(SDUnlockSecurityManager& security, ByteView watchKey);
