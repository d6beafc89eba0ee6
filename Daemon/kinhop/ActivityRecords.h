#pragma once

#include "platform/affinor/AffinorLinkClient.h"
#include "platform/queues/Timer.h"

// One request to another device, until it is answered, fails or times out. Its timer and its link client end with it.
struct SDActivityRequestRecord {
    using Completion = std::function<void(std::optional<Bytes> result, const Error& error)>;

    virtual ~SDActivityRequestRecord() = default;
    virtual std::string description() const = 0;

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
    std::string description() const override;

    std::optional<Uuid> previousKeyIdentifier;
};

struct SDActivityPayloadRequestRecord final : SDActivityRequestRecord {
    std::string description() const override;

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
