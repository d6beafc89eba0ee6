#include "platform/dnssd/ServiceDiscovery.h"

#include "platform/dnssd/AvahiDiscovery.h"
#include "platform/queues/Program.h"

Error discoveryError::make(Code code, std::string text) { return {std::string(domain), code, std::move(text), {}}; }

std::shared_ptr<ServiceDiscovery> ServiceDiscovery::current() {
    Program& program = Program::current();
    if (auto published = program.find<ServiceDiscovery>()) return published;
    return program.shared<AvahiDiscovery>();
}
