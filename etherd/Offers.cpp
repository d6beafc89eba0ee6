/*
 * Decides which letters of the spool are offered to which device, and when. A device's recipient
 * is the caller that attached last, and its place in the spool, its unanswered offers and its full
 * topics are lost when another takes over. Only proceed sends: it walks the letters by serial from
 * that place. The other methods just change what it will find, so it has to be called after them.
 */
#include "etherd/Offers.h"

#include "platform/ether/CourierMessages.h"
#include "platform/qdn/Topics.h"

namespace etherd {

using ether::Letter;

namespace {

constexpr std::size_t unansweredMax = 64;

std::string typeForTap(const Letter& letter) {
    if (letter.kind == Letter::Kind::receipt) return "receipt";
    return letter.isDictionary ? "dictionary" : std::to_string(letter.type);
}

}  // namespace

// Compares the caller too, not just the device. A displaced caller thus gets nothing here, and its
// late answers leave its successor's sets alone.
Offers::Recipient* Offers::recipientOf(const Caller& caller) {
    const auto found = recipients_.find(caller.device);
    return found != recipients_.end() && found->second.caller == &caller ? &found->second : nullptr;
}

void Offers::attach(Caller& caller) {
    Recipient& recipient = recipients_[caller.device];
    if (recipient.caller && recipient.caller != &caller) displaced_[caller.device].push_back(recipient.caller);
    // Starts with empty sets and from serial 0, so all that still waits is offered to the new
    // caller, even what the earlier one had left unanswered.
    recipient = {&caller};
}

// After A, B and C have attached for one device, A and B are displaced. If C leaves, B is the
// successor and A stays displaced; if B leaves instead, C remains the recipient. The successor is
// only named here and gets no letters until it is attached again.
Offers::Detached Offers::detach(const Caller& caller) {
    const auto displaced = displaced_.find(caller.device);
    if (displaced != displaced_.end()) std::erase(displaced->second, &caller);
    const bool wasRecipient = recipientOf(caller);
    if (wasRecipient) recipients_.erase(caller.device);
    if (displaced == displaced_.end()) return {wasRecipient};

    Caller* successor = nullptr;
    if (wasRecipient && !displaced->second.empty()) {
        successor = displaced->second.back();
        displaced->second.pop_back();
    }
    if (displaced->second.empty()) displaced_.erase(displaced);
    return {wasRecipient, successor};
}

bool Offers::hasRoute(const Letter& letter) const {
    constexpr ServiceID service = ServiceID::messages;
    if (letter.injected) return true;
    const ether::Layout& layout = neighbourhood_.layout;
    // The order counts: the number is looked up only once the layout has the device on the
    // telephone network.
    if (letter.topic == qdn::telephoneTopic)
        return letter.uploaded && layout.isOnTelephoneNetwork(letter.to) &&
               layout.find(letter.to)->number == letter.toAddress;
    const bool throughCloud = letter.uploaded && layout.isOnline(letter.to, service);
    // A letter to an address goes through the cloud or not at all, however near the devices are.
    if (!letter.toAddress.empty()) return throughCloud && layout.find(letter.to)->info.hasAddress(letter.toAddress);

    const qdn::Topic* topic = qdn::findTopic(letter.topic);
    // A topic that is not known has no route. One that is not open must list what the two devices
    // are to each other.
    const bool mayPass = topic && (topic->isOpen() || topic->lists(layout.areOwn(letter.from, letter.to),
                                                                   layout.arePaired(letter.from, letter.to)));
    if (!mayPass) return false;
    if (letter.route == Letter::Route::near) return layout.areNear(letter.from, letter.to, service);
    // With the route any, an uploaded letter for a device that is online passes from any distance;
    // otherwise the two must be local to each other.
    return (letter.route == Letter::Route::any && throughCloud) || layout.areLocal(letter.from, letter.to, service);
}

bool Offers::canGo(const Letter& letter) const {
    const auto found = recipients_.find(letter.to);
    // Full counts for one sender and topic, so other letters to the device still pass.
    return found != recipients_.end() && !found->second.full.contains({letter.from, letter.topic}) && hasRoute(letter);
}

bool Offers::isUnderWay(const Letter& letter) const {
    const auto found = recipients_.find(letter.to);
    return found != recipients_.end() && found->second.unanswered.contains({letter.from, letter.key});
}

void Offers::answered(const Caller& caller, const DeviceID& from, const std::string& key) {
    if (Recipient* recipient = recipientOf(caller)) recipient->unanswered.erase({from, key});
}

void Offers::hasNoRoom(const Caller& caller, const Letter& refused) {
    // Nothing takes a single entry out again; the set is emptied only when a caller attaches.
    if (Recipient* recipient = recipientOf(caller)) recipient->full.emplace(refused.from, refused.topic);
}

void Offers::lookAgain() {
    for (auto& [device, recipient] : recipients_) recipient.lookedUpTo = 0;
}

void Offers::proceed() {
    if (spool_.isRecovering()) return;
    const auto& letters = spool_.letters();
    for (auto& [device, recipient] : recipients_)
        for (auto next = letters.upper_bound(recipient.lookedUpTo); next != letters.end(); ++next) {
            const Letter& letter = next->second;
            if (letter.to == device && letter.stage == Letter::Stage::waiting && !isUnderWay(letter) && canGo(letter)) {
                // Stops before lookedUpTo moves on, so the next call begins with this very letter.
                // One without a route is passed over instead, and is seen again only after
                // lookAgain. If 5 has no route, 6 is offered and 7 meets the limit, lookedUpTo is
                // 6.
                if (recipient.unanswered.size() >= unansweredMax || recipient.caller->isBehind()) break;
                offer(recipient, letter);
            }
            recipient.lookedUpTo = letter.serial;
        }
}

// One whose payload is damaged stays until its time is over, and so fails.
void Offers::offer(Recipient& recipient, const Letter& letter) {
    std::optional<Bytes> payload = spool_.payloadOf(letter);
    if (!payload) return;
    const Date now = neighbourhood_.queue->engine.wallTime();
    // The wall clock may have been set back since the letter came, and its age must not be
    // negative.
    const ether::messages::Offer offer{letter, std::move(*payload), std::max(0.0, now.secondsSince(letter.received))};
    recipient.unanswered.emplace(letter.from, letter.key);
    recipient.caller->send(offer);
    neighbourhood_.carried(
        {ServiceID::messages, letter.from, letter.to, letter.topic, typeForTap(letter), offer.payload});
}

}  // namespace etherd
