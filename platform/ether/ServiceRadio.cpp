#include "platform/ether/ServiceRadio.h"

#include "platform/ether/Ether.h"
#include "platform/ether/Line.h"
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

// The same for all programs of a device.
Bytes deviceName() {
    Bytes name;
    appendBigEndian(name, std::hash<std::string>()(Device::current().folder.native()), sizeof(std::uint64_t));
    return name;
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
    advertising_ = scanning_ = false;
    line_.reset();
    delegate_.zplkDidUpdateState();
}

void ServiceRadio::startAdvertising(const Bytes& advertisement) {
    queue_->assertCurrent();
    const Error error =
        advertisement.size() > ether::advertisementSizeMax ? posixError(posix::messageTooLong) : connect();
    if (error) return queue_->async(lifetime_.guard([this, error] { delegate_.failedToStartAdvertising(error); }));
    advertising_ = true;
    line_->send(ether::Message::advertise, advertisement);
}

void ServiceRadio::stopAdvertising() {
    queue_->assertCurrent();
    if (!std::exchange(advertising_, false)) return;
    line_->send(ether::Message::stopAdvertising);
    disconnectIfIdle();
}

void ServiceRadio::startScanning() {
    queue_->assertCurrent();
    if (const Error error = connect())
        return queue_->async(lifetime_.guard([this, error] { delegate_.failedToStartScanning(error); }));
    if (!std::exchange(scanning_, true)) line_->send(ether::Message::scan);
}

void ServiceRadio::stopScanning() {
    queue_->assertCurrent();
    if (!std::exchange(scanning_, false)) return;
    line_->send(ether::Message::stopScanning);
    disconnectIfIdle();
}

Error ServiceRadio::connect() {
    if (state_ != RadioState::poweredOn) return posixError(posix::networkDown, "Bluetooth is not powered on");
    if (line_) return {};

    const auto received = [this](ether::Message message, const Bytes& content) {
        if (message != ether::Message::heard || content.empty() || !scanning_) return;
        delegate_.foundDevice(Bytes(content.begin() + 1, content.end()), static_cast<std::int8_t>(content.front()));
    };
    // The delegate starts again when the power is back, and that brings up a new neighbourhood.
    const auto lost = [this] {
        poweringUp_.arm(resetTime);
        setState(RadioState::resetting);
    };
    line_ = std::make_unique<ether::Line>(TRY(Ether::current()->connect()), queue_, received, lost);
    line_->send(ether::Message::hello, deviceName());
    return {};
}

void ServiceRadio::disconnectIfIdle() {
    if (!advertising_ && !scanning_) line_.reset();
}
