#include "Daemon/kinhop/ActivityReplies.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/SDActivityAdvertiser.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Device.h"

using namespace kinhop;

namespace {

constexpr int unknownSenderStatus = -6708;

void logPayloadReply(std::string_view line, const QDNDevice& device, const Dictionary& reply,
                     const SDActivityPayloadReplyRecord& record) {
    kinhop_log.notice(line, device.name);
    kinhop_log.debug("Sending payload reply %@", reply);
    kinhop_log.debug("Payload reply record %@", record);
}

void activityPayloadReplySuccess(const SDActivityPayloadReplyRecord& record) {
    if (!record.activityIdentifier) return;
    NotificationCenter::current()->post(kContinuationPayloadSent, nullptr,
                                        {{kStreamActivityIdentifierKey, record.activityIdentifier->text()}});
}

}  // namespace

// Refuses the request of a device that is not listed.
std::optional<QDNDevice> ActivityReplies::senderOnLink(const Dictionary& options, const Respond& respond) const {
    auto device = qdnDeviceWithUniqueID(options.get(AffinorOptionSenderQDNDeviceID, ""), transports_.activityService);
    if (!device) respond({}, {}, ErrorWithSystemStatusF(unknownSenderStatus, "QDN device not found"));
    return device;
}

void ActivityReplies::handleEncryptionKeyRequestAffinor(const Dictionary& request, const Dictionary& options,
                                                        const Respond& respond) {
    const auto device = senderOnLink(options, respond);
    if (!device) return;
    const auto identifier = request.at(key::identifier).to<std::string>();
    kinhop_log.notice(
        "Received Kinhop encryption key request from \"%@\" via Affinor with requestIdentifier %@, xid %@",
        device->name, identifier, options.at(AffinorOptionXID));
    const auto reply = handleEncyptionKeyRequest(request, *device, identifier, "Affinor");
    if (!reply) return;
    kinhop_log.notice("Responding to Kinhop encryption key request from \"%@\" via Affinor", device->name);
    respond(reply, {}, {});
}

void ActivityReplies::handleEncryptionKeyRequestProtobuf(const QDNProtobuf& protobuf, const std::string& fromID,
                                                         const QDNMessageContext& context) {
    const auto device = transports_.encryptionService.deviceForFromID(fromID);
    const auto request = requestFromProtobufData(protobuf.data);
    if (!device || !request)
        return kinhop_log.error("No device found for identifier %@ (Devices: %@)", fromID,
                                uniqueIDsOf(transports_.encryptionService.devices()));
    const std::string& identifier = context.outgoingResponseIdentifier;
    kinhop_log.notice("Received Kinhop encryption key request from \"%@\" via QDN with requestIdentifier %@",
                      device->name, identifier);
    const auto reply = handleEncyptionKeyRequest(*request, *device, identifier, "QDN");
    if (!reply) return;

    kinhop_log.notice("Responding to Kinhop encryption key request from \"%@\" via QDN", device->name);
    const Uuid message = Device::current().random.uuid();
    const Dictionary options{{QDNSendMessageOptionPeerResponseIdentifierKey, identifier},
                             {QDNSendMessageOptionTimeoutKey, replyTimeoutSeconds}};
    if (const Error error = transports_.send(keyReplyType, *reply, {QDNCopyForDevice(*device)}, message, options))
        kinhop_log.notice("%@ %{public}@ (%@)", message, yesOrNo(false), error);
}

// Nothing: the request gets no answer.
std::optional<Dictionary> ActivityReplies::handleEncyptionKeyRequest(
    const Dictionary& request, const QDNDevice& device, const std::optional<std::string>& requestIdentifier,
    std::string_view transport) {
    const std::string& sender = device.uniqueIDOverride;
    keys_.setDecryptionKeyDataRepresentation(request.at(key::keyData).to<Bytes>(), sender);

    const Engine& engine = Device::current().engine;
    if (const auto last = uniqueIDToKeyReplyDate_.find(sender); last != uniqueIDToKeyReplyDate_.end()) {
        if (const Duration elapsed = engine.now() - last->second.first; elapsed < keyReplyPause) {
            kinhop_log.debug(
                "Ignoring request from %@ via %{public}@ for key with requestIdentifier %@ as we replied only "
                "%{public}@ ago",
                sender, transport, requestIdentifier, SFStringFromTimeInterval(toSeconds(elapsed)));
            return {};
        }
    }
    uniqueIDToKeyReplyDate_[sender] = {engine.now(), engine.wallTime()};
    Dictionary reply;
    if (auto ownKey = keys_.dataRepresentationForCurrentEncryptionKey()) reply[key::keyData] = *ownKey;
    return reply;
}

