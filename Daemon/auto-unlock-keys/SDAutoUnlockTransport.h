#pragma once

#include <set>

#include "Daemon/auto-unlock-keys/AutoUnlockInterfaces.h"
#include "Daemon/auto-unlock-keys/AutoUnlockPeers.h"

class SDAutoUnlockPipe;

struct SDAutoUnlockOutgoingMessage {
    std::optional<Bytes> payload;
    std::string toDevice;  // a device's identifier, or QDNDefaultPairedDevice
    SDAutoUnlockMessageType type{};
    std::optional<Uuid> sessionID;
    std::string queueOneID;  // of the waiting messages with the same one only the newest is delivered
    bool wantsACK = false;
    std::optional<double> timeoutSeconds;  // else the longest there is
};

// Carries the messages of auto-unlock between the user's devices. For any queue of the daemon; it lives as long as
// that. Messages wait until there are both a primary client and that of the keys.
class SDAutoUnlockTransport final : public AutoUnlockPeers,
                                    public std::enable_shared_from_this<SDAutoUnlockTransport>,
                                    private QDNServiceDelegate {
public:
    using Client = SDAutoUnlockTransportClient;
    using SendCompletion = std::function<void(bool success, const Error&)>;

    static constexpr std::string_view keysSessionID = "A70C5EAF-F24F-48A7-B834-F5297000C7A2";

    static std::shared_ptr<SDAutoUnlockTransport> sharedTransport();
    SDAutoUnlockTransport();
    ~SDAutoUnlockTransport();

    // Clients are held weakly, and count from the moment of the call.
    void setPrimaryClient(std::weak_ptr<Client> client);
    void setKeysClient(std::weak_ptr<Client> client);
    void addClient(std::weak_ptr<Client> client, const std::string& identifier);  // the text of its session's UUID
    void removeClientForIdentifier(const std::string& identifier);

    // Answers the message's identifier, or nothing when it was not sent. The completion comes on the transport queue;
    // inside the call when the message is refused; and never when there is no such device.
    std::optional<std::string> sendPayload(const SDAutoUnlockOutgoingMessage& message, SendCompletion completion);
    void sendPayloadWithErrorHandler(const SDAutoUnlockOutgoingMessage& message,
                                     std::function<void(const Error&)> failed);
    // To the paired device. The completion comes once, on the client queue; with code 103 after the whole seconds.
    void sendPipePayload(const std::optional<Bytes>& payload, SDAutoUnlockMessageType type,
                         const std::optional<Uuid>& sessionID, double timeoutSeconds,
                         std::function<void(const Error&)> completion);

private:
    struct Send {
        Date date;
        SendCompletion completion;
    };

    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf, const std::string& fromID,
                                   const QDNMessageContext& context) override;
    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext&) override;
    void hasBeenDeliveredWithContext(QDNService&, const Account&, const std::string& identifier,
                                     const QDNMessageContext&) override;
    void devicesChanged(QDNService&, const Devices&) override;
    void nearbyDevicesChanged(QDNService&, const Devices& nearby) override;

    void listenIfReady();
    void followDevices();
    void deliver(const QDNProtobuf& protobuf, const std::string& fromID, const QDNMessageContext& context);
    bool pairingRequestIsValidForDeviceID(const std::string& deviceID, const QDNMessageContext& context) const;
    std::optional<QDNDevice> destinationOf(const SDAutoUnlockOutgoingMessage& message) const;
    std::optional<Send> takeSend(const std::string& identifier, bool success);
    std::shared_ptr<Client> primaryClient() const;
    std::shared_ptr<Client> clientFor(const std::string& identifier) const;
    void onClientQueue(std::function<void(SDAutoUnlockTransport&)> task);

    Program& program_;
    const std::shared_ptr<Queue> transportQueue_, clientQueue_;
    const std::shared_ptr<SDAutoUnlockPipe> pipe_;

    mutable std::mutex mutex_;  // for all below it, and never held over a call
    std::weak_ptr<Client> primaryClient_;
    bool listening_ = false;
    std::map<std::string, std::weak_ptr<Client>> clientMap_;
    std::map<std::string, Send> sends_;
    std::map<std::string, std::string> sendIdentifierToSessionID_;  // of those that await a receipt
};
