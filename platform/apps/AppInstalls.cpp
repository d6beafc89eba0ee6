/*
 * Records installs and removals in a property list of the device and announces each change, so
 * that observers read it again. AppRegistry::current() lays this record over its apps, and the
 * observer here compares two such registries to find what is new. A restore ends in the same
 * setAppInstalled, after a delay.
 */
#include "platform/apps/AppInstalls.h"

#include "platform/apps/AppsLog.h"
#include "platform/apps/Workspace.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/queues/Program.h"
#include "platform/settings/Announcements.h"
#include "platform/settings/SettingsFile.h"

namespace {

constexpr Duration restoreTime = 2s;

SettingsFile installsFile() { return SettingsFile(Device::current().libraryFolder() / "AppInstalls.plist"); }

}  // namespace

Dictionary recordedAppInstalls() { return *installsFile().readKept(); }

Result<void> setAppInstalled(const std::string& bundleIdentifier, bool installed) {
    if (!AppRegistry::current()->applicationRecord(bundleIdentifier))
        return statusError(kApplicationNotFound, "there is no app " + bundleIdentifier);
    // Written before the announcement, because observers read the file when that arrives; a failed
    // write returns here and announces nothing.
    TRY(installsFile().set(bundleIdentifier, installed));
    apps_log.notice("%{public}s was %{public}s", bundleIdentifier, installed ? "installed" : "removed");
    announce(appsChangedName);
    return {};
}

void restoreSystemApp(std::string bundleIdentifier, std::function<void(Error)> done) {
    const auto transaction = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction());
    Program::current().mainQueue->after(restoreTime, [bundleIdentifier, done, transaction] {
        // Read when the wait is over, so a fact that changes meanwhile counts.
        if (!Facts().get(facts::appRestore))
            return done(posixError(posix::hostUnreachable, "the store is out of reach"));
        done(setAppInstalled(bundleIdentifier, true).error());
    });
}

Subscription observeApplicationInstalls(std::shared_ptr<Queue> queue,
                                        std::function<void(const std::vector<AppRef>&)> applicationsDidInstall) {
    // The baseline is shared with the closure, which replaces it at each change.
    const auto last = std::make_shared<std::shared_ptr<AppRegistry>>(AppRegistry::current());
    return observeAnnounced(appsChangedName, std::move(queue), recordedAppInstalls, [last, applicationsDidInstall] {
        const auto before = std::exchange(*last, AppRegistry::current());
        std::vector<AppRef> installed;
        // A placeholder in the earlier registry counts as not installed, so a restored app is
        // reported; a mere removal calls nobody.
        for (const AppRef& app : (*last)->allApplications())
            if (app->installed && !before->bundleRecord(app->bundleIdentifier)) installed.push_back(app);
        if (!installed.empty()) applicationsDidInstall(installed);
    });
}
