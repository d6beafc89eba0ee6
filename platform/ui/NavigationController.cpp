/*
 * Keeps a stack of controllers and makes its top one the child that shows; pushing and popping
 * both end in popToViewController.
 */
#include "platform/ui/NavigationController.h"

#include <algorithm>

namespace ui {

NavigationController::~NavigationController() {
    // Others may still hold these controllers, so none may keep this one as its parent.
    for (const auto& controller : stack_) controller->parent_ = nullptr;
}

bool NavigationController::contains(const std::shared_ptr<ViewController>& controller) const {
    return std::ranges::count(stack_, controller);
}

// With A, B and C stacked, pushing B leaves A and B.
void NavigationController::pushViewController(std::shared_ptr<ViewController> controller, Animated animated) {
    if (!contains(controller)) stack_.push_back(controller);
    popToViewController(controller, animated);
}

void NavigationController::pushViewController(std::shared_ptr<ViewController> controller, int transition) {
    // Naming the class keeps this call from reaching an override in a subclass.
    NavigationController::pushViewController(std::move(controller), transition ? Animated::yes : Animated::no);
}

void NavigationController::popToViewController(const std::shared_ptr<ViewController>& controller, Animated animated) {
    if (!contains(controller)) return;
    // The check above ensures that this stops before the stack is empty.
    for (; stack_.back() != controller; stack_.pop_back()) stack_.back()->parent_ = nullptr;
    if (animated == Animated::yes) addFadeTransition(cardMotion);
    setChildViewController(stack_.back());
}

void NavigationController::addFadeTransition(const Motion& motion) {
    // Counting up gives a new value each time, as Node::set passes over an equal one.
    animate(motion, [&] { view().set("fades", view().get("fades").to<int>().value_or(0) + 1); });
}

}  // namespace ui
