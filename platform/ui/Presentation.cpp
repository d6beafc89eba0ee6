/*
 * Runs one controller's way onto the screen and off again as a state machine: presenting,
 * presented, dismissing. present() and dismiss() both go through beginTransition(), which tells
 * the presentation controller and then lets an animator or the usual animation move the view.
 * Either reports through the TransitionContext to transitionEnded(), which settles the state,
 * gives the appearance calls and runs the waiting completions.
 */
#include "platform/ui/Presentation.h"

#include <algorithm>

#include "platform/plinthos/Display.h"
#include "platform/ui/Node.h"
#include "platform/ui/ViewController.h"

namespace ui {

void setTranslation(const View& view, double heights) { view.set("translation", heights); }

void TransitionContext::completeTransition(bool finished) {
    // Emptied before the call, so a second report, even one made from inside the first, does
    // nothing.
    if (const auto completed = std::exchange(completed_, nullptr)) completed(finished);
}

Presentation::Presentation(std::shared_ptr<ViewController> presented, Task ended)
    : presented(std::move(presented)), ended_(std::move(ended)) {}

void Presentation::present(Animated animated, Task completion) {
    const auto delegate = presented->transitioningDelegate();
    // The delegate chooses the controller only for the custom style, though its animators are
    // asked for in any style. The plain controller below fills in, so the later steps can use
    // controller_ unchecked.
    if (delegate && presented->modalPresentationStyle == ModalPresentationStyle::custom)
        controller_ = delegate->presentationControllerForPresentedViewController();
    if (!controller_) controller_ = std::make_shared<PresentationController>();
    controller_->containerView_ = containerView_;
    completions_.push_back(std::move(completion));
    beginTransition(animated, delegate ? delegate->animationControllerForPresentedController() : nullptr);
    presented->beginAppearance(ViewController::Towards::visible);
}

void Presentation::dismiss(Animated animated, Task completion) {
    // Dismissed while still coming: the presentation is closed as completed, so the controller
    // hears its end before the dismissal begins. The completion given to present() stays in the
    // list and runs when the dismissal has ended.
    if (state_ == State::presenting) {
        state_ = State::presented;
        transition_ = nullptr;
        controller_->presentationTransitionDidEnd(true);
    }
    completions_.push_back(std::move(completion));
    if (std::exchange(state_, State::dismissing) == State::dismissing) return;
    const auto delegate = presented->transitioningDelegate();
    beginTransition(animated, delegate ? delegate->animationControllerForDismissedController() : nullptr);
    // endPresentation() may lead to the end of this object, so the calls go through a local owner
    // and not the member.
    const auto held = presented;
    held->endPresentation();
    held->beginAppearance(ViewController::Towards::hidden);
}

void Presentation::endNow() {
    // A view still on its way counts as not finished, and so it goes. One at rest passes through
    // dismiss() first, so that its controller hears the beginning as well as the end.
    if (state_ == State::presenting) return transitionEnded(false);
    if (state_ == State::presented) dismiss(Animated::no, {});
    transitionEnded(true);
}

void Presentation::beginTransition(Animated animated, const std::shared_ptr<Animator>& animator) {
    // Cuts off the callback of a transition that dismiss() has interrupted; its late report must
    // not end the new one.
    lifetime_.reset();
    transition_ = std::make_shared<TransitionContext>(presented->view(), containerView_,
                                                      lifetime_.guard([this](bool done) { transitionEnded(done); }));
    Motion motion = animator ? Motion{animator->transitionDuration()} : cardMotion;
    if (animated == Animated::no) motion = {};
    // Set before the controller is told, because animateAlongsideTransition() reads it from inside
    // those calls.
    controller_->motion_ = motion;
    if (state_ == State::presenting)
        controller_->presentationTransitionWillBegin();
    else
        controller_->dismissalTransitionWillBegin();
    if (animator && animated == Animated::yes)
        animator->animateTransition(transition_);
    else
        animateInTheUsualWay(motion);
}

// "presence" runs from 0, out of sight, to 1. The renderer lets it rise or dissolve.
void Presentation::animateInTheUsualWay(const Motion& motion) {
    const View view = presented->view();
    const bool comes = state_ == State::presenting;
    if (comes) {
        view.set("dissolves", presented->modalTransitionStyle == ModalTransitionStyle::crossDissolve);
        view.set("presence", 0.0);
        containerView_.addSubview(view);
    }
    animate(
        motion, [&] { view.set("presence", comes ? 1.0 : 0.0); },
        [transition = transition_] { transition->completeTransition(true); });
}

void Presentation::transitionEnded(bool finished) {
    lifetime_.reset();
    transition_ = nullptr;
    const auto held = presented;
    // Taken into locals because ended_ below destroys this object, and the completions still have
    // to run after it.
    const auto completions = std::exchange(completions_, {});
    const bool wasComing = state_ == State::presenting;
    if (wasComing)
        controller_->presentationTransitionDidEnd(finished);
    else
        controller_->dismissalTransitionDidEnd(finished);

    // Equal in two cases: a presentation that finished, and a dismissal that did not. Both leave
    // the view up; the other two take it away.
    if (wasComing == finished) {
        state_ = State::presented;
        held->beginAppearance(ViewController::Towards::visible);
    } else {
        std::exchange(ended_, nullptr)();  // destroys this
        held->endPresentation();
        held->beginAppearance(ViewController::Towards::hidden);
    }
    held->endAppearance();
    for (const Task& completion : completions)
        if (completion) completion();
}

void Presentation::layOut() const {
    const screen::Size size = screen::size();
    // The controller is told only when the size has really changed, so repeated layout passes cost
    // it nothing.
    if (const Rect bounds{0, 0, size.width, size.height}; containerView_.frame() != bounds) {
        containerView_.setFrame(bounds);
        controller_->containerViewWillLayoutSubviews();
    }
}

View Presentation::dimmingView() const {
    for (const auto& child : containerView_.node()->children)
        if (child->kind == "dimming") return View(child);
    return {};
}

bool Presentation::showsItsView() const {
    return std::ranges::count(containerView_.node()->children, presented->view().node());
}

}  // namespace ui
