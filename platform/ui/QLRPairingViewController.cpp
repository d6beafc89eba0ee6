/*
 * Shows the steps of pairing a stylus, as a card or a pill. Each report from outside becomes a
 * step in show(), which sets the time limit and the tap action and then has update() fill the
 * labels of the form in use. The card also loops a film of the stylus from its first appearance
 * until pairing has ended, and reports the first revolution to the delegate.
 */
#include "platform/ui/QLRPairingViewController.h"

#include "platform/plugins/Resources.h"
#include "platform/ui/Locale.h"
#include "platform/ui/Turn.h"

namespace {

Path turningStylus() { return resourcesFolder() / "films/StylusTurning.movie"; }

}  // namespace

QLRPairingViewController::QLRPairingViewController(Form form)
    : QLRViewController(form == Form::card ? "Pairing" : "Pill"), form_(form) {
    if (form != Form::card) return;
    page.on("handlePairButton", [this] { tapToPair(); });
    page.on("handleDismissButton", [this] { cancel(); });
    page.onTapBeside([this] { cancel(); });
}

void QLRPairingViewController::viewWillAppear() {
    // A film already turning is kept when the view appears again, so the revolution is not
    // reported twice for it.
    if (!stylusView_ || turning_) return;
    const auto player = std::make_shared<ui::Player>();
    turning_.emplace(player, *std::make_shared<ui::PlayerItem>(turningStylus()));
    player->play();
    stylusView_.setPlayer(player);
    ui::Turn::current()->queue->after(oneRevolution, guard([this] {
                                          if (const auto delegate = delegate_.lock())
                                              delegate->didCompleteOneRevolutionOfSpinningQuillo();
                                      }));
}

void QLRPairingViewController::setDeviceState(const QLRDeviceState& state) {
    state_ = state;
    QLRViewController::setDeviceState(state);
    update();
}

void QLRPairingViewController::pairingFailed() {
    // A card that is not in a window has nobody to show the failure to, so it goes like a pill.
    if (form_ == Form::pill || !isInWindow()) return dismissPill();
    show(Step::failed, resultTime);
}

void QLRPairingViewController::show(Step step, std::optional<Duration> timeLimit) {
    // A card that has ended keeps its result: a failure reported after success changes nothing.
    if (isLeaving() || isOver()) return;
    step_ = step;
    setTimeLimit(timeLimit);
    // The pill can be tapped only while it asks; in other steps the empty task takes the action
    // away, so pairing is not asked for twice.
    if (form_ == Form::pill) setAction(step == Step::asking ? Task([this] { tapToPair(); }) : Task());
    if (isOver() && turning_) {
        // The new player is never started, so the stylus rests at the film's first frame. It must
        // be in place before the looper goes, because the looper empties its player, which would
        // blank the view.
        stylusView_.setPlayer(std::make_shared<ui::Player>(turningStylus()));
        turning_.reset();
    }
    update();
}

void QLRPairingViewController::update() const {
    // The level counts only once paired and known. Otherwise the charge is an empty string, which
    // both forms take as none.
    const bool hasCharge = step_ == Step::paired && !state_.batteryLevelUnknown;
    const std::string charge = hasCharge ? ui::Locale::current().percent(state_.batteryLevel) : "";
    if (form_ == Form::pill)
        updatePill(charge);
    else
        updateCard(charge);
}

void QLRPairingViewController::updatePill(const std::string& charge) const {
    nameLabel.set(screen::keys::value, charge.empty() ? Value() : Value(state_.batteryLevel));
    // Failure has no text here, since pairingFailed() dismisses a pill without a step.
    detailLabel.setText(step_ == Step::asking       ? text("STYLUS_TAP_TO_PAIR")
                        : step_ == Step::connecting ? text("STYLUS_CONNECTING")
                        : charge.empty()            ? text("STYLUS_PAIRED_TITLE")
                                                    : charge);
}

void QLRPairingViewController::updateCard(const std::string& charge) const {
    // Asking and connecting share the first text; the button and the progress view tell them
    // apart.
    const auto textFor = [&](const char* before, const char* paired, const char* failed) {
        return text(step_ == Step::paired ? paired : step_ == Step::failed ? failed : before);
    };
    titleLabel_.setText(textFor("STYLUS_PAIR_TITLE", "STYLUS_PAIRED_TITLE", "STYLUS_FAILED_TITLE"));
    infoLabel_.setText(textFor("STYLUS_PAIR_INFO", "STYLUS_PAIRED_INFO", "STYLUS_FAILED_INFO"));
    nameLabel.setText(charge.empty() ? state_.name : state_.name + " · " + charge);
    pairButton_.setHidden(step_ != Step::asking);
    progressView_.setHidden(step_ != Step::connecting);
}

void QLRPairingViewController::tapToPair() {
    // Comes before the delegate is told, so that a step it sets in reply is not overwritten.
    show(Step::connecting);
    if (const auto delegate = delegate_.lock()) delegate->didTapToPairQuillo();
}

void QLRPairingViewController::cancel() {
    dismissPill();
    // Closing a card that has already ended is no cancelling, so the delegate hears nothing.
    if (const auto delegate = delegate_.lock(); delegate && !isOver()) delegate->didTapCancelPairing();
}
