#pragma once

#include "platform/dnssd/AvahiResponder.h"

// One service that Avahi announces and defends, with a host name of its own. It keeps the responder running.
Result<std::unique_ptr<Publication>> publishWithAvahi(std::shared_ptr<AvahiResponder> responder,
                                                      const ServiceInstance& service, std::uint16_t port,
                                                      const TxtRecord& txt, unsigned interface,
                                                      ServiceDiscovery::Handler<Error> handler);
