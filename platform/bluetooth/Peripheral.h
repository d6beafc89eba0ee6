#pragma once

#include <set>

#include "platform/bluetooth/Link.h"
#include "platform/bluetooth/PairedThings.h"

namespace bluetooth {

// An accessory as one central manager knows it. Lives on that one's queue, and may outlive it.
class Peripheral {
public:
    enum State { disconnected = 0, connecting = 1, connected = 2 };

    Peripheral(const Uuid& identifier, Bytes address);

    State state() const { return !link_ ? disconnected : link_->isConnected() ? connected : connecting; }
    void tag(const std::string& tag);  // it lasts for as long as the pairing does
    bool hasTag(const std::string& tag) const { return tags_.contains(tag); }
    std::string description() const;

    const Uuid identifier;
    const Bytes address;

private:
    friend class CentralManager;
    friend class PairingAgent;

    std::set<std::string> tags_;
    std::unique_ptr<Link> link_;
};

using PeripheralRef = std::shared_ptr<Peripheral>;

}  // namespace bluetooth
