#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "platform/values/Uuid.h"

// How transport and keys see those that stand on them.

// Is called on the transport's client queue, and should hop to its own.
class SDAutoUnlockTransportClient {
public:
    virtual ~SDAutoUnlockTransportClient() = default;

    // For the client of the message's session. A missing payload is an empty one.
    virtual void didReceivePayload(const Bytes&, std::uint16_t /*type*/, const std::string& /*deviceID*/) {}
    virtual void didReceiveMessageACKForIdentifier(const std::string&) {}

    // For the keys, and then for the primary client.
    virtual void transportDidChangeDevices() {}

    // For the primary client.
    virtual void transportDidChangeNearbyState() {}
    virtual void didReceivePairingRequestWithSessionID(const Uuid&, const std::string& /*deviceID*/,
                                                       const Bytes& /*requestData*/) {}
    virtual void didReceiveDisableMessage(const Bytes&, const std::string& /*fromDeviceID*/) {}
    virtual void transportDidReceiveProxyTrigger() {}  // on the pipe's queue when it has come that way

    // These two come from the active paired device only.
    virtual void didReceiveProxyRequestWithSessionID(const Uuid&, const Bytes& /*requestData*/) {}
    virtual void didReceiveWatchInfo(const Bytes&, SDAutoUnlockMessageType /*the information, or a request for it*/) {}
};

// What the keys ask of the session manager, which publishes it in the Program. Called on any queue, also the session
// manager's own, and must not wait.
class AutoUnlockSessions {
public:
    virtual ~AutoUnlockSessions() = default;

    virtual void sendDisableMessageToDeviceID(const std::string& deviceID,
                                              const std::optional<std::string>& pairingID) = 0;
    virtual void sendWatchInfoIfNeeded(bool force) = 0;
    virtual void clearAllKeysWithTokens() = 0;
};
