/*
 * Answers how the sync of the unlock view stands, from the stored sync state and the device's
 * facts. Each question about peers opens its own Replica, takes the peers from its state and keeps
 * those that sync this view. A question about one peer looks it up by its device ID in that list
 * first, so a device outside it gets an error, not "nothing pending".
 */
#include "platform/keychain/Loopkeep.h"

#include <algorithm>

#include "platform/keychain/Replica.h"

namespace {

using keychain::Replica;
using keychain::SyncPeer;

bool syncsUnlockView(const std::vector<std::string>& viewsOff) {
    return !std::ranges::count(viewsOff, kLoopkeepViewKinvaleUnlock);
}

std::vector<std::string> ownViewsOff() { return textsIn(Facts().get(facts::keychainViewsOff)); }

Result<std::vector<SyncPeer>> peersIn(Replica& replica) {
    Replica::State state = TRY(replica.state());
    // Until followFacts has run for a new account, the stored peers are those of the account
    // before, so none of them is reported.
    const bool isOfThisAccount = state.position.account == Facts().get(facts::accountName) &&
                                 state.position.accountID == Facts().get(facts::accountIdentifier);
    std::erase_if(state.peers,
                  [&](const SyncPeer& peer) { return !isOfThisAccount || !syncsUnlockView(peer.viewsOff); });
    return state.peers;
}

Result<SyncPeer> peerIn(Replica& replica, const LoopkeepPeerInfo& wanted) {
    const std::vector<SyncPeer> peers = TRY(peersIn(replica));
    const auto peer = std::ranges::find(peers, wanted.deviceID, &SyncPeer::device);
    if (peer == peers.end()) return posixError(posix::noSuchFile, "the device is no peer of the keychain's sync");
    return *peer;
}

}  // namespace

bool LoopkeepCCIsKinvaleUnlockSyncing() {
    return !Facts().get(facts::accountName).empty() && syncsUnlockView(ownViewsOff());
}

Result<std::vector<LoopkeepPeerInfo>> LoopkeepCCCopyPeerPeerInfo() {
    Replica replica = TRY(Replica::open(Device::current()));
    const std::vector<SyncPeer> peers = TRY(peersIn(replica));
    std::vector<LoopkeepPeerInfo> infos;
    for (const SyncPeer& peer : peers) infos.push_back({peer.device});
    return infos;
}

Result<bool> LoopkeepCCSendToPeerIsPending(const LoopkeepPeerInfo& peer) {
    Replica replica = TRY(Replica::open(Device::current()));
    // A view that is off at either end does not travel between the two: with "A" off there and "B"
    // off here, changes in both are left out. A name listed twice does no harm, as only its
    // presence counts.
    std::vector<std::string> viewsOff = TRY(peerIn(replica, peer)).viewsOff;
    std::ranges::copy(ownViewsOff(), std::back_inserter(viewsOff));
    // In the order in which a change moves, so that one which leaves just now is not missed.
    return TRY(replica.hasUnsent(viewsOff)) || TRY(peerIn(replica, peer)).sendPending;
}

Result<bool> LoopkeepCCMessageFromPeerIsPending(const LoopkeepPeerInfo& peer) {
    Replica replica = TRY(Replica::open(Device::current()));
    return TRY(peerIn(replica, peer)).messagePending;
}
