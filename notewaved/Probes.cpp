#include "notewaved/Probes.h"

#define _SDT_HAS_SEMAPHORES 1
#define SDT_USE_VARIADIC
#include <sys/sdt.h>

#include <filesystem>

#include "notewaved/Post.h"
#include "platform/log/Log.h"
#include "platform/notices/NoteProtocol.h"

// A tracer counts a probe's semaphore up while it listens. The probe finds it by this name.
#define SEMAPHORE(probe) [[gnu::section(".probes")]] volatile unsigned short notewaved_##probe##_semaphore
#define FIRE(probe, ...) \
    if (notewaved_##probe##_semaphore) STAP_PROBEV(notewaved, probe, __VA_ARGS__)
#define FIRE_WITH_TEXT(probe, text, ...)                        \
    if (notewaved_##probe##_semaphore) {                        \
        const std::string made = text;                          \
        const char* characters = made.c_str();                  \
        STAP_PROBEV(notewaved, probe, __VA_ARGS__, characters); \
    }

SEMAPHORE(client_created);
SEMAPHORE(client_invalidated);
SEMAPHORE(client_suspended);
SEMAPHORE(client_unsuspended);
SEMAPHORE(notification_received);
SEMAPHORE(notification_sent_to_all_clients);
SEMAPHORE(notification_sent);
SEMAPHORE(notification_held);
SEMAPHORE(notification_coalesced);
SEMAPHORE(notification_dropped);
SEMAPHORE(queue_flushed);

namespace {

std::string executableOf(int pid) {
    std::error_code ignored;
    return std::filesystem::read_symlink("/proc/" + std::to_string(pid) + "/exe", ignored);
}

std::string_view postOptionsText(std::uint64_t options) {
    const bool toAllSessions = options & note::postOption::postToAllSessions;
    if (options & note::postOption::deliverImmediately)
        return toAllSessions ? "DeliverImmediately|PostToAllSessions" : "DeliverImmediately";
    return toAllSessions ? "PostToAllSessions" : "";
}

std::string_view registrationOptionsText(std::uint64_t options) {
    switch (options) {
        case note::registrationOption::immediate: return "Immediate";
        case note::registrationOption::drop: return "Drop";
        case note::registrationOption::coalesce: return "Coalesce";
        case note::registrationOption::hold: return "Hold";
        default: return "";
    }
}

}  // namespace

std::string describeClientMessage(const Dictionary& message) {
    using namespace note;
    const std::string verb = message.get(key::method, "");
    const std::string name = message.get(key::name, ""), object = message.get(key::object, "");
    const std::uint64_t itsVersion = unsignedIn(message.at(key::version)),
                        options = unsignedIn(message.at(key::options));

    if (verb == method::post || verb == method::postAll)
        return formatText("[ %s v%llu '%s' '%s' %s ]", verb, itsVersion, name, object, postOptionsText(options));
    if (verb == method::add || verb == method::deliver)
        return formatText("[ %s v%llu '%s' '%s' %s %llu ]", verb, itsVersion, name, object,
                          registrationOptionsText(options), unsignedIn(message.at(key::token)));
    if (verb == method::remove) return formatText("[ %s v%llu %s ]", verb, itsVersion, message.at(key::tokens));
    if (verb == method::ping || verb == method::suspend || verb == method::unsuspend)
        return formatText("[ %s v%llu ]", verb, itsVersion);
    return message.empty() ? "[ ??? ]" : message.description();
}

namespace probes {

void clientCreated(int pid) { FIRE_WITH_TEXT(client_created, executableOf(pid), pid); }
void clientInvalidated(int pid) { FIRE(client_invalidated, pid); }
void clientSuspended(int pid) { FIRE(client_suspended, pid); }
void clientUnsuspended(int pid) { FIRE(client_unsuspended, pid); }
void queueFlushed(int pid) { FIRE(queue_flushed, pid); }

void notificationReceived(int pid, const Dictionary& message) {
    FIRE_WITH_TEXT(notification_received, describeClientMessage(message), pid);
}
void notificationSentToAllClients(int pid, std::size_t clients, const Dictionary& message) {
    FIRE_WITH_TEXT(notification_sent_to_all_clients, describeClientMessage(message), pid, clients);
}
void notificationSent(int pid, const Dictionary& message) {
    FIRE_WITH_TEXT(notification_sent, describeClientMessage(message), pid);
}
void notificationHeld(int pid, const Dictionary& message) {
    FIRE_WITH_TEXT(notification_held, describeClientMessage(message), pid);
}
void notificationCoalesced(int pid, const Dictionary& message) {
    FIRE_WITH_TEXT(notification_coalesced, describeClientMessage(message), pid);
}
void notificationDropped(int pid, const Dictionary& message) {
    FIRE_WITH_TEXT(notification_dropped, describeClientMessage(message), pid);
}

}  // namespace probes
