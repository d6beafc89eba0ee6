/*
 * Follows the chain of presented controllers to its front, leads the wallet's pages back when
 * their close button is pressed, and runs test steps from the main queue.
 */
#include "platform/walletui/WalletViewController.h"

#include "platform/plinthos/Application.h"
#include "platform/queues/Program.h"
#include "platform/ui/Pagebook.h"
#include "platform/walletui/WalletFormats.h"

namespace {
constexpr Duration testFrameTime = 17ms;
}

bool walletui_disablesAutomaticDismissalUponEnteringBackground(const ui::ViewController* controller) {
    // The cast goes sideways from the controller to its policy; a null controller, or one without
    // a policy, answers false.
    const auto* policy = dynamic_cast<const WalletDismissalPolicy*>(controller);
    return policy && policy->disablesAutomaticDismissal;
}

ui::ViewController& walletui_frontMostViewController(ui::ViewController& controller) {
    const auto next = controller.presentedViewController();
    return next ? walletui_frontMostViewController(*next) : controller;
}

ui::ViewController& walletui_frontMostViewControllerBelowAlert(ui::ViewController& controller) {
    const auto next = controller.presentedViewController();
    if (!next) return controller;
    // Only an alert with nothing over it is passed over. If A presents the alert B, the answer is
    // A; if B in turn presents the page C, it is C.
    const bool isLastAlert =
        next->view().get(screen::keys::style) == screen::styles::alert && !next->presentedViewController();
    return isLastAlert ? controller : walletui_frontMostViewControllerBelowAlert(*next);
}

WalletViewController::WalletViewController(std::string_view pageIdentifier)
    : ViewController(ui::Pagebook("Wallet", WalletBundle()).load(pageIdentifier)) {
    modalPresentationStyle = ui::ModalPresentationStyle::formSheet;
    page.on("handleCloseButton", [this] { goBack(); });
}

void WalletViewController::goBack() {
    ui::NavigationController* navigation = navigationController();
    if (!navigation || navigation->viewControllers().size() < 2) return dismissViewController(ui::Animated::yes);
    // The page just under the top one, which exists because the size is at least 2 here: of A, B,
    // C it is B.
    const auto before = navigation->viewControllers().rbegin()[1];
    navigation->popToViewController(before, ui::Animated::yes);
}

void WalletViewController::setText(std::string_view outlet, std::string text) const {
    const ui::Label label(page, outlet);
    label.setHidden(text.empty());
    label.setText(std::move(text));
}

void WalletRunTestSteps(std::string testName, std::function<bool()> step) {
    Program::current().mainQueue->after(testFrameTime, [testName = std::move(testName), step = std::move(step)] {
        // Each step is a new task of the queue, so steps don't pile up on the stack and other work
        // gets its turn between them.
        step() ? WalletRunTestSteps(testName, step) : Application::current().finishedTest(testName);
    });
}
