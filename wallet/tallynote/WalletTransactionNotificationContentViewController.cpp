/*
 * Turns a notification into a filled card and the user's choice into an answer. The notification's
 * identifiers start a look-up at the payment service, whose result returns over the main queue,
 * fills the lines, the balance and the answer buttons, and has them laid out. While an answer is
 * being submitted, look-up results are ignored. Afterwards the notification is dismissed, in some
 * cases with the transaction's details opened first. A change of the peer payment account touches
 * only the balance line, and a change of the screen only the layout.
 */
#include "wallet/tallynote/WalletTransactionNotificationContentViewController.h"

#include <algorithm>

#include "platform/apps/Workspace.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/passes/WalletConstants.h"
#include "platform/passes/WalletLink.h"
#include "platform/passes/WalletLog.h"
#include "platform/plinthos/Display.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "platform/walletui/WalletFormats.h"

namespace {

using Controller = WalletTransactionNotificationContentViewController;
using Question = WalletPaymentTransactionQuestion;

constexpr const char *isOKAction = "isOK", *reportProblemAction = "reportProblem";

// What an opened notification leaves to its extension.
double widthOfSheet() {
    // On a screen 390 wide this gives min(440, 390 - 16) - 32 = 342. From a width of 456 on the
    // sheet stays at 440, which leaves 408.
    constexpr double sheetWidthMax = 440, screenMargin = 8, sheetPadding = 16;
    return std::min(sheetWidthMax, screen::size().width - 2 * screenMargin) - 2 * sheetPadding;
}

// A merchant counts only with both a location and a postal address, while for either station a
// location is enough.
bool transactionHasLocation(const WalletPaymentTransaction& transaction) {
    const WalletPlace& merchant = transaction.merchantPlace;
    return (merchant.location && !merchant.postalAddress.empty()) || transaction.startStation.location ||
           transaction.endStation.location;
}

std::string balanceLine(const std::string& balance) {
    return formatText(WalletLocalizedPeerPaymentString("PEER_PAYMENT_IN_APP_BALANCE_FORMAT"), balance);
}

}  // namespace

Controller::WalletTransactionNotificationContentViewController(std::shared_ptr<NotificationExtensionContext> context,
                                                               std::shared_ptr<WalletPaymentService> paymentService)
    : ViewController(ui::Page("TransactionNotification")),
      queue_(Program::current().mainQueue),
      context_(std::move(context)),
      paymentService_(std::move(paymentService)),
      isChinaRegion_(equalIgnoringCase(WalletCurrentRegion(), "CN")),
      accountChanges_(
          NotificationCenter::current()->observeOn(queue_, WalletPeerPaymentServiceAccountChangedNotification,
                                                   [this](const auto&) { handlePeerPaymentAccountChanged(); })) {
    // Screen size, orientation and text size all enter into the widths and heights of the last
    // layout, so a change of any of them repeats it.
    for (const FactInfo* fact :
         std::initializer_list<const FactInfo*>{&facts::screenSize, &facts::orientation, &facts::textSize})
        screenChanges_.push_back(Facts().observe(*fact, queue_, [this] { layOut(); }));
}

void Controller::didReceiveNotification(const NotificationRequest& notification) {
    const Dictionary& userInfo = notification.content.userInfo;
    const std::string identifier = userInfo.get(WalletUserNotificationTransactionIdentifierContextKey, "");
    const std::string passUniqueID = userInfo.get(WalletUserNotificationPassUniqueIdentifierContextKey, "");
    // Leaves all state untouched, so a notification without both identifiers does not settle which
    // transaction is shown.
    if (identifier.empty() || passUniqueID.empty()) return;
    if (transactionIdentifier_.empty()) transactionIdentifier_ = identifier;
    // A repeated notification for the same transaction goes on from here and looks it up anew.
    if (identifier != transactionIdentifier_) return;

    // Only now: the question of another transaction must not change what an answer is about.
    questionType_ = userInfo.get(WalletUserNotificationQuestionTypeContextKey, std::uint64_t{0});
    passUniqueID_ = passUniqueID;
    // Compares the account with passUniqueID_, so it has to follow the assignment above.
    takePeerPaymentAccount();
    // Look-ups may finish out of order, so each takes a number, and a result older than the one on
    // show is dropped: once 2 is shown, 1 is ignored when it comes late. A failed look-up changes
    // nothing, nor does one that arrives during an answer, which would overwrite the sending text.
    // The pass is fetched now, with the request, and not when the transaction arrives.
    const auto found = guard([this, lookUp = ++lastLookUp_, pass = passLibrary_->passWithUniqueID(passUniqueID)](
                                 const Result<Transaction>& transaction) {
        if (!transaction || answeringQuestion_ || lookUp < shownLookUp_) return;
        shownLookUp_ = lookUp;
        setupWithTransaction(*transaction, pass ? std::optional(*pass) : std::nullopt);
    });
    // The service's callback touches no member itself. It only hands the result to the main queue,
    // where the rest of the state is used.
    paymentService_->transactionWithTransactionIdentifier(identifier, [queue = queue_, found](auto transaction) {
        queue->async(std::bind_front(found, std::move(transaction)));
    });
}

