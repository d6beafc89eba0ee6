#pragma once

#include "Daemon/kinhop/IdleSleepAssertion.h"
#include "Daemon/kinhop/hotspot/AccountHash.h"
#include "Daemon/kinhop/hotspot/HotspotPeers.h"
#include "Daemon/kinhop/hotspot/SDHotspotManager.h"
#include "platform/qdn/QDNKinvale.h"

// The role of a device that can share its connection: it scans for the account's hash, and answers with its battery and
// signal until it has heard no target for a while. Lives on the browser's queue.
class HotspotSource final : private QDNKinvaleDelegate {
public:
    // A scan hears a target once. Starting it again, well within the time of an answer, tells whether that is still
    // there.
    static constexpr Duration scanResetTime = 15s, answerTime = 30s;

    HotspotSource(const std::shared_ptr<Queue>& queue, const HotspotPeers& peers, AccountHash& hash,
                  const SDHotspotManager& manager);

    void restartProducerScanning();
    void stopProducerScanning();
    void stopAdvertisingResponse();

    bool isAdvertising() const { return sourceAdvertising_; }
    bool isScanning() const { return sourceScanning_; }
    PowerAssertionID powerAssertionID() const { return assertion_.powerAssertionID(); }

private:
    static constexpr QDNKinvaleType advertises = QDNKinvaleTypeTetheringSourcePresence,
                                    scansFor = QDNKinvaleTypeTetheringTargetPresence;

    void kinvaleDidUpdateState(QDNKinvale&) override;
    void didStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType) override;
    void didStopAdvertisingOfType(QDNKinvale&, QDNKinvaleType) override;
    void didFailToStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType, const Error& error) override;
    void didStartScanningForType(QDNKinvale&, QDNKinvaleType) override;
    void didStopScanningForType(QDNKinvale&, QDNKinvaleType) override;
    void didFailToStartScanningForType(QDNKinvale&, QDNKinvaleType, const Error& error) override;
    void didDiscoverType(QDNKinvale&, QDNKinvaleType, const Bytes& data, const Uuid& peer) override;

    void handleIncomingRequest(const Bytes& data, const std::string& identifier);
    void restartAdvertisingTetheringResponse();
    void forgetTarget();  // stops the answer, until a target is heard again
    SFHotspotResponse response() const;
    void handleScanResetTimerFired();
    void handleScanAssertionTimerFired();

    const HotspotPeers& peers_;
    AccountHash& hash_;
    const SDHotspotManager& manager_;

    bool shouldBeAdvertisingResponse_ = false;
    bool sourceAdvertising_ = false, sourceScanning_ = false;
    std::string targetIdentifier_;  // the last that was heard while answering
    IdleSleepAssertion assertion_;
    Timer scanResetTimer_, scanAssertionTimer_;
    QDNKinvale presence_;
};
