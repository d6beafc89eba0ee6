#include "platform/wifi/RadioClient.h"

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/settings/DynamicStore.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/Radio.h"
#include "platform/wifi/WiFiFacts.h"

std::optional<RadioClient> RadioClient::create() {
    auto radio = Program::current().find<wifi::Radio>();
    if (!radio) return {};
    return RadioClient(std::move(radio));
}

void RadioClient::registerHostApStateChangedCallback(std::function<void(Dictionary)> callback) const {
    radio_->queue->async(weakly(radio_.get(), [callback = std::move(callback)](wifi::Radio& radio) {
        radio.accessPoint.stateChanged = [callback](bool up) { callback({{kRadioHostApEnabledKey, up}}); };
    }));
}

bool RadioClient::isTetheringSupported() const { return Facts().get(facts::supportsTethering); }

std::vector<RadioNetwork> RadioClient::copyHostedNetworks() const {
    const auto network = radio_->accessPoint.network();
    return network ? std::vector{*network} : std::vector<RadioNetwork>();
}

bool RadioClient::hasSwitchOn() const {
    return radio_->queue->syncValue([&] { return radio_->tetherline.isOn(); });
}

bool RadioClient::userHasSwitchOn() const {
    return radio_->queue->syncValue([&] { return radio_->userHasSwitchOn(); });
}

bool RadioClient::qtsDiscoveryState() const {
    return radio_->queue->syncValue([&] { return radio_->accessPoint.discovery(); });
}

void RadioClient::setQTSDiscoveryState(bool on, AtOnce atOnce) const {
    radio_->queue->sync([&] {
        radio_->accessPoint.setDiscovery(on);
        if (!on && atOnce == AtOnce::yes) radio_->accessPoint.takeDown();
    });
}

void RadioClient::setQTSState(int state) const {
    if (state == 0) radio_->queue->sync([&] { radio_->accessPoint.takeDown(); });
}

bool VARNEKSetGlobalServiceState(int state) {
    const auto radio = Program::current().find<wifi::Radio>();
    if (radio) radio->queue->sync([&] { radio->setSwitch(state == kTetherlineStateOn); });
    return radio != nullptr;
}

Result<void> whirlcap_dump_output(int descriptor) {
    const auto client = RadioClient::create();
    if (!client) return posixError(posix::notSupported, "there is no Wi-Fi device");
    const std::string text =
        formatText("Wi-Fi on: %d\nDiscovery on: %d\nAccess point up: %d\nAccess point fails: %d\nTethering: %@\n",
                   Facts().get(facts::wifi), client->qtsDiscoveryState(), !client->copyHostedNetworks().empty(),
                   Facts().get(facts::hotspotFails), DynamicStore().copy(kTetherlineKey));
    return writeAll(descriptor, asBytes(text));
}
