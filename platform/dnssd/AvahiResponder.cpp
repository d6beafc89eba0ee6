/*
 * Runs an Avahi server on a thread of its own and turns Avahi's error codes, interface numbers and
 * names into those of discovery. start() builds the loop, the screen around it, the server and
 * then the thread, in that order. stop() frees the server but leaves the loop and its lock usable,
 * so operations can still end in an orderly way; the destructor then ends the loop.
 */
#include "platform/dnssd/AvahiResponder.h"

#include <avahi-common/domain.h>
#include <avahi-common/error.h>
#include <avahi-common/thread-watch.h>
#include <avahi-core/core.h>
#include <avahi-core/log.h>
#include <net/if.h>

#include "platform/dnssd/AvahiScreen.h"
#include "platform/queues/Program.h"

namespace {
struct AvahiQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("discovery");
};
}  // namespace

std::shared_ptr<Queue> avahiQueue() { return Program::current().shared<AvahiQueue>()->queue; }

// For failures only: AVAHI_OK would fall to the default and become an unknown error, so callers
// test the code first.
Error errorFromAvahi(int code) {
    using namespace discoveryError;
    switch (code) {
        case AVAHI_ERR_COLLISION: return make(nameConflict, avahi_strerror(code));
        case AVAHI_ERR_NO_NETWORK: return make(notRunning, avahi_strerror(code));
        case AVAHI_ERR_INVALID_DOMAIN_NAME:
        case AVAHI_ERR_INVALID_INTERFACE:
        case AVAHI_ERR_INVALID_RECORD:
        case AVAHI_ERR_INVALID_SERVICE_NAME:
        case AVAHI_ERR_INVALID_SERVICE_TYPE: return make(badParameter, avahi_strerror(code));
        default: return make(unknown, avahi_strerror(code));
    }
}

int avahiInterface(unsigned interface) {
    if (interface == allInterfaces) return AVAHI_IF_UNSPEC;
    return static_cast<int>(interface == localOnlyInterface ? if_nametoindex("lo") : interface);
}

Result<void> checkNames(const ServiceInstance& service) {
    char fullName[AVAHI_DOMAIN_NAME_MAX];
    // A null name makes Avahi join type and domain alone: "_http._tcp" and "local" give
    // "_http._tcp.local". The joined text is thrown away, as only the verdict matters.
    const char* name = service.name.empty() ? nullptr : service.name.c_str();
    const int problem =
        avahi_service_name_join(fullName, sizeof fullName, name, service.type.c_str(), service.domain.c_str());
    return problem < 0 ? errorFromAvahi(problem) : Error{};
}

Result<void> AvahiResponder::start() {
    avahi_set_log_function([](AvahiLogLevel, const char*) {});  // else it writes to standard error
    loop_ = avahi_threaded_poll_new();
    if (!loop_) return errorFromAvahi(AVAHI_ERR_OS);

    AvahiServerConfig config;
    avahi_server_config_init(&config);
    // Stops the server from publishing records about the machine by itself; what is announced
    // comes from the operations.
    config.publish_addresses = config.publish_hinfo = config.publish_workstation = config.publish_domain = 0;
    config.enable_wide_area = 0;
    int problem = AVAHI_OK;
    // Must exist before the server, which registers its sockets through it while being created.
    // The thread starts last, so no lock is needed up to then.
    screenedLoop_ = withoutAliasRecords(*poll(), waitingForLock_);
    server_ = avahi_server_new(screenedLoop_.get(), &config, nullptr, nullptr, &problem);
    avahi_server_config_free(&config);

    if (!server_) return errorFromAvahi(problem);
    if (avahi_threaded_poll_start(loop_) < 0) return errorFromAvahi(AVAHI_ERR_OS);
    return {};
}

// Without a loop there is no lock for stop() to take. The server goes before the loop it runs on.
// Avahi cannot end the thread from within, so the last owner must not let go on the loop's own
// thread.
AvahiResponder::~AvahiResponder() {
    if (!loop_) return;
    stop();
    avahi_threaded_poll_free(loop_);  // ends the thread
}

void AvahiResponder::stop() {
    std::lock_guard lock(*this);
    if (server_) avahi_server_free(std::exchange(server_, nullptr));
}

void AvahiResponder::fail(Error error) {
    // Queued because the caller may be inside an Avahi callback, where the server must not be
    // freed. The functions called must not add or erase operations, which would disturb this
    // iteration.
    avahiQueue()->async([self = shared_from_this(), error = std::move(error)] {
        self->stop();
        for (const auto& [operation, tell] : self->operations) tell(error);
    });
}

void AvahiResponder::lock() {
    // Raised before blocking, so that the screen leaves packets unread and the loop soon lets go.
    // With two waiters it goes from 2 to 1 when the first gets in, and packets still wait for the
    // second.
    ++waitingForLock_;
    avahi_threaded_poll_lock(loop_);
    --waitingForLock_;
}

void AvahiResponder::unlock() { avahi_threaded_poll_unlock(loop_); }

const AvahiPoll* AvahiResponder::poll() const { return avahi_threaded_poll_get(loop_); }

Error AvahiResponder::lastError() const {
    // A stopped server has no error number of its own; it counts as AVAHI_ERR_NO_NETWORK, which
    // becomes notRunning.
    return errorFromAvahi(server_ ? avahi_server_errno(server_) : AVAHI_ERR_NO_NETWORK);
}
