#include "platform/wifi/Radio.h"

#include "platform/queues/Program.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/HotspotPassword.h"
#include "platform/wifi/KnownNetworks.h"
#include "platform/wifi/WiFiFacts.h"
#include "platform/wifi/WiFiLog.h"

namespace wifi {
namespace {

bool couldTether() { return Facts().get(facts::supportsTethering) && Tetherline::hasConnection(); }

Result<std::string> storedOrNewPassword() {
    return hotspotPassword::writeUnlessStored(generateWiFiPassword(Device::current().random));
}

}  // namespace

void Radio::start() {
    const auto radio = Program::current().shared<Radio>();
    radio->queue->async(weakly(radio.get(), [](Radio& self) { self.activate(); }));
}

Radio::Radio() : queue(Program::current().makeQueue("com.velmar.wifi")) {}

void Radio::activate() {
    factChanges_ = Facts().observeAny(queue, weakly(this, [](Radio& self) {
                                          self.tetherline.publish();
                                          self.accessPoint.update();
                                          self.station_.forgetNetwork();
                                      }));
    tetherline.publish();
    station_.forgetNetwork();

    listener_ = kondu::Listener::named(kWiFiControlService, queue);
    listener_->accepted = weakly(this, [](Radio& self, const std::shared_ptr<kondu::Connection>& connection) {
        if (!connection->peer().hasEntitlement(kWiFiControlEntitlement)) {
            wifi_log.error("%{public}@ has no right to control Wi-Fi", connection->peer().bundle);
            return connection->invalidate();
        }
        connection->exportObject<WiFiControl>(self.shared_from_this());
        connection->resume();
    });
    listener_->resume();
}

void Radio::setSwitch(bool on) {
    if (!on) userHasSwitchOn_ = false;
    tetherline.setSwitch(on);
    accessPoint.update();
}

void Radio::join(std::string name, std::string key, kondu::Reply<Error> reply) {
    station_.join(std::move(name), key, std::move(reply));
}

void Radio::joinKnownNetwork(std::string name, kondu::Reply<Error> reply) {
    const Result<Dictionary> known = WiFiCopyNetworkInfo({{kWiFiInfoName, name}});
    if (!known) return reply(known.error());
    join(std::move(name), known->get(kWiFiInfoKey, ""), std::move(reply));
}

void Radio::leave(kondu::Reply<Error> reply) { reply(station_.leave()); }

void Radio::status(kondu::Reply<WiFiStatus, Error> reply) {
    const std::optional<RadioNetwork> hosted = accessPoint.network();
    reply({.hotspotSwitch = tetherline.isOn(),
           .hotspotUp = hosted.has_value(),
           .hotspotPossible = couldTether(),
           .hotspotName = hosted ? hosted->name : "",
           .hosts = accessPoint.hostCount(),
           .network = Facts().get(facts::wifiNetwork)},
          {});
}

void Radio::setHotspotSwitch(bool on, kondu::Reply<Error> reply) {
    if (on && !Facts().get(facts::hotspotAllowed))
        return reply(posixError(posix::notPermitted, "Managed configuration forbids the hotspot"));
    if (on && !couldTether()) return reply(posixError(posix::notSupported, "Tethering is not supported"));
    if (const Error error = on ? storedOrNewPassword().error() : Error()) return reply(error);
    userHasSwitchOn_ = on;
    setSwitch(on);
    if (on) accessPoint.discoverUntilUp();
    reply({});
}

void Radio::hotspotPassword(kondu::Reply<std::string, Error> reply) {
    const Result<std::string> password = storedOrNewPassword();
    reply(password.valueOr(""), password.error());
}

void Radio::setHotspotPassword(std::string password, kondu::Reply<Error> reply) {
    reply(hotspotPassword::write(password).error());
}

}  // namespace wifi
