/*
 * Tells a service's delegate when accounts or devices change. Each notification leads to look(),
 * which reads the service afresh, compares that with the last reading and returns the calls to
 * make. The task made in start() then runs them one by one on the given queue. If nothing differs,
 * nothing is called, so extra notifications do no harm.
 */
#include "platform/qdn/DeviceWatch.h"

#include <algorithm>

#include "platform/ether/PeerList.h"
#include "platform/launch/NotifyName.h"
#include "platform/settings/AccountFacts.h"

namespace qdn {

namespace {

using Devices = std::vector<QDNDevice>;

// Clears both reach flags, so that a device that merely comes near does not count as a change of
// the device list.
Devices withoutReach(Devices devices) {
    for (QDNDevice& device : devices) device.isNearby = device.isConnected = false;
    return devices;
}

Devices thoseThat(bool QDNDevice::*flag, Devices devices) {
    std::erase_if(devices, [&](const QDNDevice& device) { return !(device.*flag); });
    return devices;
}

// Compares IDs in list order: nearby devices a, b against a, c differ, while a new value in
// another field of a does not count.
bool differIn(bool QDNDevice::*flag, const Devices& a, const Devices& b) {
    return !std::ranges::equal(thoseThat(flag, a), thoseThat(flag, b), {}, &QDNDevice::uniqueID, &QDNDevice::uniqueID);
}

}  // namespace

std::shared_ptr<DeviceWatch> DeviceWatch::start(QDNService& service, QDNServiceDelegate& delegate,
                                                const std::shared_ptr<Queue>& queue) {
    const auto watch = std::make_shared<DeviceWatch>(service);
    // Any of the calls may end the watch.
    const Task changed = [weak = std::weak_ptr(watch), &service, &delegate] {
        for (const Call& call : weak.expired() ? std::vector<Call>() : weak.lock()->look())
            if (!weak.expired()) call(delegate, service);
    };
    watch->deviceChanges_ = NotifyName(ether::PeerList::changedName).observe(queue, changed);
    watch->accountChanges_ = NotifyName(facts::accountChangedName).observe(queue, changed);
    queue->async(changed);  // for a change between the first reading and now
    return watch;
}

std::vector<DeviceWatch::Call> DeviceWatch::look() {
    std::vector<Call> calls;
    const auto tell = [&](auto callback, auto... arguments) {
        // Captures the arguments by value, as the calls run after look() has returned.
        calls.push_back(
            [=](QDNServiceDelegate& delegate, QDNService& service) { (delegate.*callback)(service, arguments...); });
    };
    if (const auto accounts = service_.accounts(); std::exchange(accounts_, accounts) != accounts)
        tell(&QDNServiceDelegate::accountsChanged, accounts);

    // The new reading is stored before any call runs, so a later look() compares with it and does
    // not report the same change twice.
    const Devices now = service_.devices(), before = std::exchange(devices_, now);
    if (withoutReach(before) != withoutReach(now)) tell(&QDNServiceDelegate::devicesChanged, now);
    if (differIn(&QDNDevice::isActive, before, now)) {
        const Devices active = thoseThat(&QDNDevice::isActive, now);
        // From active device a to b, the delegate gets b; when none is active any more, it gets
        // nothing in its place.
        tell(&QDNServiceDelegate::didSwitchActivePairedDevice,
             active.empty() ? std::nullopt : std::optional(active.front()), Task([] {}));
    }
    if (differIn(&QDNDevice::isNearby, before, now))
        tell(&QDNServiceDelegate::nearbyDevicesChanged, thoseThat(&QDNDevice::isNearby, now));
    if (differIn(&QDNDevice::isConnected, before, now))
        tell(&QDNServiceDelegate::connectedDevicesChanged, thoseThat(&QDNDevice::isConnected, now));
    return calls;
}

}  // namespace qdn
