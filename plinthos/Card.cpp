/*
 * Takes one alert from waiting through configuring, ready and shown to leaving and over. goOn
 * drives it forward when its turn comes, and end takes it down, by way of leaving if it was shown.
 * Guest loss, time limits and refused updates also lead to finish, the one place that enters over,
 * so the requester gets a single end. With the fact holdCards a card is merely held, with neither
 * layer nor guest.
 */
#include "plinthos/Card.h"

#include <algorithm>

#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/values/RecordFields.h"
#include "plinthos/DataSize.h"

namespace {

constexpr Duration disappearLimit = 5s;
constexpr std::size_t awakeReasonsMax = 16, awakeReasonSizeMax = 256;
// Indexed by the value of State, so the order must match the enum.
constexpr const char* cardStateNames[] = {"waiting", "configuring", "ready", "shown", "held", "leaving", "over"};

}  // namespace

Card::Card(Compositor& compositor, DisplayLayout& layout, std::uint64_t number, Request request, Task changed)
    : number(number),
      compositor_(compositor),
      layout_(layout),
      request_(std::move(request)),
      changed_(std::move(changed)),
      limit_(Program::current().mainQueue, [this] {
          // One timer serves two waits. While configuring, running out is a failure; while
          // leaving, the card ends with the error it was already ending with, and a slow goodbye
          // adds none.
          finish(state_ == State::leaving
                     ? error_
                     : makeError(plinthos::Failure::notConfigured, "the card was not ready in time"));
      }) {}

Dictionary Card::description() const {
    return {{"number", number},
            {"service", request_.definition.serviceName},
            {"class", request_.definition.viewControllerClassName},
            {"state", cardStateNames[static_cast<int>(state_)]},
            {"requester", request_.requester.bundle},
            {"userInfo", request_.context.userInfo},
            {"options", recordFields::encode(options_)}};
}

void Card::goOn() {
    if (state_ == State::ready) return show();
    if (state_ != State::waiting) return;
    if (!Facts().get(facts::holdCards)) return configure();
    // A held card takes its place in the layout and counts as activated, though no program is
    // started for it.
    inLayout_ = layout_.hold(request_.definition.serviceName);
    enter(State::held);
    tellActivated();
}

void Card::configure() {
    const auto& [service, className] = request_.definition;
    const Error loss = makeError(plinthos::Failure::programEnded, service + " has ended, or cannot be started");
    layer_.emplace(compositor_, screen::LayerKind::card, className, service,
                   [this](const screen::Action& action, Done done) { guest_->handle(action, std::move(done)); });
    // A program that ends while its card is leaving has done no harm, so the loss counts only
    // before that.
    guest_.emplace(connectToGuest(service), static_cast<CardHost&>(*this),
                   [this, loss] { finish(state_ == State::leaving ? error_ : loss); });
    limit_.arm(guestStartLimit);
    enter(State::configuring);

    (*guest_)->configure(className, request_.context, lifetime_.guard([this](const Error& error) {
        // A card that has dropped its completion is left to the time limit; a lost program is told by the line.
        if (state_ != State::configuring || error.domain == kondu::errorDomain) return;
        if (error) return finish(error);
        // The limit covers only the making of the card; once ready it may wait for its turn
        // without one.
        limit_.cancel();
        enter(State::ready);
    }));
}

void Card::show() {
    inLayout_ = layout_.hold(request_.definition.serviceName);
    layer_->setSeen(true);
    enter(State::shown);
    (*guest_)->appear();
    (*guest_)->settle(lifetime_.guard([this](const Error& error) {
        // A card that has begun to leave meanwhile still tells this, and finish then follows with
        // deactivated unless there was an error.
        if (!error && state_ != State::over) tellActivated();
    }));
}

void Card::tellActivated() {
    // Remembered so that finish sends deactivated only to an observer that has heard activated.
    activated_ = true;
    request_.observer->activated();
}

void Card::pressHomeButton(Done done) {
    constexpr std::uint64_t homeButton = PLUIRemoteAlertButtonAction::homeButton;
    // Only a shown card whose options ask for the home button gets the press; otherwise the caller
    // is answered at once.
    if (state_ != State::shown || !(options_.buttonEvents & homeButton)) return done({});
    (*guest_)->pressButtons(homeButton);
    guest_->settle([done] { done({}); });
}

void Card::end(Error error, Done whenOver) {
    if (state_ == State::over) return whenOver({});
    if (whenOver) whenOver_.push_back(std::move(whenOver));
    // A later call only adds its reply to the list. The error of the first one stays.
    if (state_ == State::leaving) return;
    // A card that is not on the screen has nothing to take down, so it skips leaving.
    if (state_ != State::shown) return finish(error);

    error_ = std::move(error);
    // The layer goes before the program is told, so a slow program cannot keep the card on the
    // screen.
    layer_.reset();
    limit_.arm(disappearLimit);
    enter(State::leaving);
    (*guest_)->disappear();
    guest_->settle(lifetime_.guard([this] { finish(error_); }));
}

void Card::finish(const Error& error) {
    // The timer, the lost line and the settled guest may each arrive here; the first one wins.
    if (state_ == State::over) return;
    if (error) home_log.error("Alert %d has failed: %{public}@", number, error);
    limit_.cancel();
    layer_.reset();
    inLayout_.cancel();
    enter(State::over);
    if (activated_ && !error) request_.observer->deactivated();
    // Members are still used after this call, so neither it nor the replies below may destroy the
    // card.
    request_.ended(error);
    for (const Done& done : std::exchange(whenOver_, {})) done({});
    // Last, because the error may be the loss captured in the callback that was given to guest_.
    guest_.reset();
}

void Card::enter(State state) {
    state_ = state;
    home_log.info("Alert %d (%{public}s) is %{public}s", number, request_.definition.viewControllerClassName,
                  cardStateNames[static_cast<int>(state)]);
    changed_();
}

void Card::update(screen::Update update) {
    // Once the layer is gone, updates still under way are ignored. One that the layer refuses ends
    // the card.
    if (const Error error = layer_ ? layer_->update(update).error() : Error()) end(error);
}

void Card::fail(Error error) { end(std::move(error)); }

void Card::dismiss() { end(); }

void Card::setOptions(plinthos::CardOptions options) {
    // Options count only while there is a layer, so those that arrive while leaving are dropped.
    if (!layer_) return;
    const auto isTooLong = [](const std::string& reason) { return reason.size() > awakeReasonSizeMax; };
    // Sixteen reasons of 256 bytes pass; a seventeenth, or one of 257 bytes, ends the card before
    // anything is stored.
    if (options.awakeReasons.size() > awakeReasonsMax || std::ranges::any_of(options.awakeReasons, isTooLong))
        return end(tooMuch("there are too many reasons to keep the screen awake"));
    options_ = std::move(options);
    layer_->changeInfo([this](screen::LayerInfo& info) {
        info.statusBarHidden = options_.statusBarHidden;
        info.awakeReasons = options_.awakeReasons;
    });
    changed_();
}
