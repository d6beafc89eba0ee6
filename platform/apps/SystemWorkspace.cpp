/*
 * Opens URLs and documents by starting an app's program or by handing the URL to the home process.
 * A URL goes one of these two ways as opensOnScreen decides, after an unlock prompt if one is
 * asked for. A document is first put where the app keeps it, on a background queue, and then goes
 * to startApp. The answers of startApp are posted to the main queue, so they come after the call
 * has returned.
 */
#include "platform/apps/SystemWorkspace.h"

#include <sys/wait.h>

#include "platform/apps/AppsLog.h"
#include "platform/apps/MoveItem.h"
#include "platform/apps/ShippedApps.h"
#include "platform/launch/process/Spawn.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/settings/UserFolders.h"
#include "platform/urls/Urls.h"

namespace {

using Done = std::function<void(Error)>;

// A program may stay for as long as its window does. One that has not failed by then has opened its URL.
constexpr Duration failureLimit = 3s;

Error noApplication() { return statusError(kApplicationNotFound, "no app opens this"); }

Error waitForSuccess(int process) {
    int status = 0;
    // A signal can interrupt the wait while the program still runs, so EINTR waits again.
    while (waitpid(process, &status, 0) < 0)
        if (errno != EINTR) return errnoError(errno);
    // Zero stands only for an exit with code 0; another code and a death by signal both count as
    // failure.
    return status == 0 ? Error{} : posixError(posix::inputOutput, "the app's program has failed");
}

void answerLater(Done done, Error error) {
    Program::current().mainQueue->async([done = std::move(done), error = std::move(error)] { done(error); });
}

// The URL begins with its scheme, so the program cannot take it for an option.
void startApp(const AppRef& app, const std::string& url, Done done) {
    if (!app || app->restricted) return answerLater(std::move(done), noApplication());
    const auto file = launch::findProgram(app->program);
    if (!file) return answerLater(std::move(done), {});
    const Result<int> process = launch::spawnProcess({.program = *file, .arguments = {url}, .ownSession = true});
    if (!process) return answerLater(std::move(done), process.error());

    // The timer and the end of the process both answer, and the first to come empties the shared
    // callback. A program that fails after 1 s reports its error; one that fails after 5 s was
    // already reported as opened at 3 s. Both run on the main queue, so no lock is needed.
    const Done answerOnce = [pending = std::make_shared<Done>(std::move(done))](const Error& error) {
        if (const Done answer = std::exchange(*pending, nullptr)) answer(error);
    };
    Program& program = Program::current();
    program.mainQueue->after(failureLimit, [answerOnce] { answerOnce({}); });
    // The wait goes on past the limit, so that a program that ends later is still collected and
    // leaves no zombie.
    program.background([&program, process = *process, answerOnce] {
        Error error;
        program.engine.blocking([&] { error = waitForSuccess(process); });
        answerLater(answerOnce, error);
    });
}

bool isBuilt(const AppRecord& app) {
    std::error_code absent;
    // The service program is looked for beside the running executable: from /opt/bin/home,
    // Ticketra is sought as /opt/bin/Ticketra.
    return app.serviceProgram.empty() ||
           exists(std::filesystem::read_symlink("/proc/self/exe", absent).replace_filename(app.serviceProgram), absent);
}

bool opensOnScreen(const AppRecord& app, const Workspace::OpenOptions& options) {
    if (launch::findProgram(app.program)) return false;
    // A caller's wish for a screen goes to the home process without further checks. Otherwise
    // false here leads to startApp, which finds no program and answers success.
    return options.needsScreen ||
           (isBuilt(app) && plinthos::checkHomeScreen() && (app.needsScreen || plinthos::isRunning()));
}

Result<Path> homeOfDocuments(const AppRecord& app) {
    if (app.bundleIdentifier == kFilesAppBundleID) return usableDownloadsFolder();
    const Path inbox = Device::current().libraryFolder() / "Apps" / app.bundleIdentifier / "Inbox";
    TRY(makeFolders(inbox));
    return inbox;
}

Result<std::string> handOver(const std::string& url, const AppRef& app, Workspace::MoveOnOpen move) {
    const auto path = pathOfFileURL(url);
    if (!path) return posixError(posix::invalidArgument, "not the URL of a file");
    if (!app || app->restricted) return noApplication();
    if (move == Workspace::MoveOnOpen::no) return url;
    // A folder's URL may end in a slash: /a/b/ has no file name, and unless the slash is dropped
    // its parent would be /a/b, the item itself.
    const Path item = path->has_filename() ? *path : path->parent_path(), home = TRY(homeOfDocuments(*app));
    std::error_code absent;
    // A document already in the app's folder is not copied again. The file system is asked, so
    // another spelling of the same folder matches too.
    return fileURLForPath(equivalent(item.parent_path(), home, absent) ? item : TRY(copyUnderFreeName(item, home)));
}

}  // namespace

void SystemWorkspace::openURL(const std::string& url, Sensitive sensitive, std::function<void(Error)> done) {
    openURLWithOptions(url, {sensitive}, std::move(done));
}

void SystemWorkspace::openURLWithOptions(const std::string& url, OpenOptions options, std::function<void(Error)> done) {
    const auto registry = AppRegistry::current();
    apps_log.info("Opening %@", options.sensitive == Sensitive::yes ? schemeOfURL(url) : url);
    // File URLs and app links go on unchanged; others may be rewritten. The app is still chosen by
    // the URL as it came.
    const std::string target =
        pathOfFileURL(url) || registry->applicationForAppLink(url) ? url : registry->overrideURL(url);
    const AppRef app = registry->applicationOpening(url);
    if (!app || app->restricted) return answerLater(std::move(done), noApplication());

    const auto open = [=] {
        if (opensOnScreen(*app, options)) return PLSOpenURLInApplication(app->bundleIdentifier, target, done);
        startApp(app, target, done);
    };
    // The app was looked up before this, so nobody is asked for a passcode when no app takes the
    // URL.
    if (!options.promptUnlock || !PLSGetScreenLockStatus().locked) return open();
    PLSRequestPasscodeUnlockUI(
        [=](bool unlocked) { unlocked ? open() : done(posixError(posix::cancelled, "the device was not unlocked")); });
}

void SystemWorkspace::openDocument(const std::string& url, const std::string& bundleIdentifier, MoveOnOpen move,
                                   std::function<void(Result<std::string>)> done) {
    Program& program = Program::current();
    program.background([&program, url, move, done, app = AppRegistry::current()->bundleRecord(bundleIdentifier)] {
        std::optional<Result<std::string>> handed;
        program.engine.blocking([&] { handed = handOver(url, app, move); });
        program.mainQueue->async([app, move, done, handed = *handed] {
            if (!handed) return done(handed);
            // The app has its copy, and the caller must learn where, however the start goes.
            startApp(app, *handed, [=](const Error& error) { done(error && move == MoveOnOpen::no ? error : handed); });
        });
    });
}

void SystemWorkspace::reportFailedOpen(const std::string& url, const std::string& bundleIdentifier) {
    apps_log.error("%@ was not opened: %{public}@ is missing or restricted", url, bundleIdentifier);
}
