/*
 * Runs the card list: it keeps the passes current and turns requests, by identifier or kind, into
 * a pass in front and a screen over it. For a pass's own screen, bringToFront() reads the pass
 * from the library, dismisses what is presented and shows the front, then replacePresented() puts
 * a details or plain screen on top. Reloads go through reloadPasses(), which must load the groups
 * before the stack view takes them. Posted library and transaction changes arrive on the main
 * queue, the same one that runs the queued completions.
 */
#include "platform/walletui/WalletPassGroupsViewController.h"

#include "platform/passes/WalletLog.h"
#include "platform/passes/WalletPassLibrary.h"
#include "platform/queues/Program.h"
#include "platform/walletui/WalletEditPasses.h"
#include "platform/walletui/WalletUIForegroundActiveArbiter.h"

namespace {
constexpr const char* frontPassStateKey = "frontPass";
}  // namespace

using CardList = WalletPassGroupsViewController;

// The two subscriptions are the last members, so they begin after the groups and the stack view
// exist and end before those are destroyed. The actions capture this for taps that come later.
CardList::WalletPassGroupsViewController()
    : queue_(Program::current().mainQueue),
      stackView_(*this, groups_,
                 {.addCard = [this] { presentPaymentSetupInMode({}); },
                  .edit = [this] { replacePresented(WalletEditPassesNavigationController::make()); }}),
      passChanges_(NotifyName(walletPassesChangedName).observe(queue_, [this] { followLibrary(); })),
      transactionChanges_(NotifyName(walletTransactionsChangedName).observe(queue_, [this] { followTransactions(); })) {
}

ui::ViewController& CardList::walletui_frontMostViewController() {
    auto* dashboard = dynamic_cast<WalletNavigationDashboardPassViewController*>(stackView_.front().get());
    // A dashboard counts as the front screen until something is presented over the card list; then
    // the free function of the same name, given the card list, finds the answer.
    return dashboard && !presentedViewController() ? *dashboard : ::walletui_frontMostViewController(*this);
}

void CardList::presentViewController(std::shared_ptr<ui::ViewController> controller, Animated animated,
                                     Task completion) {
    // Wallet pages pass even while outside screens are refused. The card list's own methods call
    // replacePresented() directly and so skip this check.
    if (externalModalPresentationAllowed_ || dynamic_cast<WalletViewController*>(controller.get()))
        return replacePresented(std::move(controller), animated, std::move(completion));
    wallet_log.error("The card list allows no screen of others");
    // A refused caller still gets its completion, so it does not wait for ever.
    if (completion) queue_->async(std::move(completion));
}

void CardList::replacePresented(std::shared_ptr<ui::ViewController> controller, Animated animated, Task completion) {
    // The old screen leaves first, unanimated; the new one is then presented through the base
    // class, as the override above would apply its check again.
    dismissPresentedVCsWithRequirements(everyPresentedScreen, Animated::no);
    ViewController::presentViewController(std::move(controller), animated, std::move(completion));
}

void CardList::dismissPresentedVCsWithRequirements(unsigned requirements, Animated animated, Task action) {
    // The requirements are bits: 12 contains 8 and dismisses the screen, 4 does not. Without a
    // dismissal the action is still posted, so it runs later and not inside this call.
    if (const auto presented = presentedViewController(); presented && (requirements & everyPresentedScreen))
        presented->dismissViewController(animated, std::move(action));
    else if (action)
        queue_->async(std::move(action));
}

void CardList::followLibrary() {
    // In the background nothing is read here. The post count stays unequal, so passesAreOutdated()
    // remains true and a later update reads the passes.
    if (WalletKonduService::isInForeground() && groups_.libraryHasChanged()) reloadPasses();
}

