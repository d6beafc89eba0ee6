#include "Daemon/auto-unlock/SuggestionScan.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock/UnlockAdvertisement.h"
#include "vuvidir/Logs.h"

namespace {
constexpr Duration suggestionScanTime = 30s, suggestionScanTimeAfterFirst = 3s;
}

SuggestionScan::SuggestionScan(AutoUnlockContextRef context, const std::shared_ptr<Queue>& queue,
                               std::set<Uuid> bluetoothIDs, Ended ended)
    : context_(std::move(context)),
      currentBluetoothIDs_(std::move(bluetoothIDs)),
      scanTimer_(queue, context_->whileAlive([this, ended] {
          auto_unlock_log.notice("Suggestion scan timer fired");
          std::ranges::stable_sort(foundPeers_, {}, &SFAutoUnlockDevice::type);
          ended(foundPeers_);
      })) {
    scanner_.dispatchQueue = queue;
    scanner_.purpose = "auto-unlock suggestion";
    scanner_.setDeviceFilter(currentBluetoothIDs_);
    scanner_.deviceFoundHandler = context_->whileAlive([this](const SFBLEDevice& peer) { handleFoundPeer(peer); });
    auto_unlock_log.notice("Suggestion scanning for bluetooth IDs %@",
                           Value(Array(currentBluetoothIDs_.begin(), currentBluetoothIDs_.end())));
    scanner_.activateWithCompletion(context_->whileAlive([ended](const Error& error) {
        if (!error) return auto_unlock_log.notice("Scanner started");
        auto_unlock_log.error("Scanner error: %@", error);
        ended({});
    }));
    prolong();
}

SuggestionScan::~SuggestionScan() {
    auto_unlock_log.notice("Invalidating suggestion scanner");
    scanner_.invalidate();
}

void SuggestionScan::prolong() { restartScanTimer(suggestionScanTime); }

void SuggestionScan::restartScanTimer(Duration delay) {
    auto_unlock_log.notice("Restarting suggestion scan timer");
    scanTimer_.arm(delay);
}

void SuggestionScan::handleFoundPeer(const SFBLEDevice& peer) {
    auto_unlock_log.notice("Suggestion manager found peer: %@", peer);
    if (!currentBluetoothIDs_.contains(peer.identifier))
        return auto_unlock_log.notice("Not looking for peer, ignoring: %@", peer);

    const bool unlockedOnWrist = SDAutoUnlockWatchUnlockedOnWristInAdvertismentFromPeer(peer);
    const auto device = context_->directory->autoUnlockDeviceForBluetoothID(peer.identifier);
    auto_unlock_log.notice(
        "Suggestion manager peer (device: %@, supports advertising unlocked: %{public}@, unlocked on wrist: "
        "%{public}@)",
        device, flagText(device && device->supportsAdvertisingUnlocked), flagText(unlockedOnWrist));
    if (!device || device->unlockEnabled || (device->supportsAdvertisingUnlocked && !unlockedOnWrist)) return;
    if (std::ranges::count(foundPeers_, device->uniqueID, &SFAutoUnlockDevice::uniqueID) > 0) return;

    if (foundPeers_.empty()) restartScanTimer(suggestionScanTimeAfterFirst);
    foundPeers_.push_back(*device);
}
