/*
 * Gives a program its view of the stored pairings as device objects, and announces the events that
 * courierd has written to the registry. Every query reads the file again and brings the objects up
 * to date. A change notice leads on the main queue to postNewEvents(), which posts the events not
 * yet seen and then lets the devices tell their observers. The mutex in State guards the registry
 * and the objects, and it is released before notifications go out.
 */
#include "platform/pairing/ZUDudiveDodoziDazazere.h"

#include "platform/kondu/Connection.h"
#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/pairing/PairingControl.h"
#include "platform/pairing/PairingFile.h"
#include "platform/queues/Program.h"

namespace {

constexpr Log registryLog{"pairing"};

// The folder is named by the pairing ID, so it stays the same when the peer is renamed. Two
// properties carry the same name of the peer.
Dictionary propertiesOf(const pairing::Pairing& pairing, const Device& device) {
    return {
        {PairedRegistryDevicePropertyPairingID, pairing.pairingID},
        {PairedRegistryDevicePropertyLocalPairingDataStorePath,
         (pairing::storesFolder(device) / pairing.pairingID.text()).native()},
        {PairedRegistryDevicePropertyIsActive, pairing.active},
        {PairedRegistryDevicePropertyIsPaired, pairing.paired()},
        {PairedRegistryDevicePropertyIsArchived, pairing.archived},
        {PairedRegistryDevicePropertyMigrationConfirmed, pairing.archived},  // to archive a watch is to agree to that
        {PairedRegistryDevicePropertyBluetoothIdentifier, pairing.bluetoothID},
        {PairedRegistryDevicePropertyDeviceIdentifier, pairing.peer},
        {PairedRegistryDevicePropertyName, pairing.profile.name},
        {PairedRegistryDevicePropertyDeviceNameString, pairing.profile.name},
        {PairedRegistryDevicePropertyProductType, pairing.profile.model},
        {PairedRegistryDevicePropertyModelNumber, pairing.profile.modelNumber},
        {PairedRegistryDevicePropertyEnclosureMaterial, pairing.profile.enclosureMaterial},
        {PairedRegistryDevicePropertySystemVersion, pairing.profile.systemVersion},
    };
}

// A property that is absent or isn't a boolean counts as false.
bool hasFlag(const PairedRegistryDevice& device, std::string_view property) {
    return device.valueForProperty(property) == Value(true);
}

bool endsPairing(const pairing::Event& event) {
    return event.name == ZUDudiveDodoziDazazereDeviceDidUnpairNotification ||
           event.name == ZUDudiveDodoziDazazereDeviceDidFailToPairNotification;
}

}  // namespace

// The last good registry and one object for each pairing ID. The members are initialised in order,
// and lastPosted comes last because read() needs the program, the mutex, the registry and the
// objects.
struct ZUDudiveDodoziDazazere::State {
    struct Reading {
        pairing::Registry registry;
        Devices devices;
    };

    // A file that cannot be read leaves what was known: its pairings are not over for that.
    Reading read() {
        const std::lock_guard lock(mutex);
        if (auto stored = pairing::readRegistry(program.device))
            registry = std::move(*stored);
        else
            registryLog.error("### Cannot read the pairing registry: %@", stored.error());
        // A copy, so that the caller can work on it without the lock.
        Reading reading{registry, {}};
        for (const pairing::Pairing& pairing : registry.pairings) {
            reading.devices.push_back(objectForLocked(pairing));
            reading.devices.back()->update(propertiesOf(pairing, program.device));
        }
        return reading;
    }

    // The caller must hold the mutex. An object stays in the map after its pairing has ended, so
    // whoever asks for the same ID gets the same pointer.
    DevicePointer objectForLocked(const pairing::Pairing& pairing) {
        DevicePointer& object = objects[pairing.pairingID];
        if (!object) object = std::make_shared<PairedRegistryDevice>(propertiesOf(pairing, program.device));
        return object;
    }

    DevicePointer objectFor(const pairing::Event& event) {
        const std::lock_guard lock(mutex);
        DevicePointer object = objectForLocked(event.pairing);
        // An ended pairing is no longer in the list that read() updates from, so its final
        // properties come from the event. For other events the object may already be newer: a
        // "begin" that is posted late must not turn a paired device back.
        if (endsPairing(event)) object->update(propertiesOf(event.pairing, program.device));
        return object;
    }

    Program& program = Program::current();
    const std::shared_ptr<kondu::Connection> courier =
        kondu::Connection::toService(pairing::serviceName, program.mainQueue);
    Subscription changes;