// Only the pass in front shows a balance and transactions.
void CardList::followTransactions() {
    const auto front = stackView_.front();
    if (!front || front->pass().type() != WalletPass::Type::payment) return;
    // Read from the library, since the pass in groups_ dates from the last load; a pass that
    // cannot be found leaves the front as it is.
    const auto pass = WalletPassLibrary::sharedInstance()->passWithUniqueID(front->pass().uniqueID);
    if (pass) front->setPass(*pass);
}

void CardList::reloadPasses() {
    markedOutdated_ = false;
    groups_.loadGroupsSynchronously();
    stackView_.groupsChanged();
}

void CardList::reloadPassesWithCompletion(Task completion) {
    // The mark forces a read even when the library has posted no change since the last one.
    setPassesAreOutdated(true);
    updatePassesIfNecessaryWithCompletion(std::move(completion));
}

void CardList::updatePassesIfNecessaryWithCompletion(Task completion) {
    updateCompletions_.push_back(std::move(completion));
    // One round is posted at a time. A completion that calls this while it runs is itself still in
    // the deque, so the size becomes 2 and nothing is posted; completeNextUpdate() posts the next
    // round after the pop.
    if (updateCompletions_.size() == 1) queue_->async(guard([this] { completeNextUpdate(); }));
}

void CardList::completeNextUpdate() {
    if (passesAreOutdated()) reloadPasses();
    // An empty completion is skipped but keeps its turn. The entry is popped after the call, which
    // the size test above depends on.
    if (const Task completion = updateCompletions_.front()) completion();
    updateCompletions_.pop_front();
    // A fresh turn of the queue for the next one lets work that this completion posted run ahead
    // of it.
    if (!updateCompletions_.empty()) queue_->async(guard([this] { completeNextUpdate(); }));
}

void CardList::presentOffscreenAnimated(Animated, Task completion) {
    stackView_.setOnScreen(false);
    reloadPasses();
    if (completion) queue_->async(std::move(completion));
}

void CardList::presentInitialState() { stackView_.isOnScreen() ? returnToStack() : stackView_.setOnScreen(true); }

void CardList::encodeRestorableState(Dictionary& coder) const {
    if (const WalletPass* pass = stackView_.modalGroupFrontmostPass()) coder[frontPassStateKey] = pass->uniqueID;
}

void CardList::decodeRestorableState(const Dictionary& coder) {
    // A saved pass that has gone since ends at the stack, through tellOfUnknown().
    presentPassWithUniqueID(coder.at(frontPassStateKey).to<std::string>(), Animated::no);
}

void CardList::returnToStack() {
    dismissPresentedVCsWithRequirements(everyPresentedScreen, Animated::no);
    stackView_.showStack();
}

void CardList::tellOfUnknown(const char* what, const Text& identifier) {
    wallet_log.notice("There is no %{public}s %@", what, identifier.value_or(""));
    returnToStack();
}

// A shortcut does not wait for an update of the passes, and a payment pass's balance may have moved.
const WalletPass* CardList::bringToFront(const Text& uniqueID) {
    const auto pass = WalletPassLibrary::sharedInstance()->passWithUniqueID(uniqueID.value_or(""));
    if (!pass) return tellOfUnknown("pass", uniqueID), nullptr;
    dismissPresentedVCsWithRequirements(everyPresentedScreen, Animated::no);
    stackView_.showPass(*pass);
    // Points at the front controller's own copy, as the local pass ends with this call. It holds
    // until the front is replaced or given another pass.
    return stackView_.modalGroupFrontmostPass();
}

const WalletPass* CardList::bringToFront(WalletPass::Kind kind, const char* what) {
    const WalletPass* pass = groups_.firstPassOfKind(kind);
    return pass ? bringToFront(pass->uniqueID) : (tellOfUnknown(what, {}), nullptr);
}

void CardList::presentPassWithUniqueID(const Text& uniqueID, Animated animated) {
    const WalletPass* inFront = stackView_.modalGroupFrontmostPass();
    // A missing identifier is unequal to any string, so it goes on to bringToFront() and ends at
    // the stack.
    if (animated == Animated::yes || !inFront || inFront->uniqueID != uniqueID) bringToFront(uniqueID);
}

