#include "Daemon/kinhop/hotspot/CredentialExchange.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/status/SDStatusMonitor.h"

using kinhop::yesOrNo;

// A dictionary's description gives only the length of its bytes, so the line never holds an archive.
Result<std::string> CredentialExchange::send(const Dictionary& message, const std::string& destination,
                                             Dictionary options) {
    constexpr int priority = 300, timeoutSeconds = 20;
    if (destination.empty()) {
        tethering_log.error("No deviceID to send to");
        return posixError(posix::networkDown, "Could not send QDN message");
    }
    options.merge(
        {{QDNSendMessageOptionTimeoutKey, timeoutSeconds}, {QDNSendMessageOptionEnforceRemoteTimeoutsKey, false}});
    if (!SDStatusMonitor::sharedMonitor()->enableHotspotFallback())
        options[QDNSendMessageOptionLocalDeliveryKey] = true;
    Result<std::string> identifier = peers_.tetheringService.sendMessage(message, {destination}, priority, options);
    tethering_log.error("Sending from device ID to destination = %@, with identifier = %@, message = %@, ", destination,
                        identifier.valueOr(""), message);
    return identifier;
}

Result<std::string> CredentialExchange::sendRequestToPeer(const std::string& identifier) {
    if (!Uuid::parse(identifier)) {
        tethering_log.error("No peer to send to");
        return posixError(posix::networkDown, "Could not send QDN message");
    }
    const auto device = peers_.deviceForIdentifier(identifier);
    if (!device) {
        tethering_log.error("No device found for identifier %@", identifier);
        return posixError(posix::networkUnreachable, "No device for identifier");
    }
    return send(hotspot::messageOfType(hotspot::credentialRequest), QDNCopyForDevice(*device),
                {{QDNSendMessageOptionExpectsPeerResponseKey, true}});
}

void CredentialExchange::enableHotspotForDevice(const SFRemoteHotspotDevice& source, Completion completion) {
    queue_->assertCurrent();
    const std::string identifier = upperAscii(source.deviceIdentifier);
    if (identifier.empty()) {
        tethering_log.error("No peer to enable");
        return completion.fail(posixError(posix::badMessage, "No peer for device requested"));
    }
    tethering_log.notice("Requesting credentials from bluetooth peer = %@", identifier);
    const Result<std::string> requestID = sendRequestToPeer(identifier);
    if (!requestID) {
        tethering_log.error("Message failed to send with immediate error = %@", requestID.error());
        peers_.logFailure(HotspotPeers::sendRefused, requestID.error(), identifier);
        return completion.fail(requestID.error());
    }

    Waiting& waiting = waiting_[identifier];
    waiting.handler = std::move(completion);
    waiting.retrieveTimer.emplace(queue_, [this, identifier] { retrieveTimerFired(identifier); }).arm(retrieveTimeMax);
    outstandingRequests_[*requestID] = {{source.deviceName, identifier, source.advertisement}, queue_->engine.now()};
}

// Answers how many records of that source were left.
std::size_t CredentialExchange::finish(const std::string& source, const hotspot::Credentials& outcome) {
    const Completion handler = waiting_.extract(source).mapped().handler;
    outcome ? handler(*outcome, {}) : handler.fail(outcome.error());
    return std::erase_if(outstandingRequests_, [&](const auto& entry) {
        return entry.second.remoteHotspotDevice.deviceIdentifier == source;
    });
}

void CredentialExchange::retrieveTimerFired(std::string source) {
    const std::size_t unanswered = finish(source, posixError(posix::timedOut, "Retrieving credentials timed out"));
    tethering_log.error("Called handler with timeout error (identifier = %@)", source);
    if (unanswered > 0) peers_.logFailure(HotspotPeers::retrievalTimedOut, posixError(posix::timedOut), source);
}

// The client is not told: it ends with the time-out.
void CredentialExchange::didSend(const std::string& messageID, bool success, const Error& error) {
    tethering_log.notice("Message with identifier = %@ did send with success = %{public}@, error = %@", messageID,
                         yesOrNo(success), error);
    if (success) return;
    const auto record = outstandingRequests_.extract(messageID);
    const bool duplicates = record && record.mapped().remoteHotspotDevice.hasDuplicates();
    if (record)
        peers_.logFailure(duplicates ? HotspotPeers::sendFailedDuplicates : HotspotPeers::sendFailed, error,
                          record.mapped().remoteHotspotDevice.deviceIdentifier);
    tethering_log.error("Request failed (id = %@, duplicates = %{public}@, error = %@)", messageID, yesOrNo(duplicates),
                        error);
}