// The account comes in two layers. If the outer one is empty, account_ stays as it was; if the
// inner one is empty, or the account belongs to another pass, account_ is cleared.
void Controller::takePeerPaymentAccount() {
    const auto account = peerPaymentService_->account();
    if (account) account_ = *account && (*account)->associatedPassUniqueID == passUniqueID_ ? *account : std::nullopt;
}

void Controller::setupWithTransaction(const Transaction& transaction, const std::optional<WalletPass>& pass) {
    transaction_ = transaction;
    card_.showsMap = transactionHasLocation(transaction);
    if (card_.showsMap) card_.mapView.setTransaction(transaction);

    // The card may be filled more than once, so a line that might get no text is reset first.
    // Otherwise the text of an earlier look-up would stay on it.
    card_.amount.text.reset();
    if (const auto amount = WalletDecimal::parse(transaction.amount); amount && !amount->isZero()) {
        // The subtotal goes before the full adjustment amount when the transaction has one. An
        // amount that is zero or cannot be parsed gets no line at all.
        const auto subtotal = formattedBalanceAdjustmentSubtotalAmount(transaction);
        card_.amount.text = subtotal ? subtotal : formattedBalanceAdjustmentAmount(transaction);
    }
    card_.cardName.text.reset();
    // The name is left out when it would only repeat the title that the pass has in the
    // notification center.
    if (pass && pass->localizedDescription != pass->notificationCenterTitle())
        card_.cardName.text = WalletPlainText(pass->localizedDescription);

    // Every other status sets the ordinary text color again, as the label may still have the
    // declined one from an earlier look-up.
    const ui::Color declinedColor = isChinaRegion_ ? ui::Color::green : ui::Color::red;
    card_.subtitle.label.setTextColor(transaction.status == Transaction::Status::declined ? declinedColor
                                                                                          : ui::Color::text);
    // Unlike the other lines this one gets a fallback, so it is on the card in any case.
    // setupBalance compares with the same fallback to see whether there was a subtitle.
    card_.subtitle.text =
        WalletTransactionSubtitle(transaction, pass && pass->shouldSuppressNoChargeAmount()).value_or("");
    card_.description.text = WalletTransactionDescription(transaction);
    card_.date.text = WalletLongDateAndShortTime(transaction.transactionDate);
    // Must follow the amount, subtitle and date, which it reads and may replace. The layout comes
    // last, since it writes the texts into the labels.
    setupBalance(transaction, pass);
    offerAnswers(transaction);
    layOut();
}

// The balance of a transit pass is used only for a trip and only without a peer payment account,
// so the two never compete for the line.
void Controller::setupBalance(const Transaction& transaction, const std::optional<WalletPass>& pass) {
    const bool isTransit = transaction.type == Transaction::Type::transit;
    std::optional<std::string> transitBalance;
    if (!account_ && isTransit && pass && pass->kind == WalletPass::Kind::transit)
        transitBalance = WalletFormattedCurrencyStringFromNumber(pass->balance, pass->currencyCode);
    card_.balance.text = transitBalance ? balanceLine(*transitBalance) : peerBalanceText();
    if (!card_.balance.text || !isTransit || card_.amount.text || card_.subtitle.text != "") return;

    // The trip has nothing else to say, so the balance is the news.
    card_.amount.text = transitBalance.value_or("");
    card_.subtitle.text = WalletLocalizedPaymentString("TRANSIT_NOTIFICATION_CURRENT_BALANCE");
    card_.balance.text.reset();
    card_.date.text.reset();
}

std::optional<std::string> Controller::peerBalanceText() const {
    return account_ ? std::optional(balanceLine(formattedStringValue(account_->currentBalance))) : std::nullopt;
}

