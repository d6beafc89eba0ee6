#include "platform/qdn/Roster.h"

#include "platform/queues/Program.h"
#include "platform/settings/AccountFacts.h"

namespace qdn {

namespace {
constexpr Duration pauseAfterFailedReading = 10s;
}

Roster::Roster(const Device& device)
    : device_(device), peerChanges_(ether::PeerList::changedName), accountChanges_(facts::accountChangedName) {}

void Roster::refreshLocked() {
    const std::pair now(peerChanges_.posts(), accountChanges_.posts());
    if (readAt_ == now) return;
    account_ = QDNAccount::current();
    Result<ether::PeerList> read = ether::PeerList::load(device_);
    if (!read) return lookAgainLaterLocked();
    peers_ = *std::move(read);
    readAt_ = now;
}

void Roster::lookAgainLaterLocked() {
    const Program& program = Program::current();
    if (program.engine.now() < looksAgainAt_) return;
    looksAgainAt_ = program.engine.now() + pauseAfterFailedReading;
    program.mainQueue->after(pauseAfterFailedReading, [] { NotifyName(ether::PeerList::changedName).post(); });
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
