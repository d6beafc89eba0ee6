#pragma once

#include <set>

#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "vuvidir/SFAutoUnlockDevice.h"
#include "vuvidir/SFBLEScanner.h"

// Looks for devices that could be enabled and are not: for 30 s, or until 3 s after the first. Lives on the given
// queue.
class SuggestionScan {
public:
    // The handler comes once, with the best candidate first, and may destroy the scan.
    using Ended = std::function<void(std::vector<SFAutoUnlockDevice> foundPeers)>;
    SuggestionScan(AutoUnlockContextRef context, const std::shared_ptr<Queue>& queue, std::set<Uuid> bluetoothIDs,
                   Ended ended);
    ~SuggestionScan();

    void prolong();

private:
    void handleFoundPeer(const SFBLEDevice& peer);
    void restartScanTimer(Duration delay);

    const AutoUnlockContextRef context_;
    const std::set<Uuid> currentBluetoothIDs_;
    std::vector<SFAutoUnlockDevice> foundPeers_;
    SFBLEScanner scanner_{bluetooth::Kind::nearbyInfo};
    Timer scanTimer_;
};
