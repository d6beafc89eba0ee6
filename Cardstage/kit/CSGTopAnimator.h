#pragma once

#include "platform/ui/Presentation.h"

// Slides a presented view up, out of the screen.
class CSGTopDismissAnimator final : public ui::Animator {
public:
    Duration transitionDuration() const override { return 400ms; }
    void animateTransition(std::shared_ptr<ui::TransitionContext> context) override;
};

// Slides a view in from above, over a dimmed screen. Lives as long as a controller keeps it as its delegate.
class CSGTopAnimator final : public ui::Animator,
                             public ui::TransitioningDelegate,
                             public std::enable_shared_from_this<CSGTopAnimator> {
public:
    std::shared_ptr<ui::PresentationController> presentationControllerForPresentedViewController() override;
    std::shared_ptr<ui::Animator> animationControllerForPresentedController() override { return shared_from_this(); }
    std::shared_ptr<ui::Animator> animationControllerForDismissedController() override;

    Duration transitionDuration() const override { return 400ms; }
    void animateTransition(std::shared_ptr<ui::TransitionContext> context) override;

private:
    std::shared_ptr<CSGTopDismissAnimator> dismissAnimator_;
};
