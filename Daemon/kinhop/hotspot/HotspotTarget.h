#pragma once

#include "Daemon/kinhop/hotspot/AccountHash.h"
#include "Daemon/kinhop/hotspot/HotspotPeers.h"
#include "platform/qdn/QDNKinvale.h"

// The role of a device that wants a hotspot: while a client browses it advertises the account's hash, scans for the
// answers of sources, and lists them for that client. Lives on the browser's queue.
class HotspotTarget final : private QDNKinvaleDelegate {
public:
    using Client = std::shared_ptr<SFRemoteHotspotClient>;

    HotspotTarget(const std::shared_ptr<Queue>& queue, const HotspotPeers& peers, AccountHash& hash)
        : peers_(peers), hash_(hash), presence_(*this, queue) {}

    void startBrowsing(Client client);        // in place of an earlier client
    void stopBrowsing(const Client& client);  // nothing unless it is the present one
    void wifiPasswordSharingChanged(bool began);

    void restartAdvertisingTetheringRequest();
    void stopAdvertisingTetheringRequest();
    void restartConsumerScanning();
    void stopConsumerScanning();

    bool isPoweredOn() const { return presence_.state() == QDNKinvaleStatePoweredOn; }
    bool isAdvertising() const { return targetAdvertising_; }
    bool isScanning() const { return targetScanning_; }

private:
    static constexpr QDNKinvaleType advertises = QDNKinvaleTypeTetheringTargetPresence,
                                    scansFor = QDNKinvaleTypeTetheringSourcePresence;

    void kinvaleDidUpdateState(QDNKinvale&) override;
    void didStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType) override;
    void didStopAdvertisingOfType(QDNKinvale&, QDNKinvaleType) override;
    void didFailToStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType, const Error& error) override;
    void didStartScanningForType(QDNKinvale&, QDNKinvaleType) override;
    void didStopScanningForType(QDNKinvale&, QDNKinvaleType) override;
    void didFailToStartScanningForType(QDNKinvale&, QDNKinvaleType, const Error& error) override;
    void didDiscoverType(QDNKinvale&, QDNKinvaleType, const Bytes& data, const Uuid& peer) override;
    void handleIncomingResponse(const Bytes& data, const std::string& identifier);
    void updateClient() const;

    const HotspotPeers& peers_;
    AccountHash& hash_;

    Client clientProxy_;
    bool browsing_ = false, pausedForWiFiPasswordSharing_ = false;
    bool targetAdvertising_ = false, targetScanning_ = false;
    std::optional<Instant> browseStartTime_;
    std::map<std::string, SFRemoteHotspotDevice> discoveredDevices_;
    QDNKinvale presence_;
};
