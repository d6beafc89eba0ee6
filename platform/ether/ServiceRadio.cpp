#include "platform/ether/ServiceRadio.h"

#include "platform/ether/AirMessages.h"
#include "platform/ether/Client.h"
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
    const auto index = static_cast<std::size_t>(state);
    return index < std::size(words) ? words[index] : StateWords{"?", "?"};
}

}  // namespace

std::string_view radioStateName(RadioState state) { return wordsFor(state).name; }

std::string_view radioStateText(RadioState state) { return wordsFor(state).text; }

ServiceRadio::ServiceRadio(ServiceRadioDelegate& delegate)
    : delegate_(delegate),
      queue_(Queue::current()->shared_from_this()),
      poweringUp_(queue_, [this] { followSwitch(); }),
      switch_(Facts().observe(facts::bluetooth, queue_, [this] { followSwitch(); })) {
    poweringUp_.arm(0s);
}

ServiceRadio::~ServiceRadio() = default;

void ServiceRadio::followSwitch() {
    setState(Facts().get(facts::bluetooth) ? RadioState::poweredOn : RadioState::poweredOff);
}

void ServiceRadio::setState(RadioState state) {
    if (std::exchange(state_, state) == state) return;
    advertisement_.reset();
    scanning_ = false;
    air_.reset();
    delegate_.zplkDidUpdateState();
}

void ServiceRadio::startAdvertising(const Bytes& advertisement) {
    queue_->assertCurrent();
    const Error error =
        advertisement.size() > ether::air::advertisementSizeMax ? posixError(posix::messageTooLong) : connect();
    if (error) return queue_->async(lifetime_.guard([this, error] { delegate_.failedToStartAdvertising(error); }));
    advertisement_ = advertisement;
    air_->send(ether::air::Advertise{advertisement});
}

void ServiceRadio::stopAdvertising() {
    queue_->assertCurrent();
    if (!std::exchange(advertisement_, std::nullopt)) return;
    air_->send(ether::air::StopAdvertising{});
    disconnectIfIdle();
}

void ServiceRadio::startScanning() {
    queue_->assertCurrent();
    if (const Error error = connect())
        return queue_->async(lifetime_.guard([this, error] { delegate_.failedToStartScanning(error); }));
    if (!std::exchange(scanning_, true)) air_->send(ether::air::Scan{});
}

void ServiceRadio::stopScanning() {
    queue_->assertCurrent();
    if (!std::exchange(scanning_, false)) return;
    air_->send(ether::air::StopScanning{});
    disconnectIfIdle();
}

Error ServiceRadio::connect() {
    if (state_ != RadioState::poweredOn) return posixError(posix::networkDown, "Bluetooth is not powered on");
    if (air_) return {};

    wasConnected_ = false;
    const auto connected = [this] {
        wasConnected_ = true;
        if (advertisement_) air_->send(ether::air::Advertise{*advertisement_});
        if (scanning_) air_->send(ether::air::Scan{});
    };
    const auto received = [this](const ether::Frame& frame) {
        if (const auto heard = frame.as<ether::air::Heard>(); heard && scanning_)
            delegate_.foundDevice(heard->data, heard->signal);
    };
    air_ = std::make_unique<ether::Client>(
        ether::ServiceID::air, queue_,
        ether::Client::Handlers{connected, received, [this](const Error& error) { lost(error); }});
    return {};
}

void ServiceRadio::lost(const Error& error) {
    // The delegate starts again when the power is back, and that brings up a new neighbourhood.
    if (wasConnected_) {
        poweringUp_.arm(resetTime);
        return setState(RadioState::resetting);
    }
    air_.reset();
    if (std::exchange(advertisement_, std::nullopt))
        queue_->async(lifetime_.guard([this, error] { delegate_.failedToStartAdvertising(error); }));
    if (std::exchange(scanning_, false)) delegate_.failedToStartScanning(error);
}

void ServiceRadio::disconnectIfIdle() {
    if (!advertisement_ && !scanning_) air_.reset();
}
