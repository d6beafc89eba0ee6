/*
 * Stores the list twice, once in the run folder and once in the library folder, and reads the
 * first unless it is empty. Loading always settles ownership again from the account facts, so a
 * stored `own` is not relied upon. Failures reach callers of load, while read logs them and goes
 * on with an empty list.
 */
#include "platform/ether/PeerList.h"

#include "platform/log/Log.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/SettingsFile.h"

namespace ether {

namespace {

constexpr Log peerListLog{"ether"};

// The one in the run folder is the whole truth while it is there; the other is without what a restart ends.
SettingsFile presentFile(const Device& device) {
    return SettingsFile(device.runFolder() / "courier-devices.plist", WhenDamaged::startAfresh);
}
SettingsFile lastingFile(const Device& device) {
    return SettingsFile(device.libraryFolder() / "Courier/devices.plist", WhenDamaged::startAfresh);
}

Result<void> writeList(const SettingsFile& file, const PeerList& list) {
    // Replaces the whole content, so keys of an earlier list do not linger.
    return file.update([&](Dictionary& content) { content = recordFields::encode(list); });
}

}  // namespace

PeerList PeerList::read(const Device& device) {
    Result<PeerList> list = load(device);
    if (!list) peerListLog.error("The device's peers cannot be read: %{public}@", list.error());
    return std::move(list).valueOr({});
}

Result<PeerList> PeerList::load(const Device& device) {
    Dictionary stored = TRY(presentFile(device).load());
    // A file without content counts as absent here, and the lasting one takes over.
    if (stored.empty()) stored = TRY(lastingFile(device).load());
    auto list = recordFields::decode<PeerList>(stored);
    list.keepOwnAndPaired(TRY(Facts(device).read()));
    return list;
}

void PeerList::keepOwnAndPaired(const Facts& facts) {
    // Only the account facts are filled in, as the comparison is about accounts. After a change of
    // account, a peer that was merely own is dropped, while a paired one stays with `own` false.
    const DeviceInfo self{.account = facts.get(facts::accountName), .accountID = facts.get(facts::accountIdentifier)};
    for (KnownPeer& peer : peers) peer.own = self.sharesAccountWith(peer.info);
    std::erase_if(peers, [](const KnownPeer& peer) { return !peer.own && !peer.paired; });
}

Result<void> PeerList::write(const Device& device) const {
    // Only the peers are copied, so `online` keeps its default of false.
    PeerList lasting{peers};
    for (KnownPeer& peer : lasting.peers) peer.near = peer.local = false;
    // The lasting file goes first; if that fails, the present one is left as it was.
    TRY(writeList(lastingFile(device), lasting));
    return writeList(presentFile(device), *this);
}

const KnownPeer* PeerList::find(const DeviceID& device) const {
    for (const KnownPeer& peer : peers)
        if (peer.info.id == device) return &peer;
    return nullptr;
}

}  // namespace ether
