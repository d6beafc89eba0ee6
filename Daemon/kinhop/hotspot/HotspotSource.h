#pragma once

#include "Daemon/kinhop/IdleSleepAssertion.h"
#include "Daemon/kinhop/hotspot/AccountHash.h"
#include "Daemon/kinhop/hotspot/HotspotPeers.h"
#include "Daemon/kinhop/hotspot/SDHotspotManager.h"
#include "platform/qdn/QDNKinvale.h"

// The role of a device that can share its connection: it scans for the account's hash, and answers with its battery and
// signal until it has heard no target for a while. Lives on the browser's queue.
class HotspotSource {
public:
    static constexpr QDNKinvaleType advertises = QDNKinvaleTypeTetheringSourcePresence,
                                    scansFor = QDNKinvaleTypeTetheringTargetPresence;
    // A scan hears a target once. Starting it again, well within the time of an answer, tells whether that is still
    // there.
    static constexpr Duration scanResetTime = 15s, answerTime = 30s;

    HotspotSource(const std::shared_ptr<Queue>& queue, QDNKinvale& presence, const HotspotPeers& peers,
                  AccountHash& hash, const SDHotspotManager& manager);

    void restartProducerScanning();
    void stopProducerScanning();
    void restartAdvertisingTetheringResponse();
    void stopAdvertisingResponse();
    void forgetTarget();  // stops the answer, until a target is heard again

    // What the presence object reports.
    void didStartAdvertising();
    void didStopAdvertising();
    void didFailToStartAdvertising(const Error& error);
    void didStartScanning();
    void didStopScanning();
    void didFailToStartScanning(const Error& error);
    void handleIncomingRequest(const Bytes& data, const std::string& identifier);

    bool isAdvertising() const { return sourceAdvertising_; }
    bool isScanning() const { return sourceScanning_; }
    PowerAssertionID powerAssertionID() const { return assertion_.powerAssertionID(); }

private:
    SFHotspotResponse response() const;
    void handleScanResetTimerFired();
    void handleScanAssertionTimerFired();

    QDNKinvale& presence_;
    const HotspotPeers& peers_;
    AccountHash& hash_;
    const SDHotspotManager& manager_;

    bool shouldBeAdvertisingResponse_ = false;
    bool sourceAdvertising_ = false, sourceScanning_ = false;
    std::string targetIdentifier_;  // the last that was heard while answering
    IdleSleepAssertion assertion_;
    Timer scanResetTimer_, scanAssertionTimer_;
};