void CardList::presentPassWithUniqueID(const std::string& uniqueID, const WalletPassPresentationContext& context) {
    if (bringToFront(uniqueID) && context.persistentCardEmulation) stackView_.front()->offerPersistentCardEmulation();
}

void CardList::presentPeerPaymentPassAnimated(Animated) { bringToFront(WalletPass::Kind::peer, "peer-payment pass"); }

void CardList::presentCreditPassAnimated(Animated, std::function<void(bool, Text)> completion) {
    const WalletPass* pass = bringToFront(WalletPass::Kind::credit, "credit pass");
    // The identifier is copied now, since the pointer may be stale when the task runs. Without a
    // credit pass the completion gets true and no identifier; with one, false and its identifier.
    if (completion)
        queue_->async(
            [completion, uniqueID = pass ? Text(pass->uniqueID) : Text()] { completion(!uniqueID, uniqueID); });
}

void CardList::presentPassDetailsWithUniqueID(const std::string& uniqueID, Animated animated) {
    if (const WalletPass* pass = bringToFront(uniqueID))
        replacePresented(std::make_shared<WalletPassDetailsViewController>(*pass), animated);
}

void CardList::presentTransactionDetailsForTransactionWithIdentifier(const std::string& identifier) {
    presentTransaction(WalletStore().transactionWithIdentifier(identifier), identifier);
}

void CardList::presentTransactionDetailsForTransactionWithServiceIdentifier(const std::string& identifier) {
    presentTransaction(WalletStore().transactionWithServiceIdentifier(identifier), identifier);
}

// Two lookups can fail: the transaction's and its pass's. Both end at the stack with a log line.
void CardList::presentTransaction(const Result<WalletPaymentTransaction>& transaction, const std::string& identifier) {
    if (!transaction) return tellOfUnknown("transaction", identifier);
    if (const WalletPass* pass = bringToFront(transaction->passUniqueID))
        replacePresented(std::make_shared<WalletTransactionDetailsViewController>(*transaction, *pass));
}

void CardList::presentPaymentSetupInMode(const WalletPaymentSetupRequest& request) {
    replacePresented(WalletPaymentSetupNavigationController::make(request, catalog_.products()));
}

void CardList::presentPlain(const std::string& name, const Arguments& arguments, Animated animated) {
    replacePresented(std::make_shared<WalletPlainScreen>(name, arguments), animated);
}

void CardList::presentPlainForPass(const std::string& name, const std::string& uniqueID, Arguments arguments,
                                   Animated animated) {
    const WalletPass* pass = bringToFront(uniqueID);
    if (!pass) return;
    arguments.insert(arguments.begin(), {"LABEL_CARD", WalletNameOfPass(*pass)});
    presentPlain(name, arguments, animated);
}

void CardList::presentPlainFlow(const std::string& name, const Arguments& arguments) {
    const auto screen = std::make_shared<WalletPlainScreen>(name, arguments);
    screen->disablesAutomaticDismissal = true;
    replacePresented(screen);
}

// With the payment pass that is in front, else with the first.
void CardList::forcePayment() {
    const auto pays = [](const WalletPass* pass) { return pass && pass->type() == WalletPass::Type::payment; };
    const WalletPass* pass = stackView_.modalGroupFrontmostPass();
    // Payment passes lead the list, so its first entry tells whether there is one. In an empty
    // list data() must not be dereferenced, so empty() is tested before pays() reads the pass.
    if (!pays(pass)) pass = groups_.passes()->data();
    if (groups_.passes()->empty() || !pays(pass)) return presentPlain("NO_CARD", {});
    presentPlain("PAYMENT", {{"LABEL_CARD", WalletNameOfPass(*pass)}});
}

