#pragma once

#include "platform/ui/ViewController.h"

namespace ui {

// A stack of controllers, of which the top one shows. Animated changes cross-fade.
class NavigationController : public ViewController {
public:
    ~NavigationController() override;

    const std::vector<std::shared_ptr<ViewController>>& viewControllers() const { return stack_; }
    const std::shared_ptr<ViewController>& topViewController() const { return childViewController(); }
    bool contains(const std::shared_ptr<ViewController>& controller) const;

    // One that is in the stack already is popped to.
    virtual void pushViewController(std::shared_ptr<ViewController> controller, Animated animated);
    virtual void pushViewController(std::shared_ptr<ViewController> controller, int transition);  // 0: none
    void popToViewController(const std::shared_ptr<ViewController>& controller, Animated animated);

    // The change of page in this turn is drawn as a cross-fade.
    void addFadeTransition(const Motion& motion);

private:
    std::vector<std::shared_ptr<ViewController>> stack_;
};

}  // namespace ui
