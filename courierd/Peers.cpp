#include "courierd/Peers.h"

#include <algorithm>

#include "courierd/Part.h"
#include "platform/launch/NotifyName.h"

namespace courierd {

using ether::KnownPeer;
using ether::PeerList;

namespace {

KnownPeer& findOrAdd(PeerList& list, const ether::DeviceInfo& info) {
    for (KnownPeer& peer : list.peers)
        if (peer.info.id == info.id) return peer;
    return list.peers.emplace_back(KnownPeer{{info}});
}

}  // namespace

Peers::Peers(std::shared_ptr<Queue> queue, Device& device, Handlers handlers)
    : queue_(std::move(queue)),
      device_(device),
      handlers_(std::move(handlers)),
      retry_(queue_, [this] { publish(); }) {}

Result<void> Peers::open() {
    if (directory_) return {};
    list_ = TRY(PeerList::load(device_));
    const auto received = [this](const ether::Frame& frame) {
        if (const auto peers = frame.as<ether::directory::Peers>()) heard(*peers);
    };
    directory_.emplace(
        ether::ServiceID::directory, queue_,
        ether::Client::Handlers{[this] { watch(); }, received, [this](const Error& error) { lost(error); }});
    return {};
}

bool Peers::hasPairing() const { return std::ranges::any_of(list_.peers, &KnownPeer::paired); }

void Peers::watch() {
    ether::directory::Watch watch;
    for (const KnownPeer& peer : list_.peers) {
        if (peer.paired) watch.pairings.push_back({peer.info.id, peer.pairingID});
        if (!peer.info.isThing) watch.remembered.push_back(peer.info.id);
    }
    directory_->send(watch);
}

void Peers::setPairings(const std::vector<Paired>& pairings) {
    PeerList next = list_;
    for (KnownPeer& peer : next.peers) {
        peer.paired = peer.active = false;
        peer.pairingID.clear();
    }
    for (const Paired& pairing : pairings) {
        KnownPeer& peer = findOrAdd(next, pairing.info);
        peer.paired = true;
        peer.active = pairing.active;
        peer.pairingID = pairing.pairingID;
    }
    if (next == list_) return;
    adopt(std::move(next));
    watch();
}

void Peers::accountChanged() {
    if (!directory_) return;
    adopt(list_);
    watch();
}

void Peers::heard(const ether::directory::Peers& heard) {
    PeerList next = list_;
    next.online = heard.online;
    for (KnownPeer& peer : next.peers) peer.near = peer.local = false;
    std::erase_if(next.peers, [&](const KnownPeer& peer) {
        const auto isIt = [&](const ether::directory::Peer& other) { return other.info.id == peer.info.id; };
        return !peer.paired && !std::ranges::count(heard.unknown, peer.info.id) &&
               std::ranges::none_of(heard.peers, isIt);
    });
    for (const ether::directory::Peer& peer : heard.peers)
        static_cast<ether::directory::Peer&>(findOrAdd(next, peer.info)) = peer;
    adopt(std::move(next));
    tellAnswered({});
}

void Peers::lost(const Error& error) {
    PeerList next{list_.peers};
    for (KnownPeer& peer : next.peers) peer.near = peer.local = false;
    adopt(std::move(next));
    tellAnswered(error);
}

void Peers::adopt(PeerList next) {
    const Result<Facts> facts = Facts(device_).read();
    if (!facts) return;  // or nobody would be own
    next.keepOwnAndPaired(*facts);
    if (next == list_) return;
    list_ = std::move(next);
    publish();
    queue_->async(lifetime_.guard(handlers_.changed));
}

void Peers::publish() {
    retry_.cancel();
    if (const auto written = list_.write(device_); !written) {
        courierLog.error("The list of devices cannot be stored: %{public}@", written.error());
        retry_.arm(pauseAfterFailure);
    }
    NotifyName(PeerList::changedName).post();
}

void Peers::tellAnswered(const Error& error) {
    if (const auto answered = std::exchange(handlers_.answered, nullptr)) answered(error);
}

}  // namespace courierd