void ActivityReplies::handlePayloadRequestAffinor(const Dictionary& request, const Dictionary& options,
                                                  const Respond& respond) {
    const auto device = senderOnLink(options, respond);
    if (!device) return;
    const auto identifier = request.at(key::identifier).to<std::string>();
    kinhop_log.notice("Received Kinhop payload request from \"%@\" via Affinor with requestIdentifier %@, xid %@",
                      device->name, identifier, options.at(AffinorOptionXID));
    const auto ready = [this, respond, device](const Dictionary& reply, const Record& record) {
        logPayloadReply("Responding to Kinhop payload request from \"%@\" via Affinor", *device, reply, record);
        respond(reply, {}, {});
        activityPayloadReplySuccess(record);
        messageWithIdentifierDidSend(record.messageIdentifier, {});
    };
    handlePayloadRequest(request, *device, identifier, "Affinor", ready);
}

void ActivityReplies::handlePayloadRequestProtobuf(const QDNProtobuf& protobuf, const std::string& fromID,
                                                   const QDNMessageContext& context) {
    const auto device = transports_.activityService.deviceForFromID(fromID);
    const auto request = requestFromProtobufData(protobuf.data);
    if (!device || !request)
        return kinhop_log.error("No QDN device found for identifier %@ (Devices: %@)", fromID,
                                uniqueIDsOf(transports_.activityService.devices()));
    handlePayloadRequest(*request, *device, context.outgoingResponseIdentifier, "QDN",
                         std::bind_front(&ActivityReplies::sendQDNActivityPayloadReply, this));
}

// `ready` runs once for each app that answers.
void ActivityReplies::handlePayloadRequest(const Dictionary& request, const QDNDevice& device,
                                           const std::optional<std::string>& requestIdentifier,
                                           std::string_view transport, PayloadReady ready) {
    const Bytes wanted = request.get(key::advertisementPayload, Bytes());
    const auto command = request.at(key::command).to<std::string>();
    const std::string sender = device.uniqueIDOverride, wantedText = SFHexStringForData(wanted);
    kinhop_log.notice(
        "Received kinhop payload request via %{public}@ from \"%@\" (%@) with requestIdentifier %@ command=%@ for "
        "advertisementPayload %@",
        transport, device.name, sender, requestIdentifier, command.value_or("-"), wantedText);

    const Instant start = Device::current().engine.now();
    const auto answered = [=, this](std::optional<Uuid> activity, std::optional<Bytes> payload, const Error& error) {
        kinhop_log.notice(
            "Ready to respond to kinhop request via %{public}@ from \"%@\" (%@) with requestIdentifier %@ for "
            "advertisementPayload %@, command: %@. RTT:%{public}@",
            transport, device.name, sender, requestIdentifier, wantedText, command,
            SFStringFromTimeInterval(toSeconds(Device::current().engine.now() - start)));
        if (payload)
            kinhop_log.debug(
                "Responding to request via %{public}@ from %@ with requestIdentifier %@ for advertisementPayload %@ "
                "with payload of size %d",
                transport, sender, requestIdentifier, wantedText, payload->size());
        else
            kinhop_log.error(
                "Responding to request via %{public}@ from %@ with requestIdentifier %@ for advertisementPayload %@ "
                "with an empty payload",
                transport, sender, requestIdentifier, wantedText);
        ready(payloadReply(wanted, std::move(payload).value_or(Bytes()), error),
              addRecord(Uuid::parse(requestIdentifier.value_or("")), activity, sender));
    };
    advertiser_.activityPayloadForAdvertisementPayload(wanted, command, SDQDNDeviceToPeerDevice(device),
                                                       lifetime_.guard(answered));
}