// Without a matching fraud question the context keeps the actions it has, while a question that
// already has an answer clears them. An allowed answer other than yes or no gets no button. The
// identifiers given here come back in didReceiveNotificationResponse, which turns them into yes
// and no again.
void Controller::offerAnswers(const Transaction& transaction) {
    const auto question = std::ranges::find(transaction.questions, questionType_, &Question::type);
    if (question == transaction.questions.end() || !Question::isAboutFraud(question->type)) return;
    if (!question->answer.empty()) return context_->setNotificationActions({});  // it was answered in the wallet
    const auto title = [](const char* key) { return WalletLocalizedFeatureString(key, WalletFeature::card); };
    std::vector<NotificationAction> actions;
    for (const std::string& answer : question->allowedAnswers) {
        if (answer == WalletPaymentTransactionAnswerYes)
            actions.push_back({.identifier = isOKAction,
                               .title = title("PAYMENT_TRANSACTION_FRAUD_ANSWER_IS_OK"),
                               .authenticationRequired = true});
        if (answer == WalletPaymentTransactionAnswerNo)
            actions.push_back({reportProblemAction, title("PAYMENT_TRANSACTION_FRAUD_ANSWER_REPORT")});
    }
    context_->setNotificationActions(std::move(actions));
}

// A screen change may call this before the first look-up is back. The card then reports 0, and
// neither the preferred height nor the alpha changes, so nothing fades in without content.
void Controller::layOut() {
    const double height = card_.layOut(widthOfSheet());
    if (height <= 0) return;
    context_->setPreferredContentHeight(height);
    ui::animate(ui::cardMotion, [&] { card_.containerView.setAlpha(1); });
}

// Whether a peer balance was on show has to be known before the account is read again, which may
// clear account_. If it was cleared, the balance line leaves the card. The balance of a transit
// pass is never replaced here, because it is shown only without an account.
void Controller::handlePeerPaymentAccountChanged() {
    const bool showedBalance = account_ && card_.balance.text;
    takePeerPaymentAccount();
    if (!showedBalance) return;
    card_.balance.text = peerBalanceText();
    layOut();
}

void Controller::didReceiveNotificationResponse(const NotificationResponse& response, Completion completion) {
    using enum NotificationResponseOption;
    // Responses that are no answer to a fraud question are forwarded. During a submission the
    // notification stays open and a further response is not submitted.
    if (!Question::isAboutFraud(questionType_)) return completion(dismissAndForward);
    if (answeringQuestion_) return completion(stay);
    payment_log.notice("Selected answer %@ for transaction %@", response.actionIdentifier, transactionIdentifier_);

    const bool isOK = response.actionIdentifier == isOKAction;
    if (!isOK && response.actionIdentifier != reportProblemAction) return completion(dismissAndForward);
    answerTransactionQuestionWithAnswer(isOK ? WalletPaymentTransactionAnswerYes : WalletPaymentTransactionAnswerNo,
                                        [this, isOK, completion](bool succeeded) {
                                            // A reported problem opens the details whether or not
                                            // the submission succeeded, an OK only when it failed.
                                            // The notification is dismissed either way.
                                            if (!isOK || !succeeded) openTransactionDetails();
                                            completion(dismiss);
                                        });
}

// The flag goes up before the card changes, so that no look-up result can bring back the old
// description or the buttons. It comes down on the main queue, before the completion runs.
void Controller::answerTransactionQuestionWithAnswer(const char* answer, std::function<void(bool)> completion) {
    answeringQuestion_ = true;
    card_.description.text = WalletLocalizedString("ANSWER_SENDING");
    context_->setNotificationActions({});
    layOut();
    const auto answered = guard([this, completion](bool succeeded) {
        answeringQuestion_ = false;
        completion(succeeded);
    });
    paymentService_->submitTransactionAnswerForTransaction(
        transactionIdentifier_, questionType_, answer, [queue = queue_, answered](const Error& error) {
            payment_log.notice("Answer result with error: %@", error);
            queue->async(std::bind_front(answered, !error));
        });
}

// Before the first successful look-up there is no transaction_, and the URL rests on the
// transaction identifier alone.
void Controller::openTransactionDetails() const {
    const std::string url = WalletTransactionDetailsSensitiveURL(transaction_ ? transaction_->serviceIdentifier : "",
                                                                 transactionIdentifier_);
    Workspace::current()->openURL(url, Workspace::Sensitive::yes, [](const Error& error) {
        if (error) payment_log.error("The transaction was not opened: %{public}@", error);
    });
}
