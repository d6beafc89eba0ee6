#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"

#include <cmath>

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockPipe.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/auto-unlock-keys/UnlockKeychain.h"
#include "platform/log/TracePoint.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/StoredDate.h"
#include "vuvidir/Logs.h"

namespace {

constexpr int unlockMessagePriority = 300;
constexpr std::uint32_t sendingTrace = 0x0178, didSendTrace = 0x017c;
constexpr double storedPairingRequestSecondsMax = 60;

Dictionary sendOptionsFor(const SDAutoUnlockOutgoingMessage& message, const std::string& identifier) {
    Dictionary options{{QDNSendMessageOptionUUIDKey, identifier},
                       {QDNSendMessageOptionTimeoutKey, message.timeoutSeconds.value_or(QDNMaxMessageTimeout)},
                       {QDNSendMessageOptionEnforceRemoteTimeoutsKey, false}};
    if (!message.queueOneID.empty()) options[QDNSendMessageOptionQueueOneIdentifierKey] = message.queueOneID;
    if (message.toDevice == QDNDefaultPairedDevice) options[QDNSendMessageOptionForceLocalDeliveryKey] = true;
    if (message.wantsACK) options[QDNSendMessageOptionWantsClientAcknowledgementKey] = true;
    return options;
}

bool passesOnlyBetweenPhoneAndWatch(std::uint16_t type) {
    return type == SDAutoUnlockMessageTypeWatchInfoRequest || type == SDAutoUnlockMessageTypeWatchInfo ||
           type == SDAutoUnlockMessageTypeProxyRequest;
}

}  // namespace

std::shared_ptr<SDAutoUnlockTransport> SDAutoUnlockTransport::sharedTransport() {
    return Program::current().shared<SDAutoUnlockTransport>();
}

SDAutoUnlockTransport::SDAutoUnlockTransport()
    : program_(Program::current()),
      transportQueue_(program_.makeQueue("com.velmar.conveyd.auto-unlock.transport-queue")),
      clientQueue_(program_.makeQueue("com.velmar.conveyd.auto-unlock.transport-client-queue")),
      pipe_(std::make_shared<SDAutoUnlockPipe>(clientQueue_, [this] {
          if (const auto primary = primaryClient()) primary->transportDidReceiveProxyTrigger();
      })) {}

SDAutoUnlockTransport::~SDAutoUnlockTransport() { qdnService_.removeDelegate(*this); }

// Clients

void SDAutoUnlockTransport::setPrimaryClient(std::weak_ptr<Client> client) {
    {
        const std::lock_guard lock(mutex_);
        primaryClient_ = std::move(client);
    }
    listenIfReady();
}

void SDAutoUnlockTransport::setKeysClient(std::weak_ptr<Client> client) {
    addClient(std::move(client), std::string(keysSessionID));
    listenIfReady();
}

// What has waited for the daemon comes as soon as there is a delegate, and would be lost without its client.
void SDAutoUnlockTransport::listenIfReady() {
    if (!primaryClient() || !clientFor(std::string(keysSessionID))) return;
    if (const std::lock_guard lock(mutex_); std::exchange(listening_, true)) return;
    qdnService_.addDelegate(*this, transportQueue_);
    transportQueue_->async(weakly(this, [](SDAutoUnlockTransport& self) { self.followDevices(); }));
}

void SDAutoUnlockTransport::addClient(std::weak_ptr<Client> client, const std::string& identifier) {
    const std::lock_guard lock(mutex_);
    std::erase_if(clientMap_, [](const auto& entry) { return entry.second.expired(); });
    clientMap_[identifier] = std::move(client);
}

void SDAutoUnlockTransport::removeClientForIdentifier(const std::string& identifier) {
    const std::lock_guard lock(mutex_);
    clientMap_.erase(identifier);
    std::erase_if(sendIdentifierToSessionID_, [&](const auto& entry) { return entry.second == identifier; });
}

std::shared_ptr<SDAutoUnlockTransportClient> SDAutoUnlockTransport::primaryClient() const {
    const std::lock_guard lock(mutex_);
    return primaryClient_.lock();
}

std::shared_ptr<SDAutoUnlockTransportClient> SDAutoUnlockTransport::clientFor(const std::string& identifier) const {
    const std::lock_guard lock(mutex_);
    const auto found = clientMap_.find(identifier);
    return found == clientMap_.end() ? nullptr : found->second.lock();
}

void SDAutoUnlockTransport::onClientQueue(std::function<void(SDAutoUnlockTransport&)> task) {
    clientQueue_->async(weakly(this, std::move(task)));
}

// Sending