void ActivityReplies::sendQDNActivityPayloadReply(const Dictionary& reply, const Record& record) {
    const auto device = qdnDeviceWithUniqueID(record.deviceIdentifier, transports_.activityService);
    if (!device) {
        kinhop_log.error("No device ID generated for device %@ (Devices: %@) for requestIdentifier %@",
                         record.deviceIdentifier, uniqueIDsOf(transports_.activityService.devices()),
                         record.requestIdentifier);
        messageWithIdentifierDidSend(record.messageIdentifier, posixError(posix::hostUnreachable));
        return;
    }
    logPayloadReply("Responding to Kinhop payload request from \"%@\" via QDN", *device, reply, record);
    Dictionary options{{QDNSendMessageOptionTimeoutKey, replyTimeoutSeconds}};
    if (record.requestIdentifier)
        options[QDNSendMessageOptionPeerResponseIdentifierKey] = record.requestIdentifier->text();
    const Error error =
        transports_.send(payloadReplyType, reply, {QDNCopyForDevice(*device)}, record.messageIdentifier, options);
    if (error)
        messageWithIdentifierDidSend(record.messageIdentifier, error);
    else
        activityPayloadReplySuccess(record);
}

void ActivityReplies::push(Bytes advertisementData, const Bytes& advertisementPayload, std::optional<Uuid> activity,
                           const std::optional<Bytes>& activityPayload) {
    const std::size_t size = activityPayload ? activityPayload->size() : 0;
    kinhop_log.debug("Got payload to send of size %d with activityIdentifier:%@ for advertisementPayload:%@", size,
                     activity, SFHexStringForData(advertisementPayload));
    Dictionary message{{key::advertisementData, std::move(advertisementData)}}, options;
    if (activityPayload)
        message[key::activityPayload] = *activityPayload;
    else
        options[QDNSendMessageOptionNonWakingKey] = true;

    const std::vector<QDNDevice> devices = transports_.activityService.devices();
    QDNService::Destinations destinations;
    for (const QDNDevice& device : devices) {
        if (device.bluetoothUUID)
            destinations.push_back(QDNCopyForDevice(device));
        else
            kinhop_log.debug("Not sending %@ to device as it has no bluetoothUUID: %@", activity, device);
    }
    const Record record = addRecord({}, activity, devices.empty() ? "" : devices.front().uniqueIDOverride);
    kinhop_log.notice("Sending Kinhop %{public}@advertisement", activityPayload ? "final " : "");
    kinhop_log.debug("to %@, with payload of size %ld", SFCompactStringFromCollection(destinations), size);
    if (const Error error = transports_.send(pushType, message, destinations, record.messageIdentifier, options))
        messageWithIdentifierDidSend(record.messageIdentifier, error);
}

ActivityReplies::Record ActivityReplies::addRecord(std::optional<Uuid> request, std::optional<Uuid> activity,
                                                   std::string device) {
    const Uuid message = Device::current().random.uuid();
    return messageIdentifierToReplyRecords_[message] = {message, request, activity, std::move(device)};
}

bool ActivityReplies::messageWithIdentifierDidSend(const Uuid& identifier, const Error& error) {
    const auto retired = messageIdentifierToReplyRecords_.extract(identifier);
    if (!retired) return false;
    const Record& record = retired.mapped();
    kinhop_log.notice("%@ %{public}@ (%@)", record, yesOrNo(!error), error);
    const auto device = qdnDeviceWithUniqueID(record.deviceIdentifier, transports_.activityService);
    advertiser_.didSendPayloadForActivityIdentifier(
        record.activityIdentifier, device ? std::optional(SDQDNDeviceToPeerDevice(*device)) : std::nullopt, error);
    return true;
}

std::string ActivityReplies::keyReplyDates() const {
    return listOf(uniqueIDToKeyReplyDate_,
                  [](const auto& entry) { return formatText("%@ = %@", entry.first, entry.second.second); });
}

std::string ActivityReplies::replyRecords() const {
    return listOf(messageIdentifierToReplyRecords_, [](const auto& entry) { return entry.second.description(); });
}
