#include "platform/plinthos/Application.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/PropertyList.h"
#include "platform/values/RegularFile.h"

namespace {

constexpr std::size_t savedStateSizeMax = 1 << 20;

Path savedStateFile() {
    return Device::current().libraryFolder() / "Apps" / kondu::LauncherLine::current()->self().bundle / "State.plist";
}

Result<void> writeSavedState(const Dictionary& coder) {
    const Path file = savedStateFile();
    TRY(makeFolders(file.parent_path()));
    return replaceFile(file, TRY(plist::write(coder)));
}

Result<Dictionary> readSavedState() {
    return plist::readDictionary(TRY(readRegularFile(savedStateFile(), savedStateSizeMax)));
}

}  // namespace

// Keeps the scene, since an app may outlive the home process.
class Application::WindowStage final : public screen::Stage {
public:
    void attach(std::shared_ptr<plinthos::SceneHost> host) {
        host_ = std::move(host);
        if (host_) host_->update({.pages = scene_.pages});
    }

    void show(screen::Update update) override {
        scene_.apply(update);
        if (host_) host_->update(std::move(update));
    }

    void fail(Error error) override {
        if (host_) host_->fail(std::move(error));
    }

private:
    screen::Scene scene_;
    std::shared_ptr<plinthos::SceneHost> host_;
};

void Application::run(std::string service, std::shared_ptr<ApplicationDelegate> delegate) {
    Program::current().publish<Application>(std::make_shared<Application>(std::move(service), std::move(delegate)));
}

Application& Application::current() {
    const auto application = Program::current().find<Application>();
    CHECK(application);
    return *application;
}

Application::Application(std::string service, std::shared_ptr<ApplicationDelegate> delegate)
    : delegate_(std::move(delegate)), stage_(std::make_shared<WindowStage>()) {
    serving_ = plinthos::serveHomeProcess(std::move(service),
                                          lifetime_.guard([this](kondu::Connection& home) { accept(home); }));

    const auto line = kondu::LauncherLine::current();
    const Task terminate = lifetime_.guard([this] {
        if (std::exchange(launched_, false)) delegate_->applicationWillTerminate();
    });
    termination_ = line->onTerminationImminent([line = line.get(), queue = Program::current().mainQueue, terminate] {
        queue->async(
            [terminate, untilTold = std::make_shared<Subscription>(line->beginTransaction())] { terminate(); });
    });
}

Application::~Application() {
    if (connection_) connection_->invalidate();
}

void Application::setWindow(const screen::MakeContent& make) {
    dropContent();
    stage_->show({.stack = std::vector<screen::ElementId>()});
    content_ = make(stage_);
    showContent();
}

void Application::accept(kondu::Connection& connection) {
    if (connection_) connection_->invalidate();
    connection_ = connection.shared_from_this();
    connection.exportObject<AppGuest>(plinthos::unowned<AppGuest>(*this));
    connection.invalidated = lifetime_.guard([this, ended = &connection] {
        if (connection_.get() != ended) return;
        stage_->attach(nullptr);
        moveTo(ApplicationState::background);
    });
    stage_->attach(connection.remote<plinthos::SceneHost>());
}

void Application::launch(LaunchInto where, kondu::Reply<int, Error> process) {
    if (!std::exchange(launched_, true)) {
        enter(where == LaunchInto::foreground ? ApplicationState::inactive : ApplicationState::background);
        delegate_->applicationWillFinishLaunching();
        restoreState();
        delegate_->applicationDidFinishLaunching();
    }
    process(kondu::LauncherLine::current()->self().process, {});
}

void Application::moveTo(ApplicationState state) {
    using enum ApplicationState;
    if (!launched_ || state == state_) return;
    if (state_ == background) delegate_->applicationWillEnterForeground();
    if (state_ == active) delegate_->applicationWillResignActive();
    const Subscription untilTold = std::move(inForeground_);
    enter(state);
    if (state == active) delegate_->applicationDidBecomeActive();
    if (state != background) return;
    delegate_->applicationDidEnterBackground();
    saveState();
}

void Application::openURL(std::string url, kondu::Reply<Error> reply) {
    const bool taken = delegate_->applicationOpenURL(url);
    reply(taken ? Error() : posixError(posix::invalidArgument, "the app does not take this address"));
}

void Application::perform(ApplicationEvent event, Reported reply) {
    const auto answer = [reply](bool succeeded, std::string line) {
        plinthos::afterThisTurn([=] { reply({succeeded, {line}}, {}); });
    };
    const auto handled = [answer](bool was) { answer(was, was ? "handled" : "not handled"); };
    using Kind = ApplicationEvent::Kind;
    switch (event.kind) {
        case Kind::shortcut:
            return delegate_->applicationPerformActionForShortcutItem(event.name, event.userInfo, handled);
        case Kind::activity: return handled(delegate_->applicationContinueUserActivity(event.name, event.userInfo));
        case Kind::fetch:
            return delegate_->applicationPerformFetch([answer](BackgroundFetchResult result) {
                using enum BackgroundFetchResult;
                answer(result != failed, result == newData ? "new data" : result == noData ? "no data" : "failed");
            });
        case Kind::test:
            if (test_.reply) return answer(false, "failed: another test is running");
            test_ = {.name = event.name, .reply = reply};
            runTest(event.name, event.userInfo);
            return;
    }
    handled(false);
}

bool Application::runTest(const std::string& name, const Dictionary&) {
    failedTest(name, "the app has no such test");
    return false;
}

void Application::startedTest(const std::string& name) { test_.started |= name == test_.name; }

void Application::endTest(const std::string& name, ApplicationReport report) {
    if (name != test_.name) return;
    const RunningTest ended = std::exchange(test_, {});
    if (ended.started) report.lines.insert(report.lines.begin(), "started");
    ended.reply(std::move(report), {});
}

void Application::saveState() {
    if (Dictionary coder; delegate_->applicationShouldSaveApplicationState(coder)) {
        delegate_->applicationWillEncodeRestorableState(coder);
        const Error error = writeSavedState(coder).error();
        if (!error) return;
        home_log.error("The app's state was not saved: %{public}@", error);
    }
    std::error_code absent;
    std::filesystem::remove(savedStateFile(), absent);
}

void Application::restoreState() {
    const Result<Dictionary> coder = readSavedState();
    if (coder && delegate_->applicationShouldRestoreApplicationState(*coder))
        delegate_->applicationDidDecodeRestorableState(*coder);
    if (!coder && !coder.error().is(posix::domain, posix::noSuchFile))
        home_log.error("The app's saved state is passed over: %{public}@", coder.error());
}

void Application::enter(ApplicationState state) {
    state_ = state;
    if (state != ApplicationState::background)
        inForeground_ = kondu::LauncherLine::current()->beginLastingTransaction();
}
