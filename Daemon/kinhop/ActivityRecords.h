#pragma once

#include "Daemon/kinhop/KinhopMessages.h"
#include "platform/affinor/AffinorLinkClient.h"
#include "platform/qdn/QDNDevice.h"
#include "platform/queues/Timer.h"

// One request to another device, until it is answered, fails or times out. Its timer and its link client end with it.
// Each kind of request is a subclass.
struct SDActivityRequestRecord {
    using Completion = std::function<void(std::optional<Bytes> result, const Error& error)>;

    // What a kind is called on its way, and what the log says about it.
    struct Kind {
        std::string_view requestID;  // on the companion link
        kinhop::MessageType type;    // over QDN
        std::string_view dashboardType, noDestinationText;
        std::string_view notOnLink, failedOnLink, receivedOnLink, unknownDevice, oneOfSeveral;
    };

    explicit SDActivityRequestRecord(const Kind& kind) : kind(kind) {}
    virtual ~SDActivityRequestRecord() = default;
    virtual std::string description() const = 0;
    virtual void logSendingOnLink(const AffinorDevice& device, std::int64_t timeout) const = 0;
    virtual void logSendingOverQDN(const QDNDevice& device, double timeout, const std::string& destination) const = 0;

    const Kind& kind;

    Instant requestCreated;  // set again when it falls back to QDN
    Date requestCreatedDate;
    Uuid requestIdentifier;  // also that of its QDN message
    std::string deviceIdentifier;
    Completion completionHandler;
    std::optional<Timer> timeoutTimer;
    std::int64_t timeoutTimeInterval = 0;  // what is left of its budget, in seconds
    Error error;
    Dictionary message;
    std::unique_ptr<AffinorLinkClient> linkClient;

protected:
    std::string commonDescription() const;
};

struct SDActivityEncryptionKeyRequestRecord final : SDActivityRequestRecord {
    SDActivityEncryptionKeyRequestRecord();
    std::string description() const override;
    void logSendingOnLink(const AffinorDevice& device, std::int64_t timeout) const override;
    void logSendingOverQDN(const QDNDevice& device, double timeout, const std::string& destination) const override;

    std::optional<Uuid> previousKeyIdentifier;
};

struct SDActivityPayloadRequestRecord final : SDActivityRequestRecord {
    SDActivityPayloadRequestRecord();
    std::string description() const override;
    void logSendingOnLink(const AffinorDevice& device, std::int64_t timeout) const override;
    void logSendingOverQDN(const QDNDevice& device, double timeout, const std::string& destination) const override;

    Bytes advertisementPayload;
    std::optional<std::string> command;
};

// A payload reply or a push, until its delivery report comes.
struct SDActivityPayloadReplyRecord {
    std::string description() const;

    Uuid messageIdentifier;
    std::optional<Uuid> requestIdentifier;  // nothing for a push
    std::optional<Uuid> activityIdentifier;
    std::string deviceIdentifier;
};
