#include "Daemon/kinhop/ActivityRequests.h"

#include <algorithm>

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/KinhopMetrics.h"
#include "Daemon/status/Providers.h"
#include "platform/log/TracePoint.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Device.h"
#include "vuvidir/Queues.h"

using namespace kinhop;

namespace {

constexpr std::uint32_t payloadReceivedTrace = 2;

std::optional<std::string> nameOf(const std::optional<QDNDevice>& device) {
    return device ? std::optional(device->name) : std::nullopt;
}

std::optional<std::string> uniqueIDOf(const std::optional<QDNDevice>& device) {
    return device ? std::optional(device->uniqueIDOverride) : std::nullopt;
}

}  // namespace

ActivityRequests::ActivityRequests(Transports& transports, SDActivityEncryptionManager& keys)
    : queue_(SFMainQueue()), transports_(transports), keys_(keys) {
    systemMonitor_.activateWithCompletion();
}

ActivityRequests::Record ActivityRequests::take(Table& table, const std::optional<Uuid>& identifier) {
    auto taken = identifier ? table.extract(*identifier) : Table::node_type();
    return taken ? std::move(taken.mapped()) : nullptr;
}

SDActivityRequestRecord* ActivityRequests::find(const Uuid& identifier) const {
    for (const Table* table : {&messageIdentifierToRequestRecords_, &messageIdentifierToKeyRequestRecords_})
        if (const auto found = table->find(identifier); found != table->end()) return found->second.get();
    return nullptr;
}

double ActivityRequests::secondsSince(const SDActivityRequestRecord& record) const {
    return toSeconds(queue_->engine.now() - record.requestCreated);
}

void ActivityRequests::requestKey(const std::string& device, std::optional<Uuid> previousKeyIdentifier,
                                  Completion completion) {
    constexpr std::string_view owner = "SDActivityPayloadManager";
    for (const auto& [identifier, record] : messageIdentifierToKeyRequestRecords_) {
        if (record->deviceIdentifier != device) continue;
        record->completionHandler = std::move(completion);
        return kinhop_log.debug(
            "%{public}@: Encryption key request - Already have request for key %@. Replacing completion block", owner,
            record);
    }
    if (const auto unlocking = Program::current().find<UnlockAttemptProvider>();
        unlocking && unlocking->attemptInProgress())
        return kinhop_log.notice("%{public}@: Preventing encryption key request - Auto Unlock in progress", owner);

    auto record = std::make_unique<SDActivityEncryptionKeyRequestRecord>();
    record->previousKeyIdentifier = previousKeyIdentifier;
    record->message = {{key::previousKeyIdentifier, previousKeyIdentifier ? previousKeyIdentifier->text() : ""},
                       {key::localOnly, true}};
    if (auto ownKey = keys_.dataRepresentationForCurrentEncryptionKey()) record->message[key::keyData] = *ownKey;
    record->requestIdentifier = Device::current().random.uuid();
    begin(messageIdentifierToKeyRequestRecords_, std::move(record), device, keyTimeoutSeconds, std::move(completion));
}

void ActivityRequests::requestPayload(const std::string& device, Bytes advertisementPayload,
                                      std::optional<std::string> command, std::int64_t timeoutSeconds,
                                      Completion completion) {
    auto record = std::make_unique<SDActivityPayloadRequestRecord>();
    record->requestIdentifier = Device::current().random.uuid();
    record->message = {{key::advertisementPayload, advertisementPayload},
                       {key::identifier, record->requestIdentifier.text()}};
    if (command) record->message[key::command] = *command;
    record->advertisementPayload = std::move(advertisementPayload);
    record->command = std::move(command);
    begin(messageIdentifierToRequestRecords_, std::move(record), device, timeoutSeconds, std::move(completion));
}

void ActivityRequests::begin(Table& table, Record record, const std::string& device, std::int64_t timeoutSeconds,
                             Completion completion) {
    queue_->assertCurrent();
    const Uuid identifier = record->requestIdentifier;
    record->requestCreated = queue_->engine.now();
    record->requestCreatedDate = queue_->engine.wallTime();
    record->deviceIdentifier = device;
    record->completionHandler = std::move(completion);
    record->timeoutTimeInterval = timeoutSeconds;
    record->timeoutTimer.emplace(queue_, [this, identifier] { requestTimedOut(identifier); })
        .arm(fromSeconds(static_cast<double>(timeoutSeconds) + 1));
    sendOverAffinor(*(table[identifier] = std::move(record)));
}

