/*
 * Brings the daemon up in stages and takes it down again. It waits for the first unlock after
 * boot, checks the store, then starts the stream engine, the album engine and the jobs, each from
 * the completion of the one before. When the monitor decides to quit, end closes the doors, stops
 * both engines and lets the last completion exit the process.
 */
#include "lumend/Lumend.h"

#include "lumend/GlimvarMonitor.h"
#include "lumend/MSQuolmAlbumConveyDaemon.h"
#include "platform/launch/LaunchEvents.h"
#include "platform/launch/NotifyName.h"
#include "platform/plinthos/HomeUserAlerts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/LockFacts.h"

namespace {

void lumendShutdown() {
    lumendLog.debug("Sending idle state polling notification at shutdown");
    NotifyName(glimvar::kMSIdleStateDidChangeNotification).post();
    lumendLog.notice("lumend shutting down.");
    Program::current().exit(0);
}

// Lives on the main queue, for as long as the program.
class Lumend {
public:
    // Clients wait in the launcher meanwhile.
    void waitForFirstUnlock() {
        // Observing starts before the first check, so an unlock that falls between the two is not
        // missed.
        lockStatus_ = NotifyName(kVaultineLockStatusNotifyToken).observe(queue_, [this] { checkLock(); });
        checkLock();
    }

private:
    void checkLock() {
        if (!Facts().wasUnlockedSinceBoot()) return lumendLog.notice("Device is locked - waiting");
        // Without this a later change of the lock state would call start again and replace running
        // engines.
        lockStatus_.cancel();
        start();
    }

    void start() {
        events_ = handleLaunchEvents(queue_, [](const LaunchEvent&) { lumendLog.notice("lumend waking up"); });
        if (const Error error = makeFolders(glimvar::storeFolder()).error())
            lumendLog.error("The store cannot be made: %{public}@", error);
        // A damaged one is the user's to mend, and on a full disk work waits anyway.
        if (const Error error = Program::current().shared<glimvar::ModelFile>()->check().error()) {
            lumendLog.error("The store cannot be read: %{public}@", error);
            // Only an error that is no damage, on a disk with enough room, ends the program here;
            // damage or a full disk is logged and the start goes on.
            if (!isDamage(error) && glimvar::deviceHasEnoughDiskSpaceRemainingToOperate())
                return Program::current().exit(1);
        }
        lumendLog.notice("lumend starting up.");
        if (const Value forced = Defaults(glimvar::preferenceDomain).value("forceProtocolVersion"); !forced.isNull())
            lumendLog.notice("forcedProtocolVersion is %{public}@, but the album service speaks only one.", forced);

        monitor_.daemon = &daemon_.emplace();
        daemon_->delegate = &monitor_;
        daemon_->start([this] {
            // The album engine is built on the stream engine, which therefore has to be there and
            // started first.
            monitor_.albumConveyDaemon = &albumConveyDaemon_.emplace(*daemon_);
            albumConveyDaemon_->delegate = &monitor_;
            albumConveyDaemon_->start([this] { monitor_.beginJobs(); });
        });
    }

    void end() {
        // The doors close before the engines stop, so no request reaches an engine that is
        // shutting down.
        daemon_->closeDoors();
        albumConveyDaemon_->closeDoors();
        daemon_->stop();
        albumConveyDaemon_->shutDownCompletionBlock(lumendShutdown);
    }

    const std::shared_ptr<Queue> queue_ = Program::current().mainQueue;
    // Declared before the engines and so destroyed after them, which keeps their delegate pointers
    // valid to the end.
    GlimvarMonitor monitor_{[this] { end(); }};
    std::optional<MSQuolmGlimvarDaemon> daemon_;
    std::optional<MSQuolmAlbumConveyDaemon> albumConveyDaemon_;
    Subscription lockStatus_, events_;
};

}  // namespace

void lumendMain() {
    Program& program = Program::current();
    // Alerts that have been published already are kept; the default is only a fallback.
    if (!program.find<UserAlerts>())
        program.publish<UserAlerts>(std::make_shared<HomeUserAlerts>(HomeUserAlerts::StartsHomeProcess::yes));
    program.shared<Lumend>()->waitForFirstUnlock();
}