std::optional<QDNDevice> SDAutoUnlockTransport::destinationOf(const SDAutoUnlockOutgoingMessage& message) const {
    if (message.toDevice == QDNDefaultPairedDevice) return activeDevice();
    const std::optional<QDNDevice> device = qdnDeviceForUniqueID(message.toDevice);
    if (!device)
        auto_unlock_log.error("Failed to create destination (deviceID: %@, QDN device: %@)", message.toDevice, device);
    return device;
}

std::optional<std::string> SDAutoUnlockTransport::sendPayload(const SDAutoUnlockOutgoingMessage& message,
                                                              SendCompletion completion) {
    const std::optional<QDNDevice> device = destinationOf(message);
    if (!device) {
        auto_unlock_log.notice("No destinations for device ID: %@", message.toDevice);
        return std::nullopt;
    }

    // The send is entered first, since its report may be quicker than this call.
    const std::string identifier = program_.device.random.uuid().text();
    {
        const std::lock_guard lock(mutex_);
        sends_[identifier] = {program_.engine.wallTime(), std::move(completion)};
        if (message.wantsACK && message.sessionID && clientMap_.contains(message.sessionID->text()))
            sendIdentifierToSessionID_[identifier] = message.sessionID->text();
    }

    const QDNProtobuf protobuf{envelope::forDeviceMessaging(message.sessionID, message.payload).data(),
                               static_cast<std::uint16_t>(message.type)};
    const std::string destination = QDNCopyIDForDevice(*device);
    tracePoint(sendingTrace, message.type);
    const auto sent =
        qdnService_.sendProtobuf(protobuf, {destination}, unlockMessagePriority, sendOptionsFor(message, identifier));

    const std::string what = formatText("type %d, session %@, to %@", message.type, message.sessionID, destination);
    if (sent) {
        auto_unlock_log.notice("Sending %{public}@, identifier:%{public}@", what, identifier);
        return identifier;
    }
    auto_unlock_log.error("Error sending %{public}@, error:%@", what, sent.error());
    if (const auto refused = takeSend(identifier, /*success=*/false); refused && refused->completion)
        refused->completion(false, sent.error());
    return std::nullopt;
}

void SDAutoUnlockTransport::sendPayloadWithErrorHandler(const SDAutoUnlockOutgoingMessage& message,
                                                        std::function<void(const Error&)> failed) {
    sendPayload(message, [failed = std::move(failed)](bool success, const Error& error) {
        if (!success && failed) failed(error);
    });
}

std::optional<SDAutoUnlockTransport::Send> SDAutoUnlockTransport::takeSend(const std::string& identifier,
                                                                           bool success) {
    const std::lock_guard lock(mutex_);
    if (!success) sendIdentifierToSessionID_.erase(identifier);
    auto entry = sends_.extract(identifier);
    return entry ? std::optional(std::move(entry.mapped())) : std::nullopt;
}

void SDAutoUnlockTransport::didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                                               const Error& error, const QDNMessageContext&) {
    tracePoint(didSendTrace);
    const Date now = program_.engine.wallTime();
    const Send send = takeSend(identifier, success).value_or(Send{now});
    auto_unlock_log.notice("success = %{public}@, identifier = %{public}@, time = %.2f, error = %@", flagText(success),
                           identifier, now.secondsSince(send.date), error);
    if (send.completion)
        send.completion(success, error);
    else
        auto_unlock_log.error("missing error handler");
}

void SDAutoUnlockTransport::hasBeenDeliveredWithContext(QDNService&, const Account&, const std::string& identifier,
                                                        const QDNMessageContext&) {
    onClientQueue([identifier](SDAutoUnlockTransport& self) {
        std::unique_lock lock(self.mutex_);
        const auto awaited = self.sendIdentifierToSessionID_.extract(identifier);
        lock.unlock();
        const std::optional<std::string> sessionID = awaited ? std::optional(awaited.mapped()) : std::nullopt;
        auto_unlock_log.notice("Received QDN ACK (identifier: %{public}@, mapping: %{public}@)", identifier, sessionID);
        if (!sessionID) return;

        const std::shared_ptr<Client> client = self.clientFor(*sessionID);
        auto_unlock_log.notice("Calling client for ACK (client: %p, session ID: %{public}@, identifier: %{public}@)",
                               client.get(), sessionID, identifier);
        if (client) client->didReceiveMessageACKForIdentifier(identifier);
    });
}

void SDAutoUnlockTransport::sendPipePayload(const std::optional<Bytes>& payload, SDAutoUnlockMessageType type,
                                            const std::optional<Uuid>& sessionID, double timeoutSeconds,
                                            std::function<void(const Error&)> completion) {
    pipe_->send(envelope::forPipe(type, sessionID, payload), fromSeconds(std::floor(timeoutSeconds)),
                std::move(completion));
}

