#pragma once

#include "platform/dnssd/AvahiHostRecords.h"
#include "platform/dnssd/Operation.h"

// One service that Avahi announces and defends, with a host name of its own.
class AvahiPublication final : public Publication {
public:
    AvahiPublication(std::shared_ptr<AvahiResponder> responder, ServiceInstance service, std::uint16_t port,
                     TxtRecord txt, unsigned interface, ServiceDiscovery::Handler<Error> handler);
    ~AvahiPublication() override;

    Result<void> start();
    Result<void> setTxtRecord(const TxtRecord& txt) override;

private:
    Result<void> announce();
    void fail(const Error& error);

    const std::shared_ptr<AvahiResponder> responder_;
    const ServiceInstance service_;
    const std::uint16_t port_;
    const int interface_;
    const discovery::Outlet<Error> outlet_;

    AvahiHostRecords host_;
    TxtRecord txt_;
    AvahiSEntryGroup* group_ = nullptr;
    bool failed_ = false;
};
