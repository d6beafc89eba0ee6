/*
 * Starts the daemon and handles the process's signals as ordinary work on the main queue, where
 * logging and posting are allowed, unlike in a raw signal handler. daemonMain makes the signal
 * sources first and the daemon second. From then on each relayed signal ends in
 * handleDaemonSignal, which shuts down, writes the state to the log, or does a smaller task.
 */
#include "messaging/parleyd/Parleyd.h"

#include <csignal>

#include "messaging/parleyd/IMDaemon.h"
#include "messaging/parleyd/StateDumps.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Signals.h"

namespace {

constexpr Log main_log{"parleyd_main"};

// Brings the signals to the main queue. SIGINT ends the program until the first SIGPIPE, and after it does nothing.
class SignalSources {
public:
    SignalSources() {
        for (const int signal : {SIGQUIT, SIGTERM, SIGHUP, dumpSignal(), SIGUSR1, SIGUSR2, SIGPIPE})
            relaySignalToMainQueue(signal);
    }

private:
    void relaySignalToMainQueue(int signal) {
        Program& program = Program::current();
        // The subscription is kept under its signal, and the map's keys therefore show which
        // signals are relayed.
        sources_[signal] = program.shared<Signals>()->handle(signal, program.mainQueue,
                                                             [this, signal] { handleDaemonSignal(signal); });
    }

    void handleDaemonSignal(int signal) {
        IMDaemon& daemon = IMDaemon::sharedDaemon();
        if (signal == SIGHUP || signal == SIGQUIT || signal == SIGTERM) {
            main_log.notice("Quit - notifying about shutdown");
            // Posted before the shutdown, so that observers are told while the daemon is still up.
            NotificationCenter::current()->post(IMDaemonShutdownNotification);
            main_log.notice("Quit - shutting down daemon");
            daemon.shutdown();
            // The shutdown may already have ended the program, and then there is no goodbye to
            // log.
            if (!Program::current().ended()) main_log.notice("Quit - goodbye!");
        } else if (signal == dumpSignal()) {
            logInfo(daemon.hub);
            logState(daemon.listeners);
        } else if (signal == SIGUSR1) {
            main_log.info("Re-indexing chats due to SIGUSR1");
            recordCall("IMDSearchIndexDelegate", "reindexAllSearchableItems:", {kCHBTextAppBundleIdentifier});
        } else if (signal == SIGUSR2) {
            main_log.notice("Reloading Logging Settings");
        } else if (signal == SIGPIPE) {
            // The look into the map lets only the first SIGPIPE add the relay. A SIGINT that
            // arrives later matches none of the branches above and reaches the last one, which
            // just logs a warning.
            if (!sources_.contains(SIGINT)) relaySignalToMainQueue(SIGINT);
        } else {
            warning_log.warning("Unhandled signal");
        }
    }

    std::map<int, Subscription> sources_;
};

}  // namespace

void daemonMain() {
    // Comes before the daemon is created, so that a SIGTERM during creation is relayed and doesn't
    // end the process by its default action.
    Program::current().shared<SignalSources>();
    recordCall("Sandbox", "enterNamedProfile:", {"parleyd"});
    const bool created = IMDaemon::create();
    recordCall("IMMetricsCollector", "trackEvent:", {"IMMetricsCollectorEventDaemonLaunch"});
    // The launch is recorded in either case. Without a daemon the program then ends with status 0,
    // which counts as a normal exit.
    if (!created) Program::current().exit(0);
}
