#include "Cardstage/kit/CSGCommonNavController.h"

#include "Cardstage/kit/CSGBaseViewController.h"
#include "Cardstage/kit/CSGTopAnimator.h"
#include "Cardstage/kit/PopUpPresentationController.h"
#include "platform/plinthos/Display.h"

std::shared_ptr<CSGCommonNavController> CSGCommonNavController::withFirstPage(
    std::shared_ptr<ui::ViewController> page) {
    const auto navigation = std::make_shared<CSGCommonNavController>();
    navigation->modalPresentationStyle = ui::ModalPresentationStyle::custom;
    if (screen::isTablet()) navigation->modalTransitionStyle = ui::ModalTransitionStyle::crossDissolve;
    navigation->setTransitioningDelegate(navigation);
    navigation->pushViewController(std::move(page), ui::Animated::no);
    return navigation;
}

void CSGCommonNavController::cancelProxCardDraggingWithCompletion(Task completion) {
    if (const auto top = std::dynamic_pointer_cast<CSGBaseViewController>(topViewController()))
        top->cancelProxCardDraggingWithCompletion(std::move(completion));
    else
        completion();
}

void CSGCommonNavController::presentViewController(std::shared_ptr<ui::ViewController> controller,
                                                   ui::Animated animated, Task completion) {
    cancelProxCardDraggingWithCompletion(
        guard([=, this] { NavigationController::presentViewController(controller, animated, completion); }));
}

void CSGCommonNavController::pushViewController(std::shared_ptr<ui::ViewController> controller, ui::Animated animated) {
    cancelProxCardDraggingWithCompletion(
        guard([=, this] { NavigationController::pushViewController(controller, animated); }));
}

void CSGCommonNavController::pushViewController(std::shared_ptr<ui::ViewController> controller, int transition) {
    cancelProxCardDraggingWithCompletion(
        guard([=, this] { NavigationController::pushViewController(controller, transition); }));
}

std::shared_ptr<ui::PresentationController> CSGCommonNavController::presentationControllerForPresentedViewController() {
    const auto controller = std::make_shared<PopUpPresentationController>();
    dimmingView_ = controller->dimmingView();
    return controller;
}

void CSGTransitionToViewController(const std::shared_ptr<CSGCommonNavController>& navigation,
                                   std::shared_ptr<ui::ViewController> page) {
    CSGTransitionToViewControllerEx(navigation, std::move(page), 0);
}

void CSGTransitionToViewControllerEx(const std::shared_ptr<CSGCommonNavController>& navigation,
                                     std::shared_ptr<ui::ViewController> page, std::uint64_t flags) {
    if (!navigation || !page) return;
    // One that is there already may wait for its own drag, and must not keep itself.
    const auto newPage = navigation->contains(page) ? nullptr : page;
    const auto changePage = [newPage, flags, known = std::weak_ptr(page)](CSGCommonNavController& navigation) {
        const auto page = known.lock();
        if (!page) return;
        const auto delegate = navigation.transitioningDelegate();
        if (flags & CSGTransitionFromTop)
            navigation.setTransitioningDelegate(std::make_shared<CSGTopAnimator>());
        else if (!(flags & CSGTransitionWithoutFade) && page != navigation.topViewController())
            navigation.addFadeTransition({500ms});
        if (navigation.contains(page))
            navigation.popToViewController(page, ui::Animated::no);
        else
            navigation.pushViewController(page, ui::Animated::no);
        navigation.setTransitioningDelegate(delegate);
    };
    navigation->cancelProxCardDraggingWithCompletion(weakly(navigation.get(), changePage));
}
