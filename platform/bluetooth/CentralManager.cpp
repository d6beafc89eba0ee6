/*
 * Finds peripherals by scanning, connects to them, and hands their packets to the pairing agent.
 * peripherals_ has one shared object for each identifier, and that object owns its link, so
 * discovery, connection and pairing all work on the same one. A link's handlers find their
 * peripheral again through this map, and every end of a link that the manager did not drop itself
 * passes through ended().
 */
#include "platform/bluetooth/CentralManager.h"

#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"

namespace bluetooth {

namespace {

constexpr std::size_t peripheralAddressSize = 6, discoveredPeripheralsMax = 256;

CentralManager::State centralStateNow() {
    return Facts().get(facts::bluetooth) ? CentralManager::poweredOn : CentralManager::poweredOff;
}

std::string randomAddressText(const Bytes& address) {
    std::vector<std::string> pairs;
    for (const std::uint8_t byte : address) pairs.push_back(toHex(Bytes{byte}));
    return "Random " + join(pairs, ":");
}

}  // namespace

CentralManager::CentralManager(CentralManagerDelegate& delegate, std::shared_ptr<Queue> queue)
    : delegate_(delegate),
      queue_(std::move(queue)),
      scanner_(queue_, Kind::peripheral, [this](const Sighting& sighting) { heard(sighting); }),
      radio_(Facts().observe(facts::bluetooth, queue_, [this] {
          state_ = centralStateNow();
          delegate_.centralManagerDidUpdateState();
      })) {
    // Set at once so that state() is right from the start, while the delegate is told later from
    // the queue, not inside the constructor.
    state_ = centralStateNow();
    queue_->async(lifetime_.guard([this] { delegate_.centralManagerDidUpdateState(); }));
}

CentralManager::~CentralManager() {
    // Others may hold the peripherals for longer than the manager lives, and the handlers of their
    // links point to it.
    for (const auto& [identifier, peripheral] : peripherals_) peripheral->link_.reset();
}

void CentralManager::scanForPeripherals() {
    if (!isScanning()) scanner_.start({.duplicates = true});
}

PeripheralRef CentralManager::know(const Uuid& identifier, const Bytes& address) {
    // A new identifier gets an empty entry that is filled here. A known one keeps its object and
    // its first address, even if another address comes with it.
    PeripheralRef& known = peripherals_[identifier];
    if (!known) known = std::make_shared<Peripheral>(identifier, address);
    return known;
}

void CentralManager::heard(const Sighting& sighting) {
    // Strangers could fill the map without end. With 256 entries a new sender is ignored, while
    // known ones are still reported.
    const bool hasRoom = peripherals_.size() < discoveredPeripheralsMax || peripherals_.contains(sighting.sender);
    if (sighting.data.size() == peripheralAddressSize && hasRoom)
        delegate_.didDiscoverPeripheral(know(sighting.sender, sighting.data));
}

PeripheralRef CentralManager::retrievePeripheralWithAddress(std::string_view address) {
    // Paired peripherals go first, so one of them wins over a merely discovered one with the same
    // address.
    for (const PeripheralRef& paired : sharedPairingAgent.retrievePairedPeers())
        if (randomAddressText(paired->address) == address) return paired;
    for (const auto& [identifier, discovered] : peripherals_)
        if (randomAddressText(discovered->address) == address) return discovered;
    return nullptr;
}

void CentralManager::connectPeripheral(const PeripheralRef& peripheral) {
    if (peripheral->link_) return;
    // The handlers keep the identifier, not the reference: the peripheral owns the link and the
    // link its handlers, so a reference would keep all three alive. at() needs the peripheral to
    // be in the map, so it must come from this manager.
    const auto own = [this, identifier = peripheral->identifier] { return peripherals_.at(identifier); };
    const auto wasConnected = std::make_shared<bool>();
    peripheral->link_ = Link::connect(
        queue_, peripheral->identifier, peripheralPort, Encryption::no,
        {.connected =
             [this, own, wasConnected] {
                 *wasConnected = true;
                 delegate_.didConnectPeripheral(own());
             },
         .received =
             [this, own](const Bytes& packet) { sharedPairingAgent.received(own(), PeripheralPacket::decode(packet)); },
         .ended = [this, own, wasConnected](const Error& error) { ended(own(), *wasConnected, error); }});
}

void CentralManager::ended(const PeripheralRef& peripheral, bool wasConnected, const Error& error) {
    // The link goes first, since connectPeripheral() does nothing while there is one; the delegate
    // can then connect again from its callback.
    peripheral->link_.reset();
    // A link that was closed in order brings no error, but what still waits in the agent must fail
    // with one.
    sharedPairingAgent.fail(peripheral, error ? error : posixError(posix::connectionReset));
    // hostUnreachable before the connection is a failure to connect; after it, it is a
    // disconnection. An end without an error is always the latter.
    if (wasConnected || !error)
        delegate_.didDisconnectPeripheral(peripheral);
    else
        delegate_.didFailToConnectPeripheral(peripheral, error);
}

}  // namespace bluetooth
