#pragma once

#include "platform/ui/NavigationController.h"

// What the screens of the wallet have in common. All of it belongs to the main queue.

// A screen that is in the middle of something says so.
struct WalletDismissalPolicy {
    virtual ~WalletDismissalPolicy() = default;
    bool disablesAutomaticDismissal = false;
};
bool walletui_disablesAutomaticDismissalUponEnteringBackground(const ui::ViewController* controller);

// The last of what the controller presents, one over the other; or itself.
ui::ViewController& walletui_frontMostViewController(ui::ViewController& controller);
// Likewise, but in place of an alert the controller that presents it.
ui::ViewController& walletui_frontMostViewControllerBelowAlert(ui::ViewController& controller);

// One page of the pagebook "Wallet". Presented, it is a card, and its cross leads back.
class WalletViewController : public ui::ViewController, public WalletDismissalPolicy {
public:
    explicit WalletViewController(std::string_view pageIdentifier);

protected:
    void goBack();  // to the page before it in a navigation stack, else to what lies below
    void setText(std::string_view outlet, std::string text) const;  // an empty one is hidden
};

// Takes one step at each frame while the step answers true, and then reports the end of the running performance test.
void WalletRunTestSteps(std::string testName, std::function<bool()> step);