void CredentialExchange::incomingMessage(const Dictionary& message, const std::string& fromID,
                                         const QDNMessageContext& context) {
    const auto type = message.at(hotspot::messageTypeKey).to<int>();
    if (!type) return tethering_log.error("Message did not contain type");
    const auto device = peers_.tetheringService.deviceForFromID(fromID);
    const std::string peer = device && device->bluetoothUUID ? device->bluetoothUUID->text() : "";

    if (type == hotspot::credentialResponse) {
        tethering_log.notice("Received response for ID = %@", context.incomingResponseIdentifier);
        if (peer.empty()) return tethering_log.error("No peer ID in credentials response");
        tetheringDidRetrieveCredentials(peer, message.find<Bytes>(hotspot::credentialDataKey),
                                        context.incomingResponseIdentifier);
    } else if (type == hotspot::credentialRequest) {
        tethering_log.notice("Received request for credentials from peer with bluetooth ID = %@", peer);
        if (peer.empty()) return tethering_log.error("No fromID or peerID for request");
        answerRequest(fromID, peer, context.outgoingResponseIdentifier);
    }
}

void CredentialExchange::answerRequest(const std::string& fromID, const std::string& peer,
                                       const std::string& requestID) {
    const auto respond = lifetime_.guard([this, fromID, peer, requestID](const hotspot::Credentials& credentials) {
        Dictionary response = hotspot::messageOfType(hotspot::credentialResponse);
        response[hotspot::credentialDataKey] = hotspot::archiveOf(credentials);
        tethering_log.notice("Sending credentials to peer = %@", peer);
        if (const auto sent = send(response, fromID, {{QDNSendMessageOptionPeerResponseIdentifierKey, requestID}});
            !sent)
            tethering_log.error("Could not send credentials response = %@", sent.error());
    });
    tethering_log.notice("Turning on personal hotspot");
    manager_.startTetheringWithCompletionHandler([queue = queue_, respond](const hotspot::Credentials& credentials) {
        queue->async(std::bind_front(respond, credentials));
    });
}

void CredentialExchange::tetheringDidRetrieveCredentials(const std::string& peer, const Bytes* archive,
                                                         const std::string& requestID) {
    if (!archive) tethering_log.error("No credentials in response");
    tethering_log.notice(
        "Tethering did retrieve credentials for identifier = %@, credentials = %{public}@, with error = %{public}@",
        peer, yesOrNo(archive != nullptr), yesOrNo(!archive));
    if (!waiting_.contains(peer))
        return tethering_log.error("No handler for identifier = %@, handlers = %@", peer,
                                   kinhop::listOf(waiting_, [](const auto& entry) { return entry.first; }));
    finish(peer, read(archive, peer, requestID));
}

hotspot::Credentials CredentialExchange::read(const Bytes* archive, const std::string& peer,
                                              const std::string& requestID) const {
    if (!archive) {
        const Error error = posixError(posix::badMessage, "Could not retrieve credentials");
        tethering_log.error("Retrieving credentials returned error = %@", error);
        return error;
    }
    const Result<Dictionary> unarchived = hotspot::unarchiveCredentials(*archive);
    if (!unarchived) {
        tethering_log.error("Unarchiver failed when unarchiving credentials dictionary: %@", unarchived.error());
        return posixError(posix::badMessage, "Credentials failed to unarchive");
    }
    hotspot::Credentials credentials = hotspot::credentialsIn(*unarchived);
    if (!credentials) {
        tethering_log.error("Error in credentials response = %@", credentials.error());
        peers_.logFailure(HotspotPeers::badAnswer, credentials.error(), peer);
        return credentials;
    }

    tethering_log.notice("Received credentials for network = %@, channel = %d", credentials->name,
                         credentials->channel);
    const auto record = outstandingRequests_.find(requestID);
    const double seconds =
        record == outstandingRequests_.end() ? -1 : toSeconds(queue_->engine.now() - record->second.startTime);
    peers_.logSuccess(HotspotPeers::credentialsReceived, peer, seconds);
    tethering_log.notice("Credential transfer time = %f", seconds);
    return credentials;
}
