/*
 * Keeps one advertiser and one scanner in step with the Bluetooth switch and tells a delegate
 * about it. State changes pass through setState(), which ends both before the delegate hears of
 * it, so the delegate can start afresh from within that call. A lost neighbourhood looks like a
 * short reset of the radio, after which the switch is read again.
 */
#include "platform/bluetooth/ServiceRadio.h"

#include "platform/settings/RadioFacts.h"

namespace {

constexpr Duration resetTime = 1s;

struct StateWords {
    std::string_view name, text;
};

StateWords wordsFor(RadioState state) {
    constexpr StateWords words[] = {
        {"Unknown", "Unknown"},      {"Resetting", "Resetting"},     {"PoweredOff", "Powered Off"},
        {"PoweredOn", "Powered On"}, {"Unsupported", "Unsupported"}, {"Unauthorized", "Unauthorized"},
    };
    // The table is indexed by the enum's value, so its order must be that of RadioState. A value
    // beyond it gives "?".
    const auto index = static_cast<std::size_t>(state);
    return index < std::size(words) ? words[index] : StateWords{"?", "?"};
}

}  // namespace

std::string_view radioStateName(RadioState state) { return wordsFor(state).name; }

std::string_view radioStateText(RadioState state) { return wordsFor(state).text; }

ServiceRadio::ServiceRadio(ServiceRadioDelegate& delegate)
    : delegate_(delegate),
      queue_(Queue::current()->shared_from_this()),
      scanner_(
          queue_, bluetooth::Kind::serviceWake,
          [this](const bluetooth::Sighting& sighting) { delegate_.foundDevice(sighting.data, sighting.rssi); },
          [this](const Error& error) {
              // Only the loss of a connection that had stood arrives as connectionReset. Failed
              // tries to connect come with their own error and leave the state as it is.
              if (error.is(posix::domain, posix::connectionReset)) return reset();
              delegate_.failedToStartScanning(error);
          }),
      poweringUp_(queue_, [this] { followSwitch(); }),
      switch_(Facts().observe(facts::bluetooth, queue_, [this] { followSwitch(); })) {
    // Goes through the timer so that the delegate, often still being built, is not called from
    // within this constructor.
    poweringUp_.arm(0s);
}

void ServiceRadio::followSwitch() {
    setState(Facts().get(facts::bluetooth) ? RadioState::poweredOn : RadioState::poweredOff);
}

void ServiceRadio::setState(RadioState state) {
    if (std::exchange(state_, state) == state) return;
    advertiser_.reset();
    scanner_.stop();
    // Comes last, because the delegate may destroy the radio here.
    delegate_.zplkDidUpdateState();
}

// The delegate starts again when the power is back, and that brings up a new neighbourhood.
void ServiceRadio::reset() {
    // Armed before the state is told, since the delegate may destroy the radio during setState().
    poweringUp_.arm(resetTime);
    setState(RadioState::resetting);
}

Error ServiceRadio::obstacle() const {
    queue_->assertCurrent();
    return state_ == RadioState::poweredOn ? Error() : posixError(posix::networkDown, "Bluetooth is not powered on");
}

// Each start is an advertisement of its own, which is heard also if its bytes are those of the one before.
void ServiceRadio::startAdvertising(const Bytes& advertisement) {
    auto next =
        std::make_unique<bluetooth::Advertiser>(queue_, bluetooth::Kind::serviceWake, [this](const Error& error) {
            if (error.is(posix::domain, posix::connectionReset)) return reset();
            delegate_.failedToStartAdvertising(error);
        });
    // The new advertiser takes the old one's place only once it has started; if that fails, the
    // earlier advertisement stays.
    Error error = obstacle();
    if (!error) error = next->start(advertisement).error();
    // Told later, not inside the caller's call; the guard drops it if the radio is gone by then.
    if (error) return queue_->async(lifetime_.guard([this, error] { delegate_.failedToStartAdvertising(error); }));
    advertiser_ = std::move(next);
}

void ServiceRadio::stopAdvertising() {
    queue_->assertCurrent();
    advertiser_.reset();
}

void ServiceRadio::startScanning() {
    if (const Error error = obstacle())
        return queue_->async(lifetime_.guard([this, error] { delegate_.failedToStartScanning(error); }));
    // A scan that runs is left alone, as a new start would make it hear the same advertisements
    // again.
    if (!scanner_.started()) scanner_.start();
}

void ServiceRadio::stopScanning() { scanner_.stop(); }
