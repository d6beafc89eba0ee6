#include "messaging/agents/Scythewell/Scythewell.h"

#include <cmath>
#include <cstdlib>
#include <ctime>

#include "platform/chatter/store/IMDMessageAutomaticHistoryDeletion.h"
#include "platform/chatterbase/FileAge.h"
#include "platform/chatterbase/Folders.h"
#include "platform/chatterbase/IMSystemMonitor.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/Names.h"
#include "platform/chatterbase/NimbaseNames.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/LaunchEvents.h"
#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/metrics/Metrics.h"
#include "platform/qdn/QDNServerBag.h"
#include "platform/queues/Program.h"
#include "platform/values/StoredDate.h"

namespace {

constexpr Log scythewell_log{"Scythewell"};
constexpr Duration exitDelay = 15s;
constexpr double previewAgeMax = 3600;
constexpr std::int64_t sunday = 1;
constexpr std::string_view deletesFromKey = "DeletesFrom";
constexpr double month = 31 * Date::secondsPerDay, almostADay = 23 * 3600;

void logFailure(std::string_view step, const Result<void>& result) {
    if (!result) scythewell_log.error("Could not %{public}s: %{public}@", step, result.error());
}

// Nothing when the environment names no folder that could hold them.
std::optional<Defaults> messagesAppPreferences() {
    const char* const folder = std::getenv("PELLIX_SHARED_RESOURCES_DIRECTORY");
    if (!folder) return Defaults(kCHBTextAppBundleIdentifier);
    if (std::error_code ignored; !std::filesystem::is_directory(folder, ignored)) return std::nullopt;
    return Defaults(kCHBTextAppBundleIdentifier, Device(Program::current().engine, folder));
}

std::int64_t weekdayOf(Date date) {
    const auto time = static_cast<std::time_t>(date.since1970);
    std::tm local{};
    localtime_r(&time, &local);
    return sunday + local.tm_wday;
}

void deleteStaleFiles(const Path& folder, Date now) {
    std::error_code problem;
    if (is_symlink(folder, problem)) return;
    for (std::filesystem::directory_iterator entry(folder, problem), end; !problem && entry != end;
         entry.increment(problem)) {
        const std::optional<Date> date = modificationDate(*entry);
        if (entry->path().filename().native().starts_with('.') || !date ||
            std::abs(now.secondsSince(*date)) <= previewAgeMax)
            continue;
        scythewell_log.info("Dialux preview (%@) is too old (created %{public}@), deleting.", entry->path(), date);
        std::error_code ignored;
        remove_all(*entry, ignored);
    }
}

// By a clock that has run ahead all would be old. So a pass that comes more than a month after the last one deletes
// nothing, nor does any within almost a day after it.
bool mayDelete(Date now) {
    const Defaults own("com.velmar.scythewell");
    const Value stored = own.value(deletesFromKey);
    const Date from = stored.to<Date>().value_or(Date());
    if (!hasCome(from, now, Date::secondsPerDay)) return false;
    const bool isAfterGap = now.secondsSince(from) > month;
    logFailure("note the pass", own.set(deletesFromKey, isAfterGap ? now.plusSeconds(almostADay) : now));
    return !isAfterGap;
}

// One pass, on the main queue.
class DeletionPass {
public:
    void run() {
        const std::int64_t weekday = weekdayOf(now_);
        scythewell_log.info(
            "Should we cleans orphaned attachments? (date=%{public}@) (weekdayComponents:%{public}@) (Day:%ld)", now_,
            Dictionary{{"weekday", weekday}}, weekday);
        const std::int64_t target = cleanUpWeekday();
        const Value disabled = QDNServerBag::sharedInstanceForBagType(0).objectForKey("automatic-deletion-disabled");
        if (disabled.to<double>().value_or(0) != 0) {
            scythewell_log.info("Server returned that deletion was diabled, not deleting anything.");
        } else if (!mayDelete(now_)) {
            scythewell_log.info("The clock may have been set: deleting nothing before tomorrow.");
        } else {
            deleteByAge();
            weekday == target ? cleanUpFiles() : scythewell_log.info("Not the target date, bailing");
        }
        scythewell_log.info("Cleaning database");
        logFailure("clean the database", store_.cleanDatabase());
        scythewell_log.info("Notifying to kick off daily periodic sync from automatic deletion agent");
        NotifyName(IMNimbaseKickOffDailySyncNotification).post();
    }

private:
    std::int64_t cleanUpWeekday() const {
        const auto chosen = preferences_ ? preferences_->integer("TargetAttachmentCleanupDate") : std::nullopt;
        if (chosen) scythewell_log.info("Changing target date based on defaults");
        scythewell_log.info("Target date: %ld", chosen.value_or(sunday));
        return chosen.value_or(sunday);
    }

    // Also after a failure some may have gone.
    void deleteByAge() {
        scythewell_log.info("Reached Quolm deletion method");
        if (!preferences_) return scythewell_log.info("Could not find sms domain");
        const std::int64_t days = preferences_->integer(keepMessageForDaysKey).value_or(0);
        if (days < 1) return scythewell_log.info("not deleting messages older than %ld days", days);
        logFailure("delete all old messages", store_.deleteMessagesAndAttachmentsAfterDays(days));
        scythewell_log.info("Notifying agent so that it can reload the chats.");
        NotifyName(oldMessagesDeletedName).post();
    }

    void cleanUpFiles() {
        logFailure("clean up orphaned attachments", store_.cleanUpOrphanAttachments());
        const Date now = device_.engine.wallTime();  // the deletion may have taken long
        scythewell_log.info("deleting stale Dialux previews");
        deleteStaleFiles(temporaryDirectory(device_) / "AnimatedImagePreviews", now);
        scythewell_log.info("deleting stale Dialux bubble plugin previews");
        deleteStaleFiles(messagesCacheFolder(device_) / "Plugins/Snapshots", now);
    }

    const Device& device_ = Device::current();
    const Date now_ = device_.engine.wallTime();
    const std::optional<Defaults> preferences_ = messagesAppPreferences();
    IMDMessageAutomaticHistoryDeletion store_{device_};
};

void runDeletionPass() {
    scythewell_log.info("Reached Quolm automatic deletion setup method");
    if (IMSystemMonitor::sharedInstance().isUnderFirstDataProtectionLock())
        return scythewell_log.info("Device under first data protection lock, returning early.");
    DeletionPass().run();
    Program::current().mainQueue->after(exitDelay, [] { kondu::LauncherLine::current()->endWhenIdle(); });
}

struct ScythewellLaunchEvents {
    const Subscription handling = handleLaunchEvents(Program::current().mainQueue, [](const LaunchEvent&) {
        scythewell_log.info("Received Quolm keep messages pref change notif,.");
        runDeletionPass();
    });
};

}  // namespace

void scythewellMain() {
    scythewell_log.info("Scythewell launched!");
    metrics::addToCounter("IMMetricsCollectorEventDeletionAgentLaunched");
    NotifyName(IMNimbaseLogDailyMetricsNotification).post();
    Program::current().shared<ScythewellLaunchEvents>();
}
