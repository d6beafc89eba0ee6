#pragma once

#include "Daemon/kinhop/hotspot/AccountHash.h"
#include "Daemon/kinhop/hotspot/HotspotPeers.h"
#include "platform/qdn/QDNKinvale.h"

// The role of a device that wants a hotspot: while a client browses it advertises the account's hash, scans for the
// answers of sources, and lists them for that client. Lives on the browser's queue.
class HotspotTarget {
public:
    using Client = std::shared_ptr<SFRemoteHotspotClient>;

    static constexpr QDNKinvaleType advertises = QDNKinvaleTypeTetheringTargetPresence,
                                    scansFor = QDNKinvaleTypeTetheringSourcePresence;

    HotspotTarget(QDNKinvale& presence, const HotspotPeers& peers, AccountHash& hash)
        : presence_(presence), peers_(peers), hash_(hash) {}

    void startBrowsing(Client client);        // in place of an earlier client
    void stopBrowsing(const Client& client);  // nothing unless it is the present one
    void wifiPasswordSharingChanged(bool began);

    void restartAdvertisingTetheringRequest();
    void stopAdvertisingTetheringRequest();
    void restartConsumerScanning();
    void stopConsumerScanning();

    // What the presence object reports.
    void didStartAdvertising();
    void didStopAdvertising();
    void didFailToStartAdvertising(const Error& error);
    void didStartScanning();
    void didStopScanning();
    void didFailToStartScanning(const Error& error);
    void handleIncomingResponse(const Bytes& data, const std::string& identifier);

    bool isAdvertising() const { return targetAdvertising_; }
    bool isScanning() const { return targetScanning_; }

private:
    void updateClient() const;

    QDNKinvale& presence_;
    const HotspotPeers& peers_;
    AccountHash& hash_;

    Client clientProxy_;
    bool browsing_ = false, pausedForWiFiPasswordSharing_ = false;
    bool targetAdvertising_ = false, targetScanning_ = false;
    std::optional<Instant> browseStartTime_;
    std::map<std::string, SFRemoteHotspotDevice> discoveredDevices_;
};
