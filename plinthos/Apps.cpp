/*
 * Keeps one entry for each launched app or suspended program, decides which app is in front, and
 * tells observers what changed. Requests that need an app go through bringUp, which ends a
 * suspension, creates the App if there is none and may bring it to the front. Changes to the
 * entries are followed by report, which compares each entry with what was last announced; forget
 * removes an entry and announces its end.
 */
#include "plinthos/Apps.h"

#include "platform/apps/AppInstalls.h"
#include "platform/apps/Workspace.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/settings/Announcements.h"
#include "platform/settings/DeviceFacts.h"
#include "plinthos/DataSize.h"

namespace {
// The URL size limits only the copy that is remembered; the app is handed the whole URL.
constexpr std::size_t openedURLsMax = 100, rememberedURLSizeMax = 8192, suspendedProgramsMax = 256;
}

Apps::Apps(Compositor& compositor, const ScreenState& screen, WatchProcess watchProcess)
    : compositor_(compositor),
      screen_(screen),
      watchProcess_(std::move(watchProcess)),
      installs_(observeAnnouncements(appsChangedName, Program::current().mainQueue, [this] { forgetRemovedApps(); })) {}

void Apps::launch(const std::string& identifier, LaunchInto where, Done done) {
    const Result<App*> app = bringUp(identifier, where);
    // A null app without an error is a suspended program that is no app: lifting the suspension
    // was all there was to do, so the caller is answered at once.
    if (app && *app) return (*app)->settle(std::move(done));
    done(app.error());
}

void Apps::openURL(const std::string& identifier, const std::string& url, Done done) {
    const Result<App*> app = bringUp(identifier, LaunchInto::foreground);
    if (!app || !*app) return done(statusError(kApplicationNotFound, "no app opens this"));
    // Dropping the oldest first keeps the list at 100: the 101st URL pushes out the first.
    if (opened_.size() == openedURLsMax) opened_.pop_front();
    opened_.push_back(url.substr(0, rememberedURLSizeMax));
    (*app)->openURL(url, std::move(done));
}

void Apps::send(const std::string& identifier, ApplicationEvent event, App::Reported reply) {
    using Kind = ApplicationEvent::Kind;
    // A test may destroy the user's data.
    if (event.kind == Kind::test && !Facts().get(facts::internalBuild))
        return reply.fail(posixError(posix::notPermitted, "an app's tests run only with the fact internal-build"));
    // Only a fetch leaves the front app where it is; other kinds of event bring their app forward.
    const Result<App*> app =
        bringUp(identifier, event.kind == Kind::fetch ? LaunchInto::background : LaunchInto::foreground);
    if (!app || !*app) return reply.fail(statusError(kApplicationNotFound, "no such app is installed"));
    (*app)->perform(std::move(event), std::move(reply));
}

// Answers nullptr for a program that is no app, and had been suspended.
Result<App*> Apps::bringUp(const std::string& identifier, LaunchInto where) {
    const AppRef record = AppRegistry::current()->bundleRecord(identifier);
    const bool isApp = record && !record->restricted;
    // A program that is no app passes only if suspend has made an entry for it. Checking before
    // known_[identifier] keeps unknown names from creating entries.
    if (!isApp && !known_.contains(identifier)) return statusError(kApplicationNotFound, "no such app is installed");

    Known& known = known_[identifier];
    known.suspended = false;
    if (isApp && !known.app) {
        home_log.info("Launching %{public}s", identifier);
        known.app = std::make_unique<App>(
            compositor_, record, where, App::Events{[this] { report(); }, [this, identifier] { forget(identifier); }});
    }
    if (isApp && where == LaunchInto::foreground) setFront(identifier);
    // This also announces an app with a plain page, which sends no launched event. An app with a
    // guest is skipped until its process is known.
    report();
    return isApp ? known.app.get() : nullptr;
}

