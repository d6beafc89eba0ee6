#pragma once

#include "Daemon/core/SDKonduDaemon.h"
#include "Daemon/kinhop/SDActivityEncryptionManager.h"
#include "platform/qdn/QDNKinvale.h"
#include "platform/qdn/QDNService.h"

class SDStatusMonitor;

// What the advertiser and the scanner have in common: a service for apps, the list of the user's devices, a presence
// object, and the decision whether hand-over may run at all. Lives on the main queue.
class SDActivityController : public SDKonduDaemon, protected QDNServiceDelegate, protected QDNKinvaleDelegate {
public:
    virtual bool restart() = 0;  // looks at all conditions again; true: it is on the air, or scanning

protected:
    explicit SDActivityController(std::shared_ptr<SDActivityEncryptionManager> keys);

    virtual void activityServiceDevicesChanged(const Devices& devices) = 0;
    virtual void nearbyServiceDevicesChanged(const Devices& /*all*/) {}

    static bool isAllowed();  // by management
    static Error notAllowedError();
    bool shouldStart() const;
    std::vector<Uuid> allPeerBTIdentifiers() const;  // of the devices that can hand over
    std::optional<QDNDevice> qdnDeviceFromBTIdentifier(std::string_view identifier) const;
    std::optional<std::string> velmarID() const;
    SFPeerDevice peerWithKeyState(const QDNDevice& device) const;

    void observe(std::string_view notification, Task handler);
    void logStateOfKinvale(int level) const;
    std::string_view stateName() const;
    static std::string_view typeName(QDNKinvaleType type);

    const std::shared_ptr<SDStatusMonitor> monitor_;
    const std::shared_ptr<SDActivityEncryptionManager> keys_;
    const std::uint8_t versionByte_;
    QDNKinvale kinvale_;

private:
    bool shouldAcceptNewConnection(const ConnectionRef&) override { return true; }
    void devicesChanged(QDNService&, const Devices& devices) override;
    void nearbyDevicesChanged(QDNService&, const Devices& nearby) override;

    QDNService activityService_;
    std::vector<Subscription> observers_;
};