// The record owns its link client, so no callback comes after the record has gone.
void ActivityRequests::sendOverAffinor(SDActivityRequestRecord& record) {
    if (!transports_.affinorDiscoveryClient) return fallBackToQDN(record);
    const std::vector<AffinorDevice>& active = transports_.affinorDiscoveryClient->activeDevices();
    const auto device = std::ranges::find(active, record.deviceIdentifier, &AffinorDevice::qdnDeviceIdentifier);
    if (device == active.end()) {
        kinhop_log.notice(record.kind.notOnLink, record, listOf(active, &AffinorDevice::description));
        return fallBackToQDN(record);
    }

    const std::int64_t timeout = std::min(record.timeoutTimeInterval, linkTimeoutSecondsMax);
    record.logSendingOnLink(*device, timeout);
    record.linkClient = createAffinorClientWithDestinationDevice(*device);
    record.linkClient->activateWithCompletion([this, &record, timeout, device = *device](const Error& error) {
        if (error)
            return kinhop_log.error("failed to activate link client for destination device: %@ (%@)", device, error);
        record.linkClient->sendRequestID(
            record.kind.requestID, record.message, AffinorDestinationIdentifierDirectPeer,
            {{AffinorOptionTimeoutSeconds, timeout}},
            [this, &record](const auto& reply, const Dictionary& options, const Error& failure) {
                handleAffinorResponse(record, reply, options, failure);
            });
        messageWithIdentifierDidSend(record.requestIdentifier, {});
    });
}

void ActivityRequests::handleAffinorResponse(SDActivityRequestRecord& record, const std::optional<Dictionary>& reply,
                                             const Dictionary& options, const Error& error) {
    const auto finishedClient = std::move(record.linkClient);
    const int linkType = options.get(AffinorOptionDataLinkType, 0);
    const Value& xid = options.at(AffinorOptionXID);
    if (error) {
        kinhop_log.error(record.kind.failedOnLink, record, xid, linkTypeName(linkType), error);
        if (error.code != AffinorStatusNoHandler)
            logDashboardKinhopRequestViaTransportLinkType(linkType, false, record);
        return fallBackToQDN(record);
    }

    const auto device = qdnDeviceWithUniqueID(record.deviceIdentifier, transports_.activityService);
    kinhop_log.notice(record.kind.receivedOnLink, nameOf(device), linkTypeName(linkType), record.requestIdentifier,
                      xid);
    if (record.kind.type == keyRequestType)
        handleEncryptionKeyReply(reply, record.requestIdentifier, device, linkType);
    else
        handlePayloadReply(reply, record.requestIdentifier, device, linkType);
}

void ActivityRequests::fallBackToQDN(SDActivityRequestRecord& record) {
    const double remaining = static_cast<double>(record.timeoutTimeInterval) - secondsSince(record);
    record.requestCreated = queue_->engine.now();
    record.requestCreatedDate = queue_->engine.wallTime();
    record.timeoutTimeInterval = metrics::clampTo<std::int64_t>(remaining);

    const Uuid identifier = record.requestIdentifier;
    const QDNService& service = transports_.serviceFor(record.kind.type);
    const auto device = qdnDeviceWithUniqueID(record.deviceIdentifier, service);
    if (!device) kinhop_log.error(record.kind.unknownDevice, record.deviceIdentifier, uniqueIDsOf(service.devices()));
    const auto entries =
        device && device->bluetoothUUID ? service.devicesForBTUUID(*device->bluetoothUUID) : std::vector<QDNDevice>();
    if (entries.empty())
        return messageWithIdentifierDidSend(
            identifier, posixError(posix::hostUnreachable, std::string(record.kind.noDestinationText)));
    if (entries.size() > 1) kinhop_log.notice(record.kind.oneOfSeveral);

    const std::string destination = QDNCopyForDevice(entries.front());
    record.logSendingOverQDN(*device, remaining, destination);
    const Dictionary options{{QDNSendMessageOptionExpectsPeerResponseKey, true},
                             {QDNSendMessageOptionTimeoutKey, remaining}};
    messageWithIdentifierDidSend(
        identifier, transports_.send(record.kind.type, record.message, {destination}, identifier, options));
}

void ActivityRequests::messageWithIdentifierDidSend(const Uuid& identifier, const Error& error) {
    SDActivityRequestRecord* record = find(identifier);
    kinhop_log.notice("%@ %{public}@ (%@)", record ? record->description() : identifier.text(), yesOrNo(!error), error);
    if (!record || !error) return;
    record->error = error;
    requestTimedOut(identifier);
}

void ActivityRequests::requestTimedOut(Uuid identifier) {
    Record record = take(messageIdentifierToRequestRecords_, identifier);
    if (!record) record = take(messageIdentifierToKeyRequestRecords_, identifier);
    if (!record) return;
    if (!record->error) record->error = posixError(posix::timedOut, "Request timed out");
    while (Error cause = record->error.underlying()) record->error = std::move(cause);
    if (!record->completionHandler)
        return kinhop_log.error("Request timed out - no request found for requestIdentifier %@", identifier);
    kinhop_log.error("Request failed %@", record);
    logDashboardKinhopRequestViaTransportLinkType(qdnLinkType, false, *record);
    record->completionHandler({}, record->error);
}