void Apps::sendFrontToBackground(Done done) {
    if (front_.empty()) return done({});
    // front_ only ever names an entry with an App, since bringUp sets it for apps alone, so the
    // pointer can be followed.
    App& app = *known_.at(front_).app;
    // The app must be told to move before settle, so that the answer covers the move.
    setFront("");
    report();
    app.settle([done](const Error&) { done({}); });
}

void Apps::suspend(const std::string& identifier, int process, Done done) {
    // With process 0 there is nothing to watch, so only a program that already has an entry can be
    // suspended that way.
    if (!known_.contains(identifier) && process == 0)
        return done(makeError(plinthos::Failure::notFound, identifier + " is not running"));
    if (known_.size() >= suspendedProgramsMax) return done(tooMuch("too many programs are suspended"));

    Known& known = known_[identifier];
    known.suspended = true;
    // An app that knows its own process reports that one, and its end comes through the App.
    // Otherwise the given process is noted and watched, and its end removes the entry.
    if (process != 0 && (!known.app || known.app->process() == 0)) {
        known.process = process;
        if (watchProcess_) known.untilItEnds = watchProcess_(process, [this, identifier] { forget(identifier); });
    }
    if (front_ == identifier) setFront("");
    report();
    done({});
}

// The front app stays the same, so setFront sends no move to the background and only works out
// active or inactive again.
void Apps::screenChanged() { setFront(front_); }

void Apps::setFront(const std::string& identifier) {
    // The copy matters because screenChanged passes front_ itself: std::exchange moves the old
    // value out before it assigns, and would then assign from the emptied string.
    const std::string before = std::exchange(front_, std::string(identifier));
    if (!before.empty() && before != front_) known_.at(before).app->moveTo(ApplicationState::background);
    if (front_.empty()) return;
    known_.at(front_).app->moveTo(screen_.on() && !screen_.locked() ? ApplicationState::active
                                                                    : ApplicationState::inactive);
}

void Apps::forget(std::string identifier) {
    // Extracting takes the entry out of the map but keeps it alive to the end of this function.
    // The App is therefore destroyed only after observers have been told.
    const auto known = known_.extract(identifier);
    if (front_ == identifier) front_.clear();
    if (!known || known.mapped().reported.state == ApplicationInfo::State::gone) return;
    for (const auto& observer : observers_) observer->applicationChanged({identifier, known.mapped().reported.process});
}

void Apps::forgetRemovedApps() {
    // Collected first, because forget erases from the map that the loop walks.
    std::vector<std::string> removed;
    for (const auto& [identifier, known] : known_)
        if (known.app && !AppRegistry::current()->bundleRecord(identifier)) removed.push_back(identifier);
    for (const std::string& identifier : removed) forget(identifier);
}

void Apps::report() {
    using enum ApplicationInfo::State;
    for (auto& [identifier, known] : known_) {
        if (known.app && !known.app->isLaunched()) continue;
        // Being suspended outranks being in front, and the app's own process outranks the noted
        // one.
        const ApplicationInfo now{identifier, known.app && known.app->process() ? known.app->process() : known.process,
                                  known.suspended        ? suspended
                                  : identifier == front_ ? frontmost
                                                         : background};
        // Stores the new state and announces it only if it differs, so report may be called after
        // any change without repeating itself.
        if (std::exchange(known.reported, now) == now) continue;
        for (const auto& observer : observers_) observer->applicationChanged(now);
    }
}

std::vector<ApplicationInfo> Apps::states() const {
    std::vector<ApplicationInfo> all;
    for (const auto& [identifier, known] : known_)
        if (known.reported.state != ApplicationInfo::State::gone) all.push_back(known.reported);
    return all;
}

Subscription Apps::observe(std::shared_ptr<plinthos::ApplicationObserver> observer) {
    // The newcomer hears the present states before it joins the list, so later changes build on
    // them.
    for (const ApplicationInfo& info : states()) observer->applicationChanged(info);
    const auto added = observers_.insert(observers_.end(), std::move(observer));
    return Subscription(lifetime_.guard([this, added] { observers_.erase(added); }));
}