// Receiving

void SDAutoUnlockTransport::incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf,
                                                      const std::string& fromID, const QDNMessageContext& context) {
    if (protobuf.type == SDAutoUnlockMessageTypeProxyTrigger)
        auto_unlock_log.notice("Received trigger message over QDN");
    onClientQueue([=](SDAutoUnlockTransport& self) { self.deliver(protobuf, fromID, context); });
}

void SDAutoUnlockTransport::deliver(const QDNProtobuf& protobuf, const std::string& fromID,
                                    const QDNMessageContext& context) {
    const std::optional<QDNDevice> sender = qdnService_.deviceForFromID(fromID);
    if (!sender) return auto_unlock_log.error("Incoming message from unknown device");
    auto_unlock_log.notice("Received protobuf (type = %d, size = %u)", protobuf.type, protobuf.data.size());
    const Result<envelope::Contents> contents = envelope::readFromDeviceMessaging(protobuf.data);
    if (!contents) return auto_unlock_log.error("%{public}@", contents.error().text);

    const std::string& deviceID = sender->uniqueIDOverride;
    if (passesOnlyBetweenPhoneAndWatch(protobuf.type) && !sender->isActive)
        return auto_unlock_log.error("Dropping type %d from %@, which is not the paired device", protobuf.type,
                                     deviceID);

    const std::shared_ptr<Client> primary = primaryClient();
    if (!primary) return;
    const Uuid& session = contents->session;
    const Bytes payload = contents->payload.value_or(Bytes());
    switch (const auto type = static_cast<SDAutoUnlockMessageType>(protobuf.type)) {
        case SDAutoUnlockMessageTypeDisable: return primary->didReceiveDisableMessage(payload, deviceID);
        case SDAutoUnlockMessageTypePairingSetupRequest:
            auto_unlock_log.notice("Received pairing request (date: %{public}@, from storage: %{public}@)",
                                   context.serverReceivedTime, flagText(context.fromServerStorage));
            if (pairingRequestIsValidForDeviceID(deviceID, context))
                primary->didReceivePairingRequestWithSessionID(session, deviceID, payload);
            return;
        case SDAutoUnlockMessageTypeWatchInfoRequest:
        case SDAutoUnlockMessageTypeWatchInfo: return primary->didReceiveWatchInfo(payload, type);
        case SDAutoUnlockMessageTypeProxyRequest: return primary->didReceiveProxyRequestWithSessionID(session, payload);
        case SDAutoUnlockMessageTypeProxyTrigger: return primary->transportDidReceiveProxyTrigger();
        default:
            const std::shared_ptr<Client> client = clientFor(session.text());
            if (client) client->didReceivePayload(payload, protobuf.type, deviceID);
            auto_unlock_log.debug("client:%p, sessionID:%{public}@", client.get(), session);
    }
}

bool SDAutoUnlockTransport::pairingRequestIsValidForDeviceID(const std::string& deviceID,
                                                             const QDNMessageContext& context) const {
    const Date taken = context.receivedTime, now = program_.engine.wallTime();
    const std::optional<Date> created = unlockKeychain::escrowSecretCreationDateForDeviceID(deviceID);
    auto_unlock_log.notice("Pairing request arrived (creation date: %{public}@ server date: %{public}@)", created,
                           taken);

    const bool hasWaitedTooLong =
        context.fromServerStorage && now.secondsSince(taken) >= storedPairingRequestSecondsMax;
    const bool isOlderThanPairing = created && taken < *created && !liesAhead(*created, now);
    if (!hasWaitedTooLong && !isOlderThanPairing) return true;
    auto_unlock_log.notice("Pairing request arrived outside window (creation date: %{public}@ server date: %{public}@)",
                           created, taken);
    return false;
}

// Changes of the devices

void SDAutoUnlockTransport::followDevices() {
    updateBluetoothIDCache();
    if (activeDevice()) pipe_->enableNearbyPipe();
}

void SDAutoUnlockTransport::devicesChanged(QDNService&, const Devices&) {
    followDevices();
    onClientQueue([](SDAutoUnlockTransport& self) {
        for (const auto& client : {self.clientFor(std::string(keysSessionID)), self.primaryClient()})
            if (client) client->transportDidChangeDevices();
    });
}

void SDAutoUnlockTransport::nearbyDevicesChanged(QDNService&, const Devices& nearby) {
    auto_unlock_log.notice("Nearby devices changed %@", descriptionOf(nearby));
    onClientQueue([](SDAutoUnlockTransport& self) {
        if (const auto primary = self.primaryClient()) primary->transportDidChangeNearbyState();
    });
}
