#include "platform/qdn/Postings.h"

#include <algorithm>

#include "platform/qdn/QDNMessage.h"
#include "platform/queues/Random.h"

namespace qdn {

using ether::Envelope;

namespace {

std::optional<Uuid> uuidIn(const Value& option) {
    if (const auto* text = option.as<std::string>()) return Uuid::parse(*text);
    if (const auto* bytes = option.as<Bytes>(); bytes && bytes->size() == sizeof(Uuid::bytes)) {
        Uuid uuid;
        std::ranges::copy(*bytes, uuid.bytes.begin());
        return uuid;
    }
    return option.to<Uuid>();
}

void applyOptions(Envelope& envelope, const Dictionary& options, Random& random) {
    const auto isOn = [&](std::string_view key) { return options.get(key, 0) != 0; };
    const std::optional<Uuid> given = uuidIn(options.at(QDNSendMessageOptionUUIDKey));
    envelope.identifier = options.get(QDNSendMessageOptionIdentifierKey, (given ? *given : random.uuid()).text());
    envelope.peerResponseIdentifier = options.get(QDNSendMessageOptionPeerResponseIdentifierKey, "");
    envelope.queueOne = options.get(QDNSendMessageOptionQueueOneIdentifierKey, "");
    envelope.fireAndForget = isOn(QDNSendMessageOptionFireAndForgetKey);
    envelope.nonWaking = isOn(QDNSendMessageOptionNonWakingKey);
    envelope.wantsReceipt = isOn(QDNSendMessageOptionWantsClientAcknowledgementKey);
    if (isOn(QDNSendMessageOptionRequireBluetoothKey))
        envelope.route = Envelope::Route::near;
    else if (isOn(QDNSendMessageOptionLocalDeliveryKey) || isOn(QDNSendMessageOptionForceLocalDeliveryKey))
        envelope.route = Envelope::Route::local;
}

bool setDestination(Envelope& envelope, const std::string& destination, const Dictionary& options, Roster& roster) {
    const Topic& topic = *findTopic(envelope.topic);
    if (topic.name == telephoneTopic) {
        envelope.toAddress = ether::plainAddress(destination);
        envelope.wantsReceipt = false;
    } else if (const auto device = roster.find(topic, destination)) {
        envelope.to = device->uniqueID;
    } else if (!topic.isOpen() || destination == QDNDefaultPairedDevice) {
        return false;
    } else if (destination.starts_with(devicePrefix)) {
        envelope.to = destination.substr(devicePrefix.size());
    } else if (const auto account = roster.account()) {
        envelope.toAddress = ether::plainAddress(destination);
        envelope.fromAddress =
            ether::plainAddress(options.get(QDNSendMessageOptionFromIDKey, account->addresses.front()));
    }
    return !envelope.to.empty() || !envelope.toAddress.empty();
}

}  // namespace

Result<std::vector<Envelope>> addressEnvelopes(Envelope common, const std::vector<std::string>& destinations,
                                               const Dictionary& options, Roster& roster, Random& random) {
    if (destinations.empty()) return QDNError(QDNRefusal::noDestination);
    if (destinations.size() > destinationsMax) return QDNError(QDNRefusal::tooLarge);
    applyOptions(common, options, random);

    std::vector<Envelope> envelopes;
    for (const std::string& destination : destinations) {
        Envelope& envelope = envelopes.emplace_back(common);
        envelope.key = toHex(random.bytes(16));
        if (!setDestination(envelope, destination, options, roster)) return QDNError(QDNRefusal::unknownDestination);
        if (!envelope.isWithinBounds()) return QDNError(QDNRefusal::tooLarge);
        common.wantsReceipt = false;
    }
    return envelopes;
}

double timeoutSecondsIn(const Dictionary& options) {
    const double seconds = options.get(QDNSendMessageOptionTimeoutKey, QDNMaxMessageTimeout);
    return seconds > 0 ? std::min(seconds, QDNMaxMessageTimeout) : 0;
}

}  // namespace qdn