    std::mutex mutex;
    pairing::Registry registry;
    std::map<Uuid, DevicePointer> objects;

    // Events that are in the file already are not announced. If the last one is 12, the first to
    // be posted is 13.
    std::uint64_t lastPosted = read().registry.lastEvent();  // on the main queue
};

std::shared_ptr<ZUDudiveDodoziDazazere> ZUDudiveDodoziDazazere::sharedInstance() {
    return Program::current().shared<ZUDudiveDodoziDazazere>();
}

ZUDudiveDodoziDazazere::ZUDudiveDodoziDazazere() : state_(std::make_unique<State>()) {}

ZUDudiveDodoziDazazere::~ZUDudiveDodoziDazazere() = default;

void ZUDudiveDodoziDazazere::published() {
    // May run more often than there are changes; the event numbers keep anything from being posted
    // twice.
    const Task look = weakly(this, [](ZUDudiveDodoziDazazere& self) { self.postNewEvents(); });
    state_->changes = NotifyName(pairing::changedName).observe(state_->program.mainQueue, look);
    state_->program.mainQueue->async(look);  // for a change between the first reading and the registration
}

void ZUDudiveDodoziDazazere::postNewEvents() {
    const State::Reading reading = state_->read();
    for (const pairing::Event& event : reading.registry.events) {
        // With 5 as the last number and 4 to 7 in the file, 6 and 7 are posted.
        if (event.number <= state_->lastPosted) continue;
        // Set before posting, so that a handler which leads back here doesn't get the same event
        // again.
        state_->lastPosted = event.number;
        // The state is the one stored with the event, while the device may already show later
        // changes.
        NotificationCenter::current()->post(event.name, this,
                                            {{ZUDudiveDodoziDazazereDevice, state_->objectFor(event)},
                                             {ZUDudiveDodoziDazazereCompatibilityState, event.compatibilityState}});
    }
    // Also without a new event, because a changed fact of the peer, such as its name, may come
    // without one. The lock is free by now, so an observer may query the registry.
    for (const DevicePointer& device : reading.devices) device->tellObservers();
}

// Read from the file at each call, so it can be ahead of the notifications posted so far.
int ZUDudiveDodoziDazazere::compatibilityState() { return state_->read().registry.compatibilityState(); }

ZUDudiveDodoziDazazere::Devices ZUDudiveDodoziDazazere::getAllDevicesWithArchivedDevices() {
    return state_->read().devices;
}

// `matches` sees archived devices and those still being paired, and runs without the lock.
ZUDudiveDodoziDazazere::Devices ZUDudiveDodoziDazazere::getDevicesMatching(
    const std::function<bool(const PairedRegistryDevice&)>& matches) {
    Devices devices = getAllDevicesWithArchivedDevices();
    std::erase_if(devices, [&](const DevicePointer& device) { return !matches(*device); });
    return devices;
}

ZUDudiveDodoziDazazere::Devices ZUDudiveDodoziDazazere::getPairedDevices() {
    return getDevicesMatching([](const PairedRegistryDevice& device) {
        return hasFlag(device, PairedRegistryDevicePropertyIsPaired) &&
               !hasFlag(device, PairedRegistryDevicePropertyIsArchived);
    });
}

// The list is made when the block runs, not at the call, so it includes changes from in between.
void ZUDudiveDodoziDazazere::getDevicesWithBlock(std::function<void(const Devices&)> block) {
    state_->program.mainQueue->async(
        weakly(this, [block = std::move(block)](ZUDudiveDodoziDazazere& self) { block(self.getPairedDevices()); }));
}

// Null also while the active pairing is still being configured, since that one isn't paired yet.
ZUDudiveDodoziDazazere::DevicePointer ZUDudiveDodoziDazazere::getActivePairedDevice() {
    for (DevicePointer& device : getPairedDevices())
        if (hasFlag(*device, PairedRegistryDevicePropertyIsActive)) return std::move(device);
    return nullptr;
}

// Goes back as far as the events kept in the file, with the oldest end first.
ZUDudiveDodoziDazazere::Devices ZUDudiveDodoziDazazere::getRecentlyEndedDevices() {
    const State::Reading reading = state_->read();
    Devices ended;
    for (const pairing::Event& event : reading.registry.events)
        if (endsPairing(event)) ended.push_back(state_->objectFor(event));
    return ended;
}

// Names no pairing and gets no answer; the outcome shows in the notifications.
void ZUDudiveDodoziDazazere::abortPairingWithReason(std::string_view reason) {
    state_->courier->remote<pairing::Control>()->abort(std::string(reason));
}
