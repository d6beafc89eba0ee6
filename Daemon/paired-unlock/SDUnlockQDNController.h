#pragma once

#include "platform/qdn/QDNService.h"

inline constexpr std::string_view SDUnlockTopic = "com.velmar.private.ferrix.kinvale.auth",
                                  SDUnlockClassATopic = "com.velmar.private.ferrix.kinvale.auth.classa";

enum SDUnlockSendOption {
    SDUnlockSendOptionRequireBluetooth = 0,
    SDUnlockSendOptionLocalDelivery = 1,
    SDUnlockSendOptionAnyRoute = 2,
};
enum SDUnlockSendDataClass { SDUnlockSendDataClassClassD = 1, SDUnlockSendDataClassClassA = 2 };

struct SDUnlockRoute {
    std::optional<Duration> timeout;  // none: the longest there is
    SDUnlockSendOption option = SDUnlockSendOptionAnyRoute;
    SDUnlockSendDataClass dataClass = SDUnlockSendDataClassClassD;
    std::string_view queueOneID;  // of the undelivered messages with it only the newest is kept
};

class SDUnlockQDNControllerDelegate {
public:
    virtual void didReceiveProtoData(ByteView /*data*/, std::uint16_t /*type*/) {}
    virtual void qdnControllerNearbyStateChanged() {}
    virtual void qdnControllerSpaceDidBecomeAvailable() {}

protected:
    ~SDUnlockQDNControllerDelegate() = default;
};

// Carries messages to and from the default paired device, and no other. It knows nothing of their content, and never
// sends twice. Lives on the main queue; owned by its delegate.
class SDUnlockQDNController final : QDNServiceDelegate {
public:
    using ErrorHandler = std::function<void(const Error&)>;

    explicit SDUnlockQDNController(SDUnlockQDNControllerDelegate& delegate);

    // A send that is refused at once calls the handler before this returns.
    void sendProtocolBufferData(Bytes data, std::uint16_t type, const SDUnlockRoute& route, ErrorHandler errorHandler);

    bool hasDefaultDevice() const;
    bool isDefaultPairedDeviceNearby() const;
    std::optional<QDNDevice> activeDevice() const;

private:
    void incomingUnhandledProtobuf(QDNService& service, const Account&, const QDNProtobuf& protobuf,
                                   const std::string& fromID, const QDNMessageContext&) override;
    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext&) override;
    void nearbyDevicesChanged(QDNService&, const Devices& devices) override;
    void serviceSpaceDidBecomeAvailable(QDNService&) override;
    void didSwitchActivePairedDevice(QDNService&, const std::optional<QDNDevice>& device,
                                     const Task& acknowledge) override;

    SDUnlockQDNControllerDelegate& delegate_;
    const std::shared_ptr<Queue> queue_;
    std::map<std::string, ErrorHandler> errorHandlers_;  // by the identifier of the send
    QDNService qdnService_{SDUnlockTopic}, qdnServiceClassA_{SDUnlockClassATopic};
};
