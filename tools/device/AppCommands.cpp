#include "tools/device/AppCommands.h"

#include "platform/apps/AppInstalls.h"
#include "platform/apps/Workspace.h"
#include "platform/launch/process/LineSocket.h"
#include "platform/log/Log.h"
#include "platform/plinthos/BLXApplicationStateMonitor.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "tools/device/ScreenSession.h"

namespace {

Result<std::vector<ApplicationInfo>> applicationStates() {
    const auto queue = Program::current().makeQueue("apps");
    std::optional<BLXApplicationStateMonitor> monitor;
    std::vector<ApplicationInfo> states;
    const Result<void> answered = waitForAnswer(*queue, "the home process", [&](auto done) {
        monitor.emplace(queue).applications([&states, done](std::vector<ApplicationInfo> all) {
            states = std::move(all);
            done({});
        });
    });
    queue->sync([&] { monitor.reset(); });
    TRY(answered);
    return states;
}

const char* nameOfState(ApplicationInfo::State state) {
    using enum ApplicationInfo::State;
    return state == frontmost ? "frontmost" : state == suspended ? "suspended" : "background";
}

Result<void> sendToApp(const std::string& app, const ApplicationEvent& event) {
    const auto report = std::make_shared<ApplicationReport>();
    TRY(ScreenSession().perform([&](ScreenViewer& viewer, kondu::Reply<Error> done) {
        viewer.requests().sendToApplication(app, event, [report, done](ApplicationReport answer, const Error& error) {
            *report = std::move(answer);
            done(error);
        });
    }));
    if (report->lines.empty()) report->lines.push_back("not handled");
    const std::string last = report->lines.back();
    report->lines.pop_back();
    for (const std::string& line : report->lines) cli::printLine(line);
    if (!report->succeeded) return cli::refusal(last);
    cli::printLine(last);
    return {};
}

// APP TYPE [KEY=VALUE]...
Result<void> sendWithUserInfo(ApplicationEvent::Kind kind, Arguments arguments) {
    arguments = TRY(cli::operands(arguments));
    if (arguments.size() < 2) return cli::misuse();
    ApplicationEvent event{kind, arguments[1]};
    for (const std::string& pair : std::span(arguments).subspan(2)) {
        const std::size_t equals = pair.find('=');
        if (equals == 0 || equals == pair.npos) return cli::misuse("not KEY=VALUE: " + pair);
        event.userInfo[pair.substr(0, equals)] = pair.substr(equals + 1);
    }
    return sendToApp(arguments[0], event);
}

}  // namespace

Result<void> openCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));

    const std::string& target = arguments[0];
    const Result<void> opened = waitForAnswer(*Program::current().mainQueue, "the home process", [&](auto done) {
        if (schemeOfURL(target).empty())
            return PLSLaunchApplicationWithIdentifier(target, LaunchInto::foreground, done);
        Workspace::current()->openURLWithOptions(target, {.needsScreen = true}, done);
    });
    if (!opened.error().is(osStatusDomain, kApplicationNotFound)) return opened;
    return statusError(kApplicationNotFound, formatText("%s (%d); %s lists the apps", opened.error().text,
                                                        kApplicationNotFound, cli::toType("device app list")));
}

Result<void> appListCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    struct Row {
        std::string state, name;
    };
    std::map<std::string, Row> rows;
    const auto registry = AppRegistry::current();
    for (const AppRef& app : registry->allApplications())
        rows[app->bundleIdentifier] = {!app->installed   ? "removed"
                                       : app->restricted ? "restricted"
                                                         : "not running",
                                       app->localizedName};
    for (const ApplicationInfo& info : TRY(applicationStates()))
        rows[info.bundleIdentifier].state = nameOfState(info.state);
    for (const auto& [identifier, row] : rows)
        cli::printLine(trimmed(formatText("%-32s %-12s %s", identifier, row.state, row.name)));
    return {};
}

Result<void> appOpenedCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    std::vector<std::string> urls;
    if (plinthos::isRunning()) urls = TRY(ScreenSession().ask(&plinthos::ViewerRequests::openedURLs));
    cli::printList(urls, "No address was opened.");
    return {};
}

Result<void> appSuspendCommand(const Path& folder, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    const launch::Message answer = TRY(launch::askLauncher(folder, {{"op", launch::op::programs}}));
    int process = 0;
    for (const Value& entry : answer.fields.get("programs", Array{}))
        if (const auto* program = entry.as<Dictionary>(); program && program->get("identifier", "") == arguments[0])
            process = program->get("process", 0);
    return ScreenSession().perform(
        [&](ScreenViewer& viewer, auto done) { viewer.requests().suspendProgram(arguments[0], process, done); });
}

Result<void> appRemoveCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    return setAppInstalled(arguments[0], false);
}

Result<void> appShortcutCommand(const Path&, Arguments arguments) {
    return sendWithUserInfo(ApplicationEvent::Kind::shortcut, std::move(arguments));
}

Result<void> appActivityCommand(const Path&, Arguments arguments) {
    return sendWithUserInfo(ApplicationEvent::Kind::activity, std::move(arguments));
}

Result<void> appFetchCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    return sendToApp(arguments[0], {ApplicationEvent::Kind::fetch});
}

Result<void> appSettingsCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    return ScreenSession().perform(
        [&](ScreenViewer& viewer, auto done) { viewer.requests().openNotificationSettings(arguments[0], done); });
}

Result<void> appTestCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 2));
    return sendToApp(arguments[0], {ApplicationEvent::Kind::test, arguments[1]});
}
