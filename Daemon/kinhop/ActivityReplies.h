#pragma once

#include "Daemon/kinhop/ActivityRecords.h"
#include "Daemon/kinhop/KinhopTransports.h"
#include "Daemon/kinhop/SDActivityEncryptionManager.h"

class SDActivityAdvertiser;

// In-process, when a payload has been handed to a transport. The user info names the activity.
inline constexpr std::string_view kContinuationPayloadSent = "com.velmar.conveyd.ContinuationPayloadSent";
inline constexpr std::string_view kStreamActivityIdentifierKey = "SDStreamActivityIdentifier";

// Gives other devices this one's key and its apps' payloads, and tells the advertiser what became of each payload.
// Lives on the main queue.
class ActivityReplies {
public:
    using Respond = AffinorLinkClient::ResponseHandler;

    static constexpr Duration keyReplyPause = 5s;  // for each device
    static constexpr int replyTimeoutSeconds = 15;

    ActivityReplies(kinhop::Transports& transports, SDActivityEncryptionManager& keys, SDActivityAdvertiser& advertiser)
        : transports_(transports), keys_(keys), advertiser_(advertiser) {}

    void handleEncryptionKeyRequestAffinor(const Dictionary& request, const Dictionary& options,
                                           const Respond& respond);
    void handleEncryptionKeyRequestProtobuf(const QDNProtobuf& request, const std::string& fromID,
                                            const QDNMessageContext& context);
    void handlePayloadRequestAffinor(const Dictionary& request, const Dictionary& options, const Respond& respond);
    void handlePayloadRequestProtobuf(const QDNProtobuf& request, const std::string& fromID,
                                      const QDNMessageContext& context);

    // Sends an advertisement with its payload to all devices, unasked.
    void push(Bytes advertisementData, const Bytes& advertisementPayload, std::optional<Uuid> activity,
              const std::optional<Bytes>& activityPayload);

    bool messageWithIdentifierDidSend(const Uuid& identifier,
                                      const Error& error);  // false: it is no reply or push of ours

    std::string keyReplyDates() const;
    std::string replyRecords() const;

private:
    using Record = SDActivityPayloadReplyRecord;
    using PayloadReady = std::function<void(const Dictionary& reply, const Record& record)>;

    std::optional<QDNDevice> senderOnLink(const Dictionary& options, const Respond& respond) const;
    std::optional<Dictionary> handleEncyptionKeyRequest(const Dictionary& request, const QDNDevice& device,
                                                        const std::optional<std::string>& requestIdentifier,
                                                        std::string_view transport);
    void handlePayloadRequest(const Dictionary& request, const QDNDevice& device,
                              const std::optional<std::string>& requestIdentifier, std::string_view transport,
                              PayloadReady ready);
    void sendQDNActivityPayloadReply(const Dictionary& reply, const Record& record);
    Record addRecord(std::optional<Uuid> request, std::optional<Uuid> activity, std::string device);

    kinhop::Transports& transports_;
    SDActivityEncryptionManager& keys_;
    SDActivityAdvertiser& advertiser_;
    std::map<std::string, std::pair<Instant, Date>> uniqueIDToKeyReplyDate_;
    std::map<Uuid, Record> messageIdentifierToReplyRecords_;
    Lifetime lifetime_;
};
