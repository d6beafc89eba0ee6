#pragma once

#include "Daemon/kinhop/hotspot/HotspotMessages.h"
#include "platform/qdn/QDNService.h"

// The account's devices as the hotspot sees them: by their Bluetooth identifiers, as texts. Also keeps the metrics,
// which name this device's model and the peer's. For any queue.
class HotspotPeers {
public:
    enum Success { requestAdvertised = 1, scanStarted = 2, sourceDiscovered = 3, credentialsReceived = 101 };
    enum Failure {
        advertising = 1,
        scanning,
        sendRefused,
        sendFailed,
        retrievalTimedOut,
        badAnswer,
        sendFailedDuplicates
    };

    HotspotPeers();

    QDNService tetheringService{hotspot::topic};

    // Both leave out the paired watch.
    std::vector<Uuid> pairedPeers() const;
    std::vector<Uuid> tetheringPeers() const;

    std::optional<QDNDevice> deviceForIdentifier(std::string_view identifier) const;
    bool serviceHasDuplicateForBTUUID(std::string_view identifier) const;

    void logSuccess(Success type, std::string_view source = {}, double seconds = -1) const;
    void logFailure(Failure type, const Error& error, std::string_view source = {}) const;

private:
    std::vector<QDNDevice> peers() const;
    std::string modelCodeForIdentifier(std::string_view identifier) const;

    const std::optional<std::string> modelCode_;
};
