#include "Cardstage/kit/PopUpPresentationController.h"

const ui::View& PopUpPresentationController::dimmingView() {
    if (dimmingView_) return dimmingView_;
    dimmingView_ = ui::View::make("dimming");
    if (blurBackground)
        dimmingView_.set("blurs", true);
    else
        dimmingView_.setFrame(containerView().frame());
    return dimmingView_;
}

void PopUpPresentationController::presentationTransitionWillBegin() {
    dimmingView().setAlpha(0);
    dimmingView_.set("black", blurBackground ? 0.0 : 0.6);
    containerView().addSubview(dimmingView_);
    animateAlongsideTransition([&] { dimmingView_.setAlpha(1); });
}

void PopUpPresentationController::presentationTransitionDidEnd(bool completed) {
    if (!completed) removeDimmingView();
}

void PopUpPresentationController::dismissalTransitionWillBegin() {
    animateAlongsideTransition([&] { dimmingView_.setAlpha(0); });
}

void PopUpPresentationController::dismissalTransitionDidEnd(bool completed) {
    if (completed) removeDimmingView();
}

void PopUpPresentationController::containerViewWillLayoutSubviews() { dimmingView().setFrame(containerView().frame()); }

void PopUpPresentationController::removeDimmingView() {
    containerView().removeSubview(std::exchange(dimmingView_, {}));
}
