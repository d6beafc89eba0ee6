#include "platform/dnssd/AvahiDiscovery.h"

#include "platform/dnssd/AvahiLookups.h"
#include "platform/dnssd/AvahiPublication.h"
#include "platform/queues/Program.h"
#include "platform/queues/WallClockTimer.h"

namespace {

double clockLead() {
    const Engine& engine = Program::current().engine;
    return engine.wallTime().since1970 - toSeconds(engine.now().time_since_epoch());
}

}  // namespace

AvahiDiscovery::AvahiDiscovery()
    : clockLead_(clockLead()),
      atExit_(Program::current().atExit(nullptr, [this] { sayGoodbye(); })),
      clockSettings_(observeClockSettings(Queue::current()->shared_from_this(), [this] { clockWasSet(); })) {}

Result<std::shared_ptr<AvahiResponder>> AvahiDiscovery::responder() {
    std::lock_guard lock(mutex_);
    if (auto running = responder_.lock()) return running;
    auto started = std::make_shared<AvahiResponder>();
    TRY(started->start());
    responder_ = started;
    return started;
}

// Without it the others would list our services for minutes after the program has ended.
void AvahiDiscovery::sayGoodbye() {
    std::lock_guard lock(mutex_);
    if (const auto running = responder_.lock()) running->stop();
}

// Avahi reckons by the wall clock. Once that has been set back, it takes all that it did for done just now, and would
// neither ask nor answer until the clock has caught up. So it is ended then, and begins anew.
void AvahiDiscovery::clockWasSet() {
    constexpr double tolerance = 1;
    const double before = std::exchange(clockLead_, clockLead());
    if (clockLead_ > before - tolerance) return;
    std::lock_guard lock(mutex_);
    if (const auto running = std::exchange(responder_, {}).lock())
        running->fail(discoveryError::make(discoveryError::notRunning, "the clock was set back"));
}

Result<std::unique_ptr<Publication>> AvahiDiscovery::publish(const ServiceInstance& service, std::uint16_t port,
                                                             const TxtRecord& txt, unsigned interface,
                                                             Handler<Error> handler) {
    return publishWithAvahi(TRY(responder()), service, port, txt, interface, std::move(handler));
}

Result<Subscription> AvahiDiscovery::browse(const std::string& type, const std::string& domain, unsigned interface,
                                            Handler<Result<BrowseEvent>> handler) {
    return browseWithAvahi(TRY(responder()), {{}, type, domain}, interface, std::move(handler));
}

Result<Subscription> AvahiDiscovery::resolve(const ServiceInstance& service, unsigned interface,
                                             Handler<Result<ResolvedService>> handler) {
    return resolveWithAvahi(TRY(responder()), service, interface, std::move(handler));
}

Result<Subscription> AvahiDiscovery::followTxtRecord(const ServiceInstance& service, unsigned interface,
                                                     Handler<Result<TxtRecord>> handler) {
    return followTxtWithAvahi(TRY(responder()), service, interface, std::move(handler));
}

Result<Subscription> AvahiDiscovery::sightDomains(Handler<Result<DomainSighting>> handler) {
    return sightDomainsWithAvahi(TRY(responder()), std::move(handler));
}
