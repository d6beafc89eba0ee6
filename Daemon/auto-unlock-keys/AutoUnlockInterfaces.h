#pragma once

#include <functional>
#include <memory>

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "platform/qdn/QDNDevice.h"
#include "platform/values/Error.h"

// How the transport, the key-store manager and the sessions see each other.

// Is called on the transport's client queue, and should hop to its own.
class SDAutoUnlockTransportClient {
public:
    virtual ~SDAutoUnlockTransportClient() = default;

    // For the client of the message's session. A missing payload is an empty one.
    virtual void didReceivePayload(const Bytes&, std::uint16_t /*type*/, const std::string& /*deviceID*/) {}
    virtual void didReceiveMessageACKForIdentifier(const std::string&) {}

    // For the primary client.
    virtual void transportDidChangeDevices() {}
    virtual void transportDidChangeNearbyState() {}
    virtual void didReceivePairingRequestWithSessionID(const Uuid&, const std::string& /*deviceID*/,
                                                       const Bytes& /*requestData*/) {}
    virtual void didReceiveDisableMessage(const Bytes&, const std::string& /*fromDeviceID*/) {}
    virtual void transportDidReceiveProxyTrigger() {}  // on the pipe's queue when it has come that way

    // These two come from the active paired device only.
    virtual void didReceiveProxyRequestWithSessionID(const Uuid&, const Bytes& /*requestData*/) {}
    virtual void didReceiveWatchInfo(const Bytes&, SDAutoUnlockMessageType /*the information, or a request for it*/) {}
};

// What the transport asks of the key-store manager. None of the questions calls back.
class AutoUnlockKeys : public SDAutoUnlockTransportClient {
public:
    static constexpr std::string_view clientIdentifier = "A70C5EAF-F24F-48A7-B834-F5297000C7A2";

    virtual bool ltkExistsForKeyDevice(const std::string& deviceID) = 0;
    virtual bool deviceEnabledAsKey(const std::string& deviceID) = 0;
    virtual bool sessionKeyExistsForDeviceID(const std::string& deviceID) = 0;
    virtual std::vector<std::string> deviceIDsMissingSessionKey() = 0;
    virtual std::optional<std::string> companionIDForWatchID(const std::string& watchID) = 0;
    virtual std::optional<Date> escrowSecretCreationDateForDeviceID(const std::string& deviceID) = 0;
};

struct SDAutoUnlockOutgoingMessage {
    std::optional<Bytes> payload;
    std::string toDevice;  // a device's identifier, or QDNDefaultPairedDevice
    SDAutoUnlockMessageType type{};
    std::optional<Uuid> sessionID;
    std::string queueOneID;  // of the waiting messages with the same one only the newest is delivered
    bool wantsACK = false;
    std::optional<double> timeoutSeconds;  // else the longest there is
};

// What the key-store manager asks of the transport.
class AutoUnlockPeers {
public:
    using SendCompletion = std::function<void(bool success, const Error&)>;

    virtual ~AutoUnlockPeers() = default;

    virtual void setKeys(std::weak_ptr<AutoUnlockKeys> keys) = 0;  // also a client, under its identifier

    // Answers the message's identifier, or nothing when it was not sent. The completion comes on the transport queue;
    // inside the call when the message is refused; and never when there is no such device.
    virtual std::optional<std::string> sendPayload(const SDAutoUnlockOutgoingMessage& message,
                                                   SendCompletion completion) = 0;
    void sendPayloadWithErrorHandler(const SDAutoUnlockOutgoingMessage& message,
                                     std::function<void(const Error&)> failed);

    virtual std::vector<QDNDevice> qdnDevices() const = 0;
    std::optional<QDNDevice> qdnDeviceForUniqueID(std::string_view deviceID) const;
    std::optional<QDNDevice> activeDevice() const;
    std::optional<std::string> pairedDeviceID() const;
    std::vector<std::string> qdnDevicesIDs() const;
    std::vector<std::string> qdnDeviceIDsForBluetoothID(const Uuid& bluetoothID) const;

    virtual std::vector<std::string> cachedQDNDeviceIDsForBluetoothID(const Uuid& bluetoothID) const = 0;
    virtual void logBluetoothIDCache() const = 0;
    virtual void resetCuffinExisted() = 0;

    // These wait for the transport queue, which asks the key-store manager in turn.
    virtual std::vector<std::string> devicesWithLTKs() = 0;
    virtual void refreshAutoUnlockDeviceCache() = 0;

protected:
    using DeviceTest = std::function<bool(const QDNDevice&)>;
    std::optional<QDNDevice> firstDevice(const DeviceTest& matches) const;
    std::vector<std::string> deviceIDsOf(const DeviceTest& matches) const;
};

// What the key-store manager asks of the session manager, which publishes it in the Program. Called on any queue, also
// the session manager's own, and must not wait.
class AutoUnlockSessions {
public:
    virtual ~AutoUnlockSessions() = default;

    virtual void sendDisableMessageToDeviceID(const std::string& deviceID,
                                              const std::optional<std::string>& pairingID) = 0;
    virtual void sendWatchInfoIfNeeded(bool force) = 0;
    virtual void clearAllKeysWithTokens() = 0;
};
