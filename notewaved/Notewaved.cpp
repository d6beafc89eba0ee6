#include "notewaved/Notewaved.h"

#include <unistd.h>

#include <csignal>
#include <ctime>

#include "notewaved/ClientOfLocalNoteServer.h"
#include "notewaved/NWDServer.h"
#include "platform/log/Log.h"
#include "platform/queues/Signals.h"
#include "platform/values/Text.h"

namespace {

constexpr Log notewaved_log{"notewaved"};
constexpr Log debugInfo_log{"debug-info"};
constexpr Duration lastFlushLimit = 1s;

struct Daemon {
    notewaved_configuration configuration;
    std::vector<Subscription> signals;
};

std::string calendarTime(Date date) {
    const auto seconds = static_cast<std::time_t>(date.since1970);
    char text[sizeof "Thu Jan  1 00:00:00 1970\n"];
    return ctime_r(&seconds, text) ? std::string(trimmed(text)) : "";
}

}  // namespace

void notewavedMain() {
    Program& program = Program::current();
    notewaved_log.warning("notewaved %{public}s, uptime %.9f, time %{public}s, pid %ld, uid %ld, root %{public}s",
                          "daemon", toSeconds(program.engine.now().time_since_epoch()),
                          calendarTime(program.engine.wallTime()), getpid(), getuid(), "yes");

    const auto daemon = program.shared<Daemon>();
    notewaved_configuration& configuration = daemon->configuration;
    configuration.flags = notewaved_configuration::privilegedFlag | notewaved_configuration::listenerFlag;
    configuration.targetQueue = program.makeQueue("com.velmar.notewaved.work");
    configuration.targetQueue->sync([&] { startNoteServer(configuration); });

    for (const int signal : {SIGUSR1, dumpSignal()})
        daemon->signals.push_back(program.shared<Signals>()->handle(
            signal, configuration.targetQueue, [&configuration] { dumpServerState(configuration); }));
}

void startNoteServer(notewaved_configuration& configuration) {
    if (!(configuration.flags & (configuration.listenerFlag | configuration.otherListenerFlag))) return;
    const bool privileged = configuration.flags & configuration.privilegedFlag;

    const auto server = configuration.server = std::make_shared<NWDServer>(configuration);
    server->setServiceName(
        std::string(privileged ? configuration.privilegedServiceName : configuration.unprivilegedServiceName));
    server->setMakeNewClient([&configuration](std::shared_ptr<kondu::Connection> connection) {
        return ClientOfLocalNoteServer::withClientConnection(std::move(connection), configuration);
    });
    server->addInvalidationHandler([] {
        notewaved_log.error("The listener is invalid, so no new client can be served. Exiting.");
        Program::current().exit(EXIT_FAILURE);
    });
    server->start();
    (privileged ? configuration.privilegedEndpoint : configuration.unprivilegedEndpoint) = server->createEndpoint();
}

void dumpServerState(const notewaved_configuration& configuration) {
    std::vector<ClientState> states;
    for (const auto& client : configuration.server->allClients()) states.push_back(client->state());

    // The log may be slow, and deliveries must not wait for it.
    Program::current().background([states = std::move(states)] {
        for (const ClientState& state : states) {
            debugInfo_log.debug("Registrations: <%{public}s (%d)>", state.processName.value_or("(unknown)"), state.pid);
            for (const Registration& registration : state.registrations)
                debugInfo_log.debug("    name: %{public}@ object: %{public}@ token: %llu options: %lX",
                                    registration.name, registration.object, registration.token, registration.options);
            if (!state.heldNames.empty())
                debugInfo_log.debug("    Message Queue: %{public}@ %@", Value(state.heldNames),
                                    Value(state.heldPayloads));
            if (state.broadcastingForbidden) debugInfo_log.debug("    Broadcasting Forbidden: true");
            if (state.registerAllForbidden) debugInfo_log.debug("    Register-all Forbidden: true");
        }
    });
}

void exitAfterFlushing(notewaved_configuration& configuration) {
    if (std::exchange(configuration.exiting, true)) return;
    notewaved_log.warning("Interruption - exiting now.");

    const Task exit = [] { Program::current().exit(EXIT_SUCCESS); };
    configuration.targetQueue->after(lastFlushLimit, exit);
    const auto clients = configuration.server->allClients();
    const auto unfinished = std::make_shared<std::size_t>(clients.size());
    for (const auto& client : clients) {
        client->flushQueue();
        client->barrier([unfinished, exit] {
            if (--*unfinished == 0) exit();
        });
    }
}
