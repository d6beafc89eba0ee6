/*
 * Switches the card list between its stack, a welcome page and the front of one pass, by setting
 * one of them as its child view controller. front_ holds the state: it is set while a pass is
 * shown and null otherwise, and presentationState() and the select test go by it. After the groups
 * have loaded anew, groupsChanged() must run, so that the rows and the front take the new passes.
 */
#include "platform/walletui/WalletPassGroupStackView.h"

#include "platform/plinthos/Application.h"

namespace {
constexpr std::size_t passesSelectedInTestMax = 10;
}

WalletPassGroupStackView::WalletPassGroupStackView(ui::ViewController& cardList, const WalletGroupsController& groups,
                                                   Actions actions)
    : cardList_(cardList),
      groups_(groups),
      stack_(std::make_shared<WalletViewController>("Start")),
      welcome_(std::make_shared<WalletViewController>("Welcome")),
      rows_(stack_->page, [this](const WalletPass& pass) { showPass(pass); }) {
    stack_->page.on("handleEditButton", std::move(actions.edit));
    // Both pages need addCard, so it is copied and not moved as edit is.
    for (const auto& each : {stack_, welcome_}) each->page.on("handleAddButton", actions.addCard);
}

WalletPassGroupStackView::PresentationState WalletPassGroupStackView::presentationState() const {
    // A pass in front wins even while the card list is transparent.
    return front_         ? PresentationState::passInFront
           : isOnScreen() ? PresentationState::stack
                          : PresentationState::offscreen;
}

void WalletPassGroupStackView::showStack() {
    front_ = nullptr;
    cardList_.setChildViewController(groups_.passes()->empty() && welcomeStateEnabled ? welcome_ : stack_);
}

void WalletPassGroupStackView::showPass(const WalletPass& pass) {
    const Task back = [this] { showStack(); };
    front_ = pass.type() == WalletPass::Type::payment
                 ? std::make_shared<WalletNavigationDashboardPassViewController>(pass, back)
                 : std::make_shared<WalletPassFrontViewController>(pass, back);
    cardList_.setChildViewController(front_);
}

void WalletPassGroupStackView::groupsChanged() {
    rows_.setPasses(groups_.passes());
    const WalletPass* pass = front_ ? groups_.passWithUniqueID(front_->pass().uniqueID) : nullptr;
    // The front is updated in place, so it stays the same child controller.
    pass ? front_->setPass(*pass) : showStack();
}

void WalletPassGroupStackView::gotoBaseTestState() {
    if (const auto presented = cardList_.presentedViewController()) presented->dismissViewController(ui::Animated::no);
    rows_.scrollToTop();
    showStack();
}

void WalletPassGroupStackView::beginScrollCardListTest() {
    WalletRunTestSteps(Application::current().runningTest(), [this] { return rows_.scrollOn(); });
}

void WalletPassGroupStackView::beginSelectCardTest() {
    const auto next = std::make_shared<std::size_t>(0);
    WalletRunTestSteps(Application::current().runningTest(), [this, next] {
        // Steps alternate: two passes give show, stack, show, stack, and the fifth step returns
        // false. A pass already in front at the start costs one more step back.
        if (front_) return showStack(), true;
        if (*next >= std::min(groups_.passes()->size(), passesSelectedInTestMax)) return false;
        showPass(groups_.passes()->at((*next)++));
        return true;
    });
}
