#pragma once

#include <deque>

#include "platform/passes/WalletLink.h"
#include "platform/queues/Timer.h"
#include "platform/walletui/WalletFormats.h"
#include "platform/walletui/WalletPassGroupStackView.h"
#include "platform/walletui/WalletPaymentSetup.h"
#include "platform/walletui/WalletPlainScreen.h"

struct WalletPassPresentationContext {
    ui::Animated animated = ui::Animated::no;
    bool persistentCardEmulation = false;  // is offered, and waits for a tap
};

// The card list: the root of the wallet's window, and the way to each of its screens. A new screen takes the place of
// the one that was presented. An identifier that names nothing leaves the stack and a line in the log. Completions come
// later, and once. Lives in a shared_ptr, on the main queue.
class WalletPassGroupsViewController final : public ui::ViewController {
public:
    using Animated = ui::Animated;
    using Text = std::optional<std::string>;
    static constexpr unsigned everyPresentedScreen = 8;  // among the requirements of a dismissal

    WalletPassGroupsViewController();

    WalletPassGroupStackView& groupStackView() { return stackView_; }
    // The screen in front: what is presented, else a payment pass's dashboard, else this.
    ui::ViewController& walletui_frontMostViewController();

    void setWelcomeStateEnabled(bool enabled) { stackView_.welcomeStateEnabled = enabled; }
    // Whether others than the card list and its pages may present over it.
    void setExternalModalPresentationAllowed(bool allowed) { externalModalPresentationAllowed_ = allowed; }
    void presentViewController(std::shared_ptr<ui::ViewController> controller, Animated animated,
                               Task completion = {}) override;
    void dismissPresentedVCsWithRequirements(unsigned requirements, Animated animated, Task action = {});

    // The passes.
    bool passesAreOutdated() const { return markedOutdated_ || groups_.libraryHasChanged(); }
    void setPassesAreOutdated(bool outdated) { markedOutdated_ = outdated; }
    void reloadPasses();
    void reloadPassesWithCompletion(Task completion);
    // Completions come in the order of the calls, each behind what the one before has posted.
    void updatePassesIfNecessaryWithCompletion(Task completion);
    void updateRegionSupportIfNecessary() { catalog_.updateRegion(); }

    // Reads the passes, and keeps out of sight until presentInitialState().
    void presentOffscreenAnimated(Animated animated, Task completion = {});
    // Comes on screen with whatever has been presented meanwhile. Once there, it returns to the stack.
    void presentInitialState();

    // The pass in front, for the next launch.
    void encodeRestorableState(Dictionary& coder) const;
    void decodeRestorableState(const Dictionary& coder);

    // Not animated, a pass that is in front already stays as it is, with what lies over it.
    void presentPassWithUniqueID(const Text& uniqueID, Animated animated);
    void presentPassWithUniqueID(const std::string& uniqueID, const WalletPassPresentationContext& context);
    void presentPeerPaymentPassAnimated(Animated animated);
    void presentCreditPassAnimated(Animated animated, std::function<void(bool failed, Text uniqueID)> completion = {});
    void presentPassDetailsWithUniqueID(const std::string& uniqueID, Animated animated);
    void presentTransactionDetailsForTransactionWithIdentifier(const std::string& identifier);
    void presentTransactionDetailsForTransactionWithServiceIdentifier(const std::string& identifier);
    void presentPaymentSetupInMode(const WalletPaymentSetupRequest& request);

    // Each of these is a WalletPlainScreen.
    void forcePayment();
    void addLoyaltyPassWithIdentifier(const std::string& identifier);
    void presentPassWithUpdateUserNotificationIdentifier(const std::string& identifier);
    void presentActionViewControllerWithUniqueID(const std::string& uniqueID, WalletPaymentPassActionType actionType);
    void presentExpressUpgradeDetailForPassUniqueID(const std::string& uniqueID, const Text& marketIdentifier,
                                                    Animated animated);
    void presentAutomaticPresentationControllerForPassWithUniqueID(const std::string& uniqueID);
    void presentPeerPaymentTopUp();
    void presentPeerPaymentTermsAcceptance();
    void presentPeerPaymentSetupWithCurrencyAmount(const std::optional<WalletCurrencyAmount>& amount,
                                                   std::uint64_t flowState, const Text& senderAddress);
    void presentAccountServiceSchedulePayment(const std::string& uniqueID);
    void presentAccountServicePaymentWithReferenceIdentifier(const Text& referenceIdentifier,
                                                             const std::string& uniqueID);
    void presentPassDetailsAssociatedWithVirtualCardID(const std::string& virtualCardID, Animated animated);
    void presentSpendingSummaryForPassUniqueIdentifier(const std::string& uniqueID, std::int64_t type,
                                                       std::int64_t unit, Animated animated);
    void presentBalanceDetailsForPassUniqueIdentifier(const std::string& uniqueID, Animated animated);
    void presentGlintbackForPassUniqueIdentifier(const std::string& uniqueID, const WalletDateComponents& date,
                                                 Animated animated);
    void presentDiscoveryArticleForItemWithIdentifier(const std::string& identifier, const Text& referrerIdentifier,
                                                      Animated animated);

private:
    using Arguments = std::vector<WalletPlainScreen::Argument>;

    void followLibrary();
    void followTransactions();
    void completeNextUpdate();
    void returnToStack();
    void tellOfUnknown(const char* what, const Text& identifier);
    // These answer the pass that is in front then; nullptr when there is no such one.
    const WalletPass* bringToFront(const Text& uniqueID);
    const WalletPass* bringToFront(WalletPass::Kind kind, const char* what);
    void replacePresented(std::shared_ptr<ui::ViewController> controller, Animated animated = Animated::yes,
                          Task completion = {});
    void presentTransaction(const Result<WalletPaymentTransaction>& transaction, const std::string& identifier);
    void presentPlain(const std::string& name, const Arguments& arguments, Animated animated = Animated::yes);
    void presentPlainForPass(const std::string& name, const std::string& uniqueID, Arguments arguments,
                             Animated animated = Animated::yes);
    void presentPlainFlow(const std::string& name, const Arguments& arguments);  // outlasts a time in the background

    const std::shared_ptr<Queue> queue_;
    WalletGroupsController groups_;
    WalletPassGroupStackView stackView_;
    WalletProductCatalog catalog_;
    bool externalModalPresentationAllowed_ = false, markedOutdated_ = false;
    std::deque<Task> updateCompletions_;
    const Subscription passChanges_, transactionChanges_;
};
