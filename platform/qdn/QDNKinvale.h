#pragma once

#include <array>

#include "platform/bluetooth/Advertiser.h"
#include "platform/bluetooth/Scanner.h"
#include "platform/queues/Lifetime.h"

enum QDNKinvaleType : int {
    QDNKinvaleTypeActivity,
    QDNKinvaleTypeTetheringTargetPresence,
    QDNKinvaleTypeTetheringSourcePresence,
    QDNKinvaleTypeInvalid,
};

enum QDNKinvaleState : int {
    QDNKinvaleStateUnknown,
    QDNKinvaleStateResetting,
    QDNKinvaleStatePoweredOff,
    QDNKinvaleStatePoweredOn,
};

class QDNKinvale;

// Called on the object's queue, never from inside a call. It may destroy the object.
class QDNKinvaleDelegate {
public:
    virtual void kinvaleDidUpdateState(QDNKinvale&) = 0;
    virtual void didStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType) {}
    virtual void didStopAdvertisingOfType(QDNKinvale&, QDNKinvaleType) {}
    virtual void didFailToStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType, const Error&) {}
    virtual void didStartScanningForType(QDNKinvale&, QDNKinvaleType) {}
    virtual void didStopScanningForType(QDNKinvale&, QDNKinvaleType) {}
    virtual void didFailToStartScanningForType(QDNKinvale&, QDNKinvaleType, const Error&) {}
    virtual void didDiscoverType(QDNKinvale&, QDNKinvaleType, const Bytes& /*data*/, const Uuid& /*peer*/) {}

protected:
    ~QDNKinvaleDelegate() = default;
};

// Advertises the presence of this device to the user's others, once a second, and scans for theirs. Several objects in
// one program are independent. Lives on its queue, but may be made on another; its delegate outlives it.
//
// The state is unknown at first, is reported soon, and follows the Bluetooth switch. Any state but powered on ends
// advertising and scanning, with the did-stop callbacks. Each start and each stop is answered by a later callback.
class QDNKinvale {
public:
    struct Scan {
        Bytes data, mask;          // with a mask the masked bits must match, without one the first bytes
        std::vector<Uuid> peers;   // Bluetooth identifiers; none means nobody
        bool boostedScan = false;  // changes nothing
        bool duplicates = false;
    };

    QDNKinvale(QDNKinvaleDelegate& delegate, std::shared_ptr<Queue> queue);

    QDNKinvaleState state() const { return state_; }

    // Starting a type that runs replaces its bytes or its filter; a scan then hears everything once more. A start that
    // fails ends what ran.
    void startAdvertisingOfType(QDNKinvaleType type, Bytes data);
    void stopAdvertisingOfType(QDNKinvaleType type);
    void startScanningForType(QDNKinvaleType type, Scan scan);
    void stopScanningForType(QDNKinvaleType type);

private:
    void followSwitch();
    Error obstacleFor(QDNKinvaleType type) const;
    template <class... Parameters, class... Arguments>
    void tellLater(void (QDNKinvaleDelegate::*callback)(QDNKinvale&, Parameters...), Arguments... arguments);

    QDNKinvaleDelegate& delegate_;
    const std::shared_ptr<Queue> queue_;
    QDNKinvaleState state_ = QDNKinvaleStateUnknown;
    std::array<std::optional<bluetooth::Advertiser>, QDNKinvaleTypeInvalid> advertisers_;
    std::array<std::optional<bluetooth::Scanner>, QDNKinvaleTypeInvalid> scanners_;
    Subscription switch_;
    Lifetime lifetime_;
};
