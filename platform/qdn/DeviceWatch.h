#pragma once

#include "platform/qdn/QDNService.h"

namespace qdn {

// Tells one delegate what has changed about its service's devices and accounts. Lives on the delegate's queue.
class DeviceWatch {
public:
    static std::shared_ptr<DeviceWatch> start(QDNService& service, QDNServiceDelegate& delegate,
                                              const std::shared_ptr<Queue>& queue);

    explicit DeviceWatch(QDNService& service) : service_(service) {}

private:
    using Call = std::function<void(QDNServiceDelegate&, QDNService&)>;

    std::vector<Call> look();

    QDNService& service_;
    std::vector<QDNDevice> devices_ = service_.devices();
    std::vector<QDNAccount> accounts_ = service_.accounts();
    Subscription deviceChanges_, accountChanges_;
};

}  // namespace qdn
