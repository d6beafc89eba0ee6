#pragma once

#include "Daemon/kinhop/ActivityRecords.h"
#include "Daemon/kinhop/KinhopTransports.h"
#include "Daemon/kinhop/SDActivityEncryptionManager.h"
#include "platform/sensors/BrambleSystemMonitor.h"

// Asks other devices for their keys and payloads: over the companion link first, then over QDN with the time that is
// left, and under one timer for both. Lives on the main queue.
class ActivityRequests {
public:
    using Completion = SDActivityRequestRecord::Completion;

    static constexpr std::int64_t keyTimeoutSeconds = 15, linkTimeoutSecondsMax = 5;

    ActivityRequests(kinhop::Transports& transports, SDActivityEncryptionManager& keys);

    // A completion runs at most once, and may do so inside the call. That of a key request is dropped when a later one
    // for the device takes its place, and while an attempt to unlock runs.
    void requestKey(const std::string& device, std::optional<Uuid> previousKeyIdentifier, Completion completion);
    void requestPayload(const std::string& device, Bytes advertisementPayload, std::optional<std::string> command,
                        std::int64_t timeoutSeconds, Completion completion);

    void handleEncryptionKeyReplyRequestProtobuf(const QDNProtobuf& reply, const std::string& fromID,
                                                 const QDNMessageContext& context);
    void handlePayloadReplyProtobuf(const QDNProtobuf& reply, const std::string& fromID,
                                    const QDNMessageContext& context);
    // Logs a delivery report; an error ends the request of that identifier, if there is one.
    void messageWithIdentifierDidSend(const Uuid& identifier, const Error& error);

    std::string state() const;

private:
    using Record = std::unique_ptr<SDActivityRequestRecord>;
    using Table = std::map<Uuid, Record>;

    static Record take(Table& table, const std::optional<Uuid>& identifier);
    SDActivityRequestRecord* find(const Uuid& identifier) const;

    void begin(Table& table, Record record, const std::string& device, std::int64_t timeoutSeconds,
               Completion completion);
    void sendOverAffinor(SDActivityRequestRecord& record);
    void handleAffinorResponse(SDActivityRequestRecord& record, const std::optional<Dictionary>& reply,
                               const Dictionary& options, const Error& error);
    void fallBackToQDN(SDActivityRequestRecord& record);
    void requestTimedOut(Uuid identifier);

    void handleEncryptionKeyReply(const std::optional<Dictionary>& reply, std::optional<Uuid> identifier,
                                  const std::optional<QDNDevice>& device, int linkType);
    void handlePayloadReply(const std::optional<Dictionary>& reply, std::optional<Uuid> identifier,
                            const std::optional<QDNDevice>& device, int linkType);
    double secondsSince(const SDActivityRequestRecord& record) const;
    void logDashboardKinhopRequestViaTransportLinkType(int linkType, bool success,
                                                       const SDActivityRequestRecord& record) const;

    const std::shared_ptr<Queue> queue_;
    kinhop::Transports& transports_;
    SDActivityEncryptionManager& keys_;
    BrambleSystemMonitor systemMonitor_;
    Table messageIdentifierToKeyRequestRecords_, messageIdentifierToRequestRecords_;
};
