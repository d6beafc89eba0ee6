#include "Daemon/core/DaemonEntry.h"

#include <csignal>

#include "Daemon/core/ConveyDaemon.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/StatusNames.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Signals.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Logs.h"

namespace {

void logCapabilities() {
    const Facts device;
    const auto yesOrNo = [&](const Fact<bool>& fact) { return device.get(fact) ? "yes" : "no"; };
    daemon_log.notice("Capabilities: class %{public}@, model %{public}@, Flicket %{public}s, Kinvale %{public}s",
                      device.get(facts::deviceClass), device.get(facts::modelCode), yesOrNo(facts::supportsBeaming),
                      yesOrNo(facts::supportsKinvale));
}

// What the features stand on. From then on the last value stays while a file cannot be read.
Result<void> readFactsAndDefaults() {
    TRY(Facts().read());
    const Error failure = Defaults(daemonDefaultsDomain).stored.load().error();
    return isDamage(failure) ? Error() : failure;
}

// This comes before the status monitor exists, so it changes the stored value itself.
Result<void> resetDiscoverableModeOnce() {
    const Defaults defaults(daemonDefaultsDomain);
    if (defaults.boolean(oneTimeFlicketResetKey).value_or(false)) return {};
    return defaults.stored.update([](Dictionary& values) {
        values.erase(kSFOperationDiscoverableModeKey);
        values[oneTimeFlicketResetKey] = true;
    });
}

// What the signals do, on the main queue.
class DaemonSignals {
public:
    DaemonSignals() {
        handle(SIGTERM, [] { Program::current().exit(0); });
        handle(SIGUSR1, [] { NotificationCenter::current()->post(kStatusResetStateRequested); });
        handle(SIGUSR2, [] { NotificationCenter::current()->post(kStatusResetState2); });
        handle(dumpSignal(), [] {
            logCapabilities();
            NotificationCenter::current()->post(kStatusDebugInfoRequested);
            Program::current().find<ConveyDaemon>()->logState();
        });
    }

private:
    void handle(int signal, Task handler) {
        Program& program = Program::current();
        handlers_.push_back(program.shared<Signals>()->handle(signal, program.mainQueue, std::move(handler)));
    }

    std::vector<Subscription> handlers_;
};

}  // namespace

void startConveyd(const std::vector<AddRows>& features) {
    daemon_log.notice("Starting Up...");
    if (const auto read = readFactsAndDefaults(); !read) {
        daemon_log.error("### Ending, to be started again: %@", read.error());
        return Program::current().exit(1);
    }
    logCapabilities();
    if (const auto reset = resetDiscoverableModeOnce(); !reset)
        daemon_log.error("### Could not reset the discoverable mode: %@", reset.error());

    Program& program = Program::current();
    program.shared<DaemonSignals>();
    const auto daemon = std::make_shared<ConveyDaemon>(features);
    daemon->start();
    // Published last, it is freed first: its features still find the shared objects that they started with.
    program.publish<ConveyDaemon>(daemon);
}
