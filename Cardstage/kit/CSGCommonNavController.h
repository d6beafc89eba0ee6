#pragma once

#include "platform/ui/NavigationController.h"

// Holds the pages of a card, and is presented as a card over a dimmed screen. It never changes page, and presents
// nothing, while the user drags the card. On the main queue.
class CSGCommonNavController final : public ui::NavigationController, public ui::TransitioningDelegate {
public:
    // Ready to be presented.
    static std::shared_ptr<CSGCommonNavController> withFirstPage(std::shared_ptr<ui::ViewController> page);

    const ui::View& dimmingView() const { return dimmingView_; }
    void cancelProxCardDraggingWithCompletion(Task completion);

    void presentViewController(std::shared_ptr<ui::ViewController> controller, ui::Animated animated,
                               Task completion = {}) override;
    void pushViewController(std::shared_ptr<ui::ViewController> controller, ui::Animated animated) override;
    void pushViewController(std::shared_ptr<ui::ViewController> controller, int transition) override;
    std::shared_ptr<ui::PresentationController> presentationControllerForPresentedViewController() override;

private:
    ui::View dimmingView_;
};

enum CSGTransitionFlags : std::uint64_t { CSGTransitionWithoutFade = 1, CSGTransitionFromTop = 2 };

// Shows the page; one that was shown before is gone back to. Its viewWillAppear() runs before the call returns, unless
// the card is being dragged. Without a navigation controller nothing happens.
void CSGTransitionToViewController(const std::shared_ptr<CSGCommonNavController>& navigation,
                                   std::shared_ptr<ui::ViewController> page);
void CSGTransitionToViewControllerEx(const std::shared_ptr<CSGCommonNavController>& navigation,
                                     std::shared_ptr<ui::ViewController> page, std::uint64_t flags);
