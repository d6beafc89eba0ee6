#include "messaging/agents/Postwright/PWTSMSRoutingAgent.h"

#include "messaging/agents/Postwright/MMSRules.h"
#include "messaging/agents/Postwright/PostwrightLog.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/Names.h"
#include "platform/contacts/PhoneNumbers.h"
#include "platform/qdn/QDNServerBag.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

bool _appearsToBePhoneNumber(std::string_view handle) {
    return handle.find('@') == handle.npos && SDCanonicalizePhoneNumber(handle);
}

double _bagValueForKey(std::string_view key, std::int64_t defaultValue, std::int64_t minimumValue) {
    const Value value = QDNServerBag::sharedInstanceForBagType(1).objectForKey(key);
    const auto* text = value.as<std::string>();
    const auto number = text ? parseNumber<std::int64_t>(*text) : value.to<std::int64_t>();
    return static_cast<double>(number ? std::max(*number, minimumValue) : defaultValue);
}

bool _messageHasDowngradeMarkers(const PWTMessage& message) {
    const Dictionary& properties = message.chatProperties;
    const auto manual = properties.get(kCHBChatPropertyManuallyDowngradedMessageCount, std::int64_t{0});
    const auto automatic = properties.get(kCHBChatPropertyAutoDowngradedMessageCount, std::int64_t{0});
    if (!properties.contains(kCHBChatPropertyLastDowngradedMessageTime) || (manual < 1 && automatic < 1)) return false;
    postwright_log.info(
        "Message with GUID {%{public}@} has %d manual and %d auto downgrade markers. Shortening downgrade interval.",
        message.GUID, manual, automatic);
    return true;
}

double _upperDowngradeInterval() { return _bagValueForKey("sms-fallback-timeout-upper", 600, 30); }

double _lowerDowngradeIntervalForMessage(const PWTMessage& message) {
    if (const std::optional<double> chosen = Defaults(messagingDaemonIdentifier).real("DowngradeSeconds")) {
        postwright_log.info("Using defaults-overridden downgrade interval (%f) for message with GUID {%{public}@}",
                            *chosen, message.GUID);
        return *chosen;
    }
    return _messageHasDowngradeMarkers(message) ? _bagValueForKey("sms-fallback-timeout-shortened", 25, 20)
                                                : _bagValueForKey("sms-fallback-timeout-lower", 300, 20);
}

}  // namespace

bool PWTSMSRoutingAgent::shouldSendMessage(const PWTMessage& message) const {
    if (message.participants.size() != 1)
        return refusedBecause(
            "Cannot send message (%{public}@) via SMS because it has an incorrect number of recipients (%d)",
            message.GUID, message.participants.size());
    if (!_appearsToBePhoneNumber(message.participants.front()))
        return refusedBecause("Cannot send message (%{public}@) via SMS because it is not to a phone number: %@",
                              message.GUID, message.participants.front());
    return canSendMessage(message);
}

bool PWTSMSRoutingAgent::canSendMessage(const PWTMessage& message) const {
    if (message.QuilletOnly)
        return refusedBecause("Message (%{public}@) cannot be sent via SMS because it uses an Quillet only feature",
                              message.GUID);
    if (!IMSMSEnabled())
        return refusedBecause("Message (%{public}@) cannot be sent via SMS because sms is not enabled", message.GUID);
    return (message.attachments.empty() && message.subject.empty()) || canBeSentViaMMS(message);
}

Result<std::vector<PWTMessage>> PWTSMSRoutingAgent::_getCandidateMessages() {
    const auto records = TRY(store_.messages.undeliveredOneToOneQuillets(watermark_.read(store_.messages)));
    postwright_log.info("Found %d potential SMS downgrade messages", records.size());
    std::vector<PWTMessage> candidates;
    for (const IMItem& record : records)
        if (auto snapshot = PWTMessage::initWithMessage(record, TRY(store_.messages.chatForMessageGUID(record.guid)),
                                                        store_.attachments))
            candidates.push_back(std::move(*snapshot));
    return candidates;
}

void PWTSMSRoutingAgent::getRoutableMessages(RoutableHandler handler) {
    Program::current().mainQueue->async(lifetime_.guard([this, candidates = _getCandidateMessages(), handler] {
        succeeded(candidates) ? judge(*candidates, handler) : handler({}, secondsUntilStoreIsReadAgain);
    }));
}

bool PWTSMSRoutingAgent::isEligible(const PWTMessage& candidate) const {
    const std::string &guid = candidate.GUID, &login = candidate.senderLogin;
    if (candidate.participants.empty() || !_appearsToBePhoneNumber(candidate.participants.front()))
        return refusedBecause("Message (%{public}@) is not to a phone number, not downgrading", guid);
    if (!login.empty() && !login.starts_with("p:") && !login.starts_with("P:"))
        return refusedBecause("Message (%{public}@) is not from a phone number (sender:'%@'), not downgrading to SMS",
                              guid, login);
    return canSendMessage(candidate) ||
           refusedBecause("Message (%{public}@) cannot be sent via SMS/MMS, not downgrading", guid);
}

void PWTSMSRoutingAgent::judge(const std::vector<PWTMessage>& candidates, const RoutableHandler& handler) const {
    postwright_log.info("Got candidate messages: %{public}@", descriptionOf(candidates));
    const Date now = Device::current().engine.wallTime();
    const double upper = _upperDowngradeInterval();
    std::vector<PWTMessage> ready;
    std::optional<double> next;
    std::int64_t firstTooOld = INT32_MAX;
    for (const PWTMessage& candidate : candidates) {
        const bool eligible = isEligible(candidate);
        const double age = candidate.timeSinceSent(now);
        if (age >= upper) {
            postwright_log.info("Message (%{public}@) was sent %f seconds ago, skipping since it's over %f seconds old",
                                candidate.GUID, age, upper);
            firstTooOld = std::min(firstTooOld, candidate.rowID);
            continue;
        }
        if (!eligible) continue;
        const double lower = _lowerDowngradeIntervalForMessage(candidate), remaining = lower - age;
        if (remaining <= 0) {
            postwright_log.info(
                "Message with GUID: (%{public}@) is ready to be sent immediately (downgradeInterval:%7.3f  "
                "timeSinceSent:%7.3f)",
                candidate.GUID, lower, age);
            ready.push_back(candidate);
        } else {
            postwright_log.info("Scheduling message with GUID: (%{public}@) to fire in %7.3f seconds", candidate.GUID,
                                remaining);
            next = std::min(remaining, next.value_or(remaining));
        }
    }
    if (firstTooOld != INT32_MAX) watermark_.write(firstTooOld);
    handler(ready, next.value_or(0));
}