void ActivityRequests::handleEncryptionKeyReplyRequestProtobuf(const QDNProtobuf& reply, const std::string& fromID,
                                                               const QDNMessageContext& context) {
    const auto device = transports_.encryptionService.deviceForFromID(fromID);
    const auto identifier = Uuid::parse(context.incomingResponseIdentifier);
    kinhop_log.notice("Received a new Kinhop encryption key from \"%@\" via QDN with requestIdentifier %@",
                      nameOf(device), identifier);
    handleEncryptionKeyReply(requestFromProtobufData(reply.data), identifier, device, qdnLinkType);
}

void ActivityRequests::handleEncryptionKeyReply(const std::optional<Dictionary>& reply, std::optional<Uuid> identifier,
                                                const std::optional<QDNDevice>& device, int linkType) {
    const std::optional<Bytes> keyData = reply ? reply->at(key::keyData).to<Bytes>() : std::nullopt;
    const std::optional<std::string> sender = uniqueIDOf(device);
    if (const Record record = device ? take(messageIdentifierToKeyRequestRecords_, identifier) : nullptr) {
        if (record->deviceIdentifier != sender)
            kinhop_log.error("deviceIdentifier %@ does not match %@", sender, record->deviceIdentifier);
        SDActivityLogEncryptionKeyRequest(true, true, {}, 0);
        logDashboardKinhopRequestViaTransportLinkType(linkType, true, *record);
        if (record->completionHandler) record->completionHandler(keyData, {});
    } else if (sender && keyData) {
        kinhop_log.debug("Attempting to use unrequested encryption key with requestIdentifier %@ from %@", identifier,
                         sender);
        keys_.setDecryptionKeyDataRepresentation(keyData, *sender);
    } else {
        kinhop_log.debug("Discarding unrequested encryption key as it is missing the requestIdentifier %@ or device %@",
                         identifier, sender);
    }
}

void ActivityRequests::handlePayloadReplyProtobuf(const QDNProtobuf& reply, const std::string& fromID,
                                                  const QDNMessageContext& context) {
    const auto device = transports_.activityService.deviceForFromID(fromID);
    if (!device) return;
    const auto identifier = Uuid::parse(context.incomingResponseIdentifier);
    kinhop_log.notice("Received Kinhop payload reply from \"%@\" via QDN with requestIdentifier %@", device->name,
                      identifier);
    handlePayloadReply(requestFromProtobufData(reply.data), identifier, device, qdnLinkType);
}

void ActivityRequests::handlePayloadReply(const std::optional<Dictionary>& reply, std::optional<Uuid> identifier,
                                          const std::optional<QDNDevice>& device, int linkType) {
    const std::string transport = linkType < 0 ? "QDN" : formatText("Affinor (%s)", linkTypeName(linkType));
    const Record record = reply ? take(messageIdentifierToRequestRecords_, identifier) : nullptr;
    if (!record)
        return kinhop_log.error(
            "Activity payload received via %{public}@ for requestIdentifier %@ not/no longer wanted from %@", transport,
            identifier, uniqueIDOf(device));

    const std::optional<Bytes> payload = reply->at(key::activityPayload).to<Bytes>();
    const Error error = errorInPayloadReply(*reply);
    kinhop_log.notice(
        "Received requested Kinhop payload via %{public}@ from \"%@\" (%@) for %@ with activity payload of size %ld "
        "for requestIdentifier %@ (%@). RTT:%{public}@",
        transport, nameOf(device), uniqueIDOf(device),
        SFHexStringForData(reply->get(key::advertisementPayload, Bytes())), payload ? payload->size() : 0, identifier,
        error, SFStringFromTimeInterval(secondsSince(*record)));
    tracePoint(payloadReceivedTrace);
    logDashboardKinhopRequestViaTransportLinkType(linkType, true, *record);
    if (record->completionHandler) record->completionHandler(payload, error);
}

void ActivityRequests::logDashboardKinhopRequestViaTransportLinkType(int linkType, bool success,
                                                                     const SDActivityRequestRecord& record) const {
    SFDashboardLogJSON({{"_cat", "Kinhop"},
                        {"_op", record.kind.dashboardType},
                        {"affinorTransport", linkType},
                        {"success", success},
                        {"wasAffinor", linkType >= 0 ? 1 : 0},
                        {"RTT", metrics::milliseconds<std::int64_t>(secondsSince(record))},
                        {"isDXA2Enabled", systemMonitor_.primaryVelmarIDIsDXA2()}});
}

std::string ActivityRequests::state() const {
    const auto described = [](const auto& entry) { return entry.second->description(); };
    return formatText("Message Identifier To KeyRequest Records: %@\nMessage Identifier To Request Records: %@\n",
                      listOf(messageIdentifierToKeyRequestRecords_, described),
                      listOf(messageIdentifierToRequestRecords_, described));
}
