#include "vuvidir/SFBluetoothPairingSession.h"

#include <algorithm>

#include "platform/bluetooth/Address.h"
#include "platform/bluetooth/Advertiser.h"
#include "platform/bluetooth/PairedThings.h"
#include "platform/bluetooth/PeripheralPackets.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"

using bluetooth::PeripheralPacket;

void SFBluetoothPairingSession::activate() {
    dispatchQueue->assertCurrent();
    if (invalidated() || timeout_) return;
    timeout_.emplace(dispatchQueue, [this] { complete(SFStatusError(kSFStatusTimeout)); }).arm(30s);
    address_ = parseBluetoothAddress(deviceAddress).value_or(Bytes());
    if (address_.empty()) return later([this] { complete(SFStatusError(kSFStatusParameter)); });
    scanner_.emplace(dispatchQueue, bluetooth::Kind::peripheral, [this](const auto& sighting) { found(sighting); });
    scanner_->start({.data = address_});
}

void SFBluetoothPairingSession::found(const bluetooth::Sighting& sighting) {
    link_ =
        bluetooth::Link::connect(dispatchQueue, sighting.sender, bluetooth::peripheralPort, bluetooth::Encryption::no,
                                 {.received = [this](const Bytes& packet) { complete(answered(packet).error()); },
                                  .ended = [this](const Error&) { complete(SFStatusError(kSFStatusEnded)); }});
    const std::string ownName = toUtf8(toCodePoints(Facts().get(facts::deviceName)).substr(0, 63));
    link_->send(PeripheralPacket{
        .step = PeripheralPacket::Step::pair, .type = bluetooth::PairingType::justWorks, .name = ownName}
                    .encode());
    scanner_.reset();
}

Result<void> SFBluetoothPairingSession::answered(const Bytes& packet) {
    const PeripheralPacket answer = PeripheralPacket::decode(packet);
    if (answer.step != PeripheralPacket::Step::paired)
        return SFStatusError(answer.step == PeripheralPacket::Step::refused ? kSFStatusWrongState : kSFStatusMalformed);
    // The identifiers follow from the link's, so that an accessory cannot have a stranger entered.
    for (std::uint8_t part = 0; part < std::clamp(answer.senders, 1u, 2u); ++part)
        TRY(bluetooth::PairedThings().add({bluetooth::identifierOfPart(link_->peer(), part), answer.name, address_,
                                           answer.productID, answer.colorCode}));
    name_ = answer.name;
    return {};
}

void SFBluetoothPairingSession::complete(const Error& error) {
    if (invalidated()) return;
    stopped();
    tell(std::exchange(completionHandler, nullptr), error);
}

void SFBluetoothPairingSession::stopped() {
    scanner_.reset();
    link_.reset();
    if (timeout_) timeout_->cancel();
}
