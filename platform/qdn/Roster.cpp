/*
 * Answers who the device's peers are and which account it has from one cached copy under one
 * mutex. peers() and account() lock it and refresh first; devices() filters what peers() returns
 * and find() searches that list, so these two must not hold the lock themselves, since std::mutex
 * is not recursive.
 */
#include "platform/qdn/Roster.h"

#include "platform/settings/AccountFacts.h"

namespace qdn {

Roster::Roster(const Device& device)
    : device_(device), peerChanges_(ether::PeerList::changedName), accountChanges_(facts::accountChangedName) {}

void Roster::refreshLocked() {
    // Counted before the files are read: a change during the read makes the next counts differ
    // from readAt_, so they are read again.
    const std::pair now(peerChanges_.posts(), accountChanges_.posts());
    if (readAt_ == now) return;
    account_ = QDNAccount::current();
    Result<ether::PeerList> read = ether::PeerList::load(device_);
    // readAt_ keeps its old value, so the next call tries again.
    if (!read) return;
    peers_ = *std::move(read);
    readAt_ = now;
}

std::vector<ether::KnownPeer> Roster::peers() {
    const std::lock_guard lock(mutex_);
    refreshLocked();
    return peers_.peers;
}

std::vector<QDNDevice> Roster::devices(const Topic& topic) {
    std::vector<QDNDevice> listed;
    for (const ether::KnownPeer& peer : peers())
        if (topic.lists(peer.own, peer.paired)) listed.push_back(QDNDevice::from(peer));
    return listed;
}

std::optional<QDNDevice> Roster::find(const Topic& topic, std::string_view destination) {
    for (QDNDevice& device : devices(topic))
        if (destination == QDNDefaultPairedDevice ? device.isDefaultPairedDevice
                                                  : destination == QDNCopyIDForDevice(device))
            return std::move(device);
    return std::nullopt;
}

std::optional<QDNAccount> Roster::account() {
    const std::lock_guard lock(mutex_);
    refreshLocked();
    return account_;
}

}  // namespace qdn
