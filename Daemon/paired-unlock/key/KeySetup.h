#pragma once

#include "Daemon/paired-unlock/key/RemoteUnlock.h"

// The phone's side of enabling, which the watch leads: new long-term keys if it asks for them, then the escrow secret.
// Every failure is told to the watch and turns unlocking off. Lives on the main queue; owned by the key manager.
class KeySetup {
public:
    KeySetup(SDUnlockSessionManager& manager, RemoteUnlock& unlock);

    void handleClassALongTermKeyRequest(ByteView data);
    void handleSetupRequest(ByteView data);
    void handleCreateEscrowSecret(ByteView data);
    void reset();  // also for a watch that is no longer the active one

    const VKXSession& session() const { return setupAuthSession_; }

private:
    Result<void> requireUnlocked(const std::string& textSuffix = {}) const;
    Result<Bytes> renewKeys(ByteView watchKey);  // answers our own
    Result<Bytes> renewKeysFor(const SDUnlockClassALongTermKeyRequest& request);
    Result<SDUnlockSetupSessionCreated> createSessionFor(const std::optional<SDUnlockSetupRequest>& request);
    Result<Bytes> handleEscrowSessionRequest();
    Result<Bytes> createEscrowSecret(const SDUnlockSetupCreateSecret& message);

    template <class Message>
    void answer(SDUnlockMessageType type, Message message, std::uint32_t sessionID, const Error& error);

    SDUnlockSessionManager& manager_;
    RemoteUnlock& unlock_;
    VKXSession setupAuthSession_;
    Timer sessionTimer_;  // for a watch that never goes on
    LastSend lastSend_;
};
