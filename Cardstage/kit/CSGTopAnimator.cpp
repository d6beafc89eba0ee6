/*
 * Slides a view between -1, out of sight above, and 0, its place on the screen. The presenting
 * animator adds the view to the container and the dismissing one removes it; both complete the
 * transition only when the slide has ended.
 */
#include "Cardstage/kit/CSGTopAnimator.h"

#include "Cardstage/kit/PopUpPresentationController.h"

void CSGTopDismissAnimator::animateTransition(std::shared_ptr<ui::TransitionContext> context) {
    const auto arrived = [context] {
        // Removed only after the slide, or the view would vanish before it had moved.
        context->containerView.removeSubview(context->view);
        context->completeTransition(true);
    };
    ui::animate(
        {transitionDuration()}, [&] { ui::setTranslation(context->view, -1); }, arrived);
}

std::shared_ptr<ui::PresentationController> CSGTopAnimator::presentationControllerForPresentedViewController() {
    return std::make_shared<PopUpPresentationController>();
}

std::shared_ptr<ui::Animator> CSGTopAnimator::animationControllerForDismissedController() {
    if (!dismissAnimator_) dismissAnimator_ = std::make_shared<CSGTopDismissAnimator>();
    return dismissAnimator_;
}

void CSGTopAnimator::animateTransition(std::shared_ptr<ui::TransitionContext> context) {
    // Set before the view is added, so that it can't show in its final place first.
    ui::setTranslation(context->view, -1);
    context->containerView.addSubview(context->view);
    ui::animate(
        {transitionDuration()}, [&] { ui::setTranslation(context->view, 0); },
        [context] { context->completeTransition(true); });
}
