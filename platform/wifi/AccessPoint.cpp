/*
 * Turns the hotspot on and off. Changes of the switch, the facts, discovery and the hosts lead to
 * update(), which takes the network down at once or sets two timers, one for bringUp() and one for
 * takeDown(). hosts_ exists just while the network is up, and announce() publishes each change and
 * then updates again.
 */
#include "platform/wifi/AccessPoint.h"

#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/NetworkKey.h"
#include "platform/wifi/WiFiFacts.h"
#include "platform/wifi/WiFiLog.h"

namespace wifi {
namespace {

std::string nameOfOwnNetwork() {
    const std::string name = ether::DeviceInfo::of(Device::current()).name;
    // Cuts at 32 bytes, or earlier so as not to split a UTF-8 character: if one takes bytes 31 and
    // 32, counted from 0, the size goes from 32 to 31.
    std::size_t size = std::min(name.size(), kWiFiNameSizeMax);
    while (size > 0 && (name[size] & 0xC0) == 0x80) --size;  // not inside a character
    return name.substr(0, size);
}

bool mayShareConnection() {
    return Facts().get(facts::wifi) && Facts().get(facts::hotspotAllowed) && Tetherline::hasConnection();
}

}  // namespace

AccessPoint::AccessPoint(std::shared_ptr<Queue> queue, Tetherline& tetherline)
    : queue_(std::move(queue)),
      tetherline_(tetherline),
      comingUp_(queue_, [this] { bringUp(); }),
      idle_(queue_, [this] { takeDown(); }) {}

std::optional<RadioNetwork> AccessPoint::network() const {
    const std::lock_guard lock(mutex_);
    return network_;
}

void AccessPoint::setDiscovery(bool on) {
    discovery_ = on;
    update();
}

void AccessPoint::discoverUntilUp() {
    discoversUntilUp_ = !hosts_;
    // If the network is up and idle, update() arms this timer again, so the idle time starts
    // afresh.
    idle_.cancel();
    update();
}

void AccessPoint::update() {
    queue_->assertCurrent();
    if (!tetherline_.isOn()) discoversUntilUp_ = false;
    const bool allowed = tetherline_.isOn() && mayShareConnection(), sought = discovery_ || discoversUntilUp_;
    if (hosts_ && !allowed) return takeDown();

    if (hosts_ || !allowed || !sought)
        comingUp_.cancel();
    else if (!comingUp_.armed())
        comingUp_.arm(bringUpTime);

    if (!hosts_ || sought || hostCount() > 0)
        idle_.cancel();
    else if (!idle_.armed())
        idle_.arm(fromSeconds(static_cast<double>(Facts().get(facts::hotspotIdleSeconds))));
}

void AccessPoint::bringUp() {
    if (Facts().get(facts::hotspotFails)) return wifi_log.error("The access point fails to come up");
    const RadioNetwork network{nameOfOwnNetwork(), channel, RadioNetwork::hostAPRole};
    discoversUntilUp_ = false;
    hosts_.emplace(queue_, network.name, [this] {
        wifi_log.notice("Hosts of the access point: %d", hostCount());
        tetherline_.setHosts(hostCount());
        // Put off to a later task, because update() may destroy hosts_, whose callback is still
        // running here.
        queue_->async(lifetime_.guard([this] { update(); }));
    });
    announce(network);
}

void AccessPoint::takeDown() {
    discoversUntilUp_ = false;
    // With nothing up, update() only cancels a pending start, unless discovery still wants it.
    if (!hosts_) return update();
    hosts_.reset();
    tetherline_.setHosts(0);
    announce({});
}

void AccessPoint::announce(std::optional<RadioNetwork> network) {
    const bool up = network.has_value();
    wifi_log.notice("The access point is %{public}s", up ? "up" : "down");
    // The lock ends with this statement, so stateChanged may call network() without a deadlock.
    if (const std::lock_guard lock(mutex_); true) network_ = std::move(network);
    if (stateChanged) stateChanged(up);
    update();
}

}  // namespace wifi
