/*
 * Lets a pill or card follow the finger and leave the screen. A drag goes through pull() and its
 * release through letGo(), which either springs back or joins the timer in dismissPill(). That
 * starts the dismissal, while viewDidDisappear() covers a view that went another way; both lead to
 * reportDismissal(). Two flags shared by these paths keep them to one dismissal and one report.
 */
#include "platform/ui/QLRViewController.h"

#include "platform/plinthos/Display.h"
#include "platform/ui/Pagebook.h"
#include "platform/ui/Turn.h"

namespace {

// Compared in letGo() with the distance and speed towards the way out, so a pill leaves once
// pulled 24 points up, or at 400 points a second however short the pull.
constexpr double pillSwipe = 24, cardSwipe = 100, swipeSpeed = 400;  // in points, and points a second

}  // namespace

QLRViewController::QLRViewController(std::string_view identifier)
    : QLRViewController(identifier, ui::Bundle::named("UI")) {}

QLRViewController::QLRViewController(std::string_view identifier, std::shared_ptr<ui::Bundle> bundle)
    : ViewController(ui::Pagebook("Stylus", bundle).load(identifier)),
      bundle_(std::move(bundle)),
      wayOut_(view().get(screen::keys::style) == screen::styles::pill ? -1 : 1),
      timeUp_(ui::Turn::current()->queue, [this] { dismissPill(); }) {
    page.setPanRecognizer(
        {.moved = [this](double distance) { pull(distance); }, .ended = [this](double speed) { letGo(speed); }});
}

void QLRViewController::setDeviceState(const QLRDeviceState& state) {
    // A state without a name leaves the label as it was.
    if (!state.name.empty()) nameLabel.setText(state.name);
}

void QLRViewController::setAppearanceDelegate(std::weak_ptr<QLRViewControllerAppearanceDelegate> delegate) {
    appearanceDelegate_ = std::move(delegate);
}

void QLRViewController::setTimeLimit(std::optional<Duration> limit) {
    if (limit)
        timeUp_.arm(*limit);
    else
        timeUp_.cancel();
}

void QLRViewController::setAction(Task tapped) {
    // Both labels depend on whether there is a task, so it is tested before it is moved into the
    // page.
    nameLabel.setAction(tapped ? "handleTap" : "");
    detailLabel.setTextColor(tapped ? ui::Color::accent : ui::Color::quiet);
    page.on("handleTap", std::move(tapped));
}

void QLRViewController::pull(double distance) {
    // Counts only towards the way out: for a pill a distance of -30 gives 30, and 30 gives 0, so
    // it does not follow a drag down.
    pulled_ = std::max(0.0, wayOut_ * distance);
    ui::setTranslation(view(), wayOut_ * pulled_ / screen::size().height);
}

void QLRViewController::letGo(double pointsPerSecond) {
    if (pulled_ >= (wayOut_ < 0 ? pillSwipe : cardSwipe) || wayOut_ * pointsPerSecond >= swipeSpeed)
        return dismissPill();
    ui::animate(ui::cardMotion, [this] { pull(0); });
}

void QLRViewController::dismissPill() {
    // The timer, a swipe and a caller may all ask; the first one wins.
    if (std::exchange(isLeaving_, true)) return;
    timeUp_.cancel();
    // The captured self keeps the controller alive until the completion has run.
    dismissViewController(ui::Animated::yes, [this, self = shared_from_this()] { reportDismissal(); });
}

// Its window may go first.
void QLRViewController::viewDidDisappear() {
    // Set here too, so that a later dismissPill() does not dismiss what is already gone.
    isLeaving_ = true;
    timeUp_.cancel();
    ui::Turn::current()->queue->async([this, self = shared_from_this()] { reportDismissal(); });
}

void QLRViewController::reportDismissal() {
    // After an ordinary dismissal both the completion and viewDidDisappear() come here, in either
    // order.
    if (std::exchange(hasReported_, true)) return;
    if (const auto delegate = appearanceDelegate_.lock()) delegate->viewControllerDidDismiss();
}

QLRLockScreenViewController::QLRLockScreenViewController() : QLRViewController("Pill") {
    detailLabel.setText(text("STYLUS_UNLOCK"));
}

QLRAirplaneModeViewController::QLRAirplaneModeViewController(std::weak_ptr<QLRAirplaneModeBluetoothDelegate> delegate)
    : QLRViewController("Pill") {
    detailLabel.setText(text("STYLUS_BLUETOOTH"));
    // Held weakly, so the pill does not keep its delegate alive, and a tap after the delegate is
    // gone does nothing.
    setAction([delegate = std::move(delegate)] {
        if (const auto held = delegate.lock()) held->didRequestEnablingBluetooth();
    });
}
