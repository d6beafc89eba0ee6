/*
 * Runs one launched app, either by passing requests over a line to its guest program or, when the
 * record names no service, by showing a plain page itself. The guest sends its screen updates back
 * to the layer, and a refused update, a late start or a lost line ends the app through the ended
 * event.
 */
#include "plinthos/App.h"

#include "platform/plinthos/HomeLog.h"
#include "plinthos/OwnPages.h"

App::App(Compositor& compositor, AppRef record, LaunchInto where, Events events)
    : record_(std::move(record)),
      events_(std::move(events)),
      layer_(compositor, screen::LayerKind::app, record_->localizedName, record_->bundleIdentifier,
             [this](const screen::Action& action, Done done) {
                 guest_ ? guest_->handle(action, std::move(done)) : done({});
             }),
      launchLimit_(Program::current().mainQueue, [this] { fail(posixError(posix::timedOut)); }) {
    // Without a service there is no guest and no process, so the app counts as launched at once.
    // The launched event is not sent here; Apps::bringUp reports after construction instead.
    if (record_->service.empty()) {
        launched_ = true;
        layer_.showPage(ownPages::app(record_->bundleIdentifier, record_->localizedName, ""));
        return;
    }
    guest_.emplace(connectToGuest(record_->service), static_cast<SceneHost&>(*this), events_.ended);
    launchLimit_.arm(guestStartLimit);
    (*guest_)->launch(where, lifetime_.guard([this](int process, const Error& error) {
        if (error) return;  // the line tells of the loss
        // Cancelled only on success. After an error the limit stays armed until the app goes.
        launchLimit_.cancel();
        launched_ = true;
        process_ = process;
        events_.launched();
    }));
}

void App::moveTo(ApplicationState state) {
    layer_.setSeen(state == ApplicationState::active);
    if (guest_) (*guest_)->moveTo(state);
}

void App::openURL(const std::string& url, Done done) {
    if (!guest_) {
        layer_.showPage(ownPages::app(record_->bundleIdentifier, record_->localizedName, url));
        return done({});
    }
    (*guest_)->openURL(url, explaining(std::move(done)));
}

void App::perform(ApplicationEvent event, Reported reply) {
    if (!guest_) return reply({false, {"not handled"}}, {});
    (*guest_)->perform(std::move(event),
                       [reply, name = record_->bundleIdentifier](ApplicationReport report, const Error& error) {
                           reply(std::move(report), plinthos::explainLoss(error, name));
                       });
}

void App::settle(Done done) {
    if (!guest_) return done({});
    (*guest_)->settle(explaining(std::move(done)));
}

kondu::Reply<Error> App::explaining(Done done) const {
    return [done, name = record_->bundleIdentifier](const Error& error) { done(plinthos::explainLoss(error, name)); };
}

void App::update(screen::Update update) {
    if (const Error error = layer_.update(update).error()) fail(error);
}

void App::fail(Error error) {
    home_log.error("The app %{public}s has failed: %{public}@", record_->bundleIdentifier, error);
    // The call may destroy this app and events_ with it, so a local copy keeps the function alive
    // while it runs.
    const Task ended = events_.ended;
    ended();
}
