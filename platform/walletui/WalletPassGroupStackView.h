#pragma once

#include "platform/walletui/WalletGroupsController.h"
#include "platform/walletui/WalletPassPages.h"

// What the card list shows of its own: the stack of passes, the welcome, or one pass's front. Each is a child of the
// card list, which owns this.
class WalletPassGroupStackView {
public:
    enum class PresentationState { offscreen = 0, stack = 1, passInFront = 5 };
    struct Actions {
        Task addCard, edit;
    };

    WalletPassGroupStackView(ui::ViewController& cardList, const WalletGroupsController& groups, Actions actions);

    PresentationState presentationState() const;
    bool isPresentingPassViewFront() const { return front_ != nullptr; }
    const WalletPass* modalGroupFrontmostPass() const { return front_ ? &front_->pass() : nullptr; }
    const std::shared_ptr<WalletPassFrontViewController>& front() const { return front_; }

    bool welcomeStateEnabled = false;  // stands in for an empty stack
    bool isOnScreen() const { return cardList_.view().alpha() > 0; }
    void setOnScreen(bool onScreen) const { cardList_.view().setAlpha(onScreen ? 1 : 0); }

    void showStack();
    void showPass(const WalletPass& pass);
    void groupsChanged();  // a pass in front that has gone gives way to the stack

    // The last two report the end of the application's running test.
    void gotoBaseTestState();
    void beginScrollCardListTest();
    void beginSelectCardTest();

private:
    ui::ViewController& cardList_;
    const WalletGroupsController& groups_;
    const std::shared_ptr<WalletViewController> stack_, welcome_;
    WalletPassRows rows_;
    std::shared_ptr<WalletPassFrontViewController> front_;
};
