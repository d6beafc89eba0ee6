/*
 * Turns the frames of the neighbourhood's attachment service into delegate calls, and sends the
 * caller's words the other way. attached_ holds the accessory that is there now; it decides
 * whether a frame is news, and together with the list of paired things whether a power source is
 * published. Frames, pairing changes and the loss of the channel all lead to publishPower(), which
 * works out the result afresh from that state.
 */
#include "platform/bluetooth/AccessoryProvider.h"

#include <algorithm>

#include "platform/bluetooth/PairedThings.h"
#include "platform/log/Log.h"
#include "platform/power/PowerSourcePublisher.h"

namespace bluetooth {

using ether::attachment::Word;

namespace {
constexpr Log accessoryLog{"bluetooth"};
}

// Host goes out whenever the channel connects, so an accessory that is there already is reported
// after a loss too. neighbourhood_ is the last member and so the first destroyed, before the state
// that its handlers use.
AccessoryProvider::AccessoryProvider(AccessoryProviderDelegate& delegate, std::shared_ptr<Queue> queue)
    : delegate_(delegate),
      queue_(std::move(queue)),
      pairings_(PairedThings().observe(queue_, [this] { publishPower(); })),
      neighbourhood_(ether::ServiceID::attachment, queue_,
                     {.connected = [this] { neighbourhood_.send(ether::attachment::Host{}); },
                      .received = [this](const ether::Frame& frame) { received(frame); },
                      .lost = [this](const Error&) { detached(); }}) {}

// Defined here because the header only declares PowerSourcePublisher, and unique_ptr needs the
// whole type to delete it.
AccessoryProvider::~AccessoryProvider() = default;

void AccessoryProvider::startBLEUpdates(const Attachment& attachment, int pairType) {
    neighbourhood_.send(Word{attachment.accessoryUID, Word::Kind::startUpdates, pairType});
}

void AccessoryProvider::stopBLEUpdates(const Attachment& attachment) {
    neighbourhood_.send(Word{attachment.accessoryUID, Word::Kind::stopUpdates});
}

void AccessoryProvider::sendPairingInfo(const Attachment& attachment, int pairType, const Bytes& address) {
    neighbourhood_.send(Word{attachment.accessoryUID, Word::Kind::info, pairType, Array{Value(address)}});
}

void AccessoryProvider::received(const ether::Frame& frame) {
    if (const auto attached = frame.as<ether::attachment::Attached>()) {
        // Only the step from none to one counts as an attach. A further Attached, say with a new
        // battery level, replaces the data and renews the power source without a call to the
        // delegate.
        const bool isNew = !std::exchange(attached_, attached);
        publishPower();
        if (isNew)
            delegate_.accessoryAttached({attached->accessoryUID, attached->blePairingUUID}, attached->info,
                                        attached->supportedPairTypes);
    } else if (frame.as<ether::attachment::Detached>()) {
        detached();
    } else if (const auto word = frame.as<Word>()) {
        heard(*word);
    }
}

void AccessoryProvider::heard(const Word& word) {
    // Items come from the other side and may be missing or of another type. Data then becomes
    // empty bytes, and a state counts as not paired.
    const Value first = word.items.empty() ? Value() : word.items.front();
    if (word.kind == Word::Kind::info) delegate_.blePairingInfoUpdate(word.items);
    if (word.kind == Word::Kind::data)
        delegate_.blePairingDataUpdate(word.pairType, first.to<Bytes>().value_or(Bytes()));
    if (word.kind == Word::Kind::state) {
        const bool isPaired = first.to<bool>().value_or(false);
        delegate_.blePairingStateUpdate(0x7, true, isPaired, !isPaired);
    }
}

void AccessoryProvider::detached() {
    // Emptied first, so that publishPower() withdraws the power source, and a loss after a
    // Detached does not report the same accessory twice.
    const auto gone = std::exchange(attached_, std::nullopt);
    publishPower();
    if (gone) delegate_.accessoryDetached({gone->accessoryUID, gone->blePairingUUID});
}

void AccessoryProvider::publishPower() {
    // Runs on pairing changes too: an accessory that is paired while attached appears then, and
    // one that is unpaired disappears.
    if (!attached_ || !PairedThings().find(attached_->identifier)) return power_.reset();
    if (!power_) power_ = std::make_unique<PowerSourcePublisher>(queue_);
    // Brings the level into 0 to 1: 1.7 becomes 1, -0.2 becomes 0, and so does NaN, since it fails
    // the comparison. Anything below 1 is published as charging.
    const double level = attached_->batteryLevel > 0 ? std::min(attached_->batteryLevel, 1.0) : 0;
    const int status = power_->publish({.type = std::string(kSFPowerSourceTypeAccessory),
                                        .name = attached_->name,
                                        .accessoryID = attached_->identifier.text(),
                                        .productID = attached_->productID,
                                        .present = true,
                                        .charging = level < 1,
                                        .chargeLevel = level,
                                        .state = std::string(kSFPowerSourceStateAC)});
    if (status != 0) accessoryLog.error("The accessory's battery cannot be published: %d", status);
}

}  // namespace bluetooth