void CardList::addLoyaltyPassWithIdentifier(const std::string& identifier) {
    presentPlain("LOYALTY", {{"LABEL_IDENTIFIER", identifier}});
}

void CardList::presentPassWithUpdateUserNotificationIdentifier(const std::string& identifier) {
    presentPlain("PASS_UPDATE", {{"LABEL_IDENTIFIER", identifier}});
}

void CardList::presentActionViewControllerWithUniqueID(const std::string& uniqueID,
                                                       WalletPaymentPassActionType actionType) {
    presentPlainForPass(actionType == WalletPaymentPassActionType::addValue ? "ADD_VALUE" : "RENEW", uniqueID, {});
}

void CardList::presentExpressUpgradeDetailForPassUniqueID(const std::string& uniqueID, const Text& marketIdentifier,
                                                          Animated animated) {
    presentPlainForPass("EXPRESS", uniqueID, {{"LABEL_MARKET", marketIdentifier}}, animated);
}

void CardList::presentAutomaticPresentationControllerForPassWithUniqueID(const std::string& uniqueID) {
    presentPlainForPass("AUTOMATIC", uniqueID, {});
}

void CardList::presentPeerPaymentTopUp() { presentPlain("TOP_UP", {}); }

void CardList::presentPeerPaymentTermsAcceptance() { presentPlainFlow("TERMS", {}); }

void CardList::presentPeerPaymentSetupWithCurrencyAmount(const std::optional<WalletCurrencyAmount>& amount,
                                                         std::uint64_t flowState, const Text& senderAddress) {
    // A missing amount or sender is passed on as an empty optional under its label, not left out.
    presentPlainFlow("PEER_SETUP", {{"LABEL_AMOUNT", amount ? Text(formattedStringValue(*amount)) : Text()},
                                    {"LABEL_FLOW_STATE", std::to_string(flowState)},
                                    {"LABEL_SENDER", senderAddress}});
}

void CardList::presentAccountServiceSchedulePayment(const std::string& uniqueID) {
    presentPlainForPass("SCHEDULE", uniqueID, {});
}

void CardList::presentAccountServicePaymentWithReferenceIdentifier(const Text& referenceIdentifier,
                                                                   const std::string& uniqueID) {
    presentPlainForPass("BILL", uniqueID, {{"LABEL_REFERENCE", referenceIdentifier}});
}

void CardList::presentPassDetailsAssociatedWithVirtualCardID(const std::string& virtualCardID, Animated animated) {
    // No pass is looked up by this identifier, so the front stays as it was under the screen.
    presentPlain("VIRTUAL_CARD", {{"LABEL_IDENTIFIER", virtualCardID}}, animated);
}

void CardList::presentSpendingSummaryForPassUniqueIdentifier(const std::string& uniqueID, std::int64_t type,
                                                             std::int64_t unit, Animated animated) {
    presentPlainForPass("SPENDING", uniqueID,
                        {{"LABEL_TYPE", std::to_string(type)}, {"LABEL_UNIT", std::to_string(unit)}}, animated);
}

void CardList::presentBalanceDetailsForPassUniqueIdentifier(const std::string& uniqueID, Animated animated) {
    presentPlainForPass("BALANCE", uniqueID, {}, animated);
}

void CardList::presentGlintbackForPassUniqueIdentifier(const std::string& uniqueID, const WalletDateComponents& date,
                                                       Animated animated) {
    // Zero-padded: month 3 and day 7 come out as 03 and 07.
    presentPlainForPass("GLINTBACK", uniqueID,
                        {{"LABEL_DATE", formatText("%04d-%02d-%02d", date.year, date.month, date.day)}}, animated);
}

void CardList::presentDiscoveryArticleForItemWithIdentifier(const std::string& identifier,
                                                            const Text& referrerIdentifier, Animated animated) {
    presentPlain("DISCOVERY", {{"LABEL_IDENTIFIER", identifier}, {"LABEL_REFERRER", referrerIdentifier}}, animated);
}
