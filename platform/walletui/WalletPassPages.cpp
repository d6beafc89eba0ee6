/*
 * Fills the wallet's pass pages: the front, the payment dashboard, the details and one
 * transaction. Each page copies the pass or transaction that it is given and turns it into labels
 * and rows. The front can be given a fresh pass through setPass(), and the transaction page reads
 * its transaction again from the store when a change is posted. An answer to a fraud question goes
 * to the payment service, whose reply is taken to the main queue; until then the visible sending
 * label blocks a second answer and a refresh.
 */
#include "platform/walletui/WalletPassPages.h"

#include <algorithm>

#include "platform/launch/NotifyName.h"
#include "platform/passes/WalletConstants.h"
#include "platform/passes/WalletLog.h"
#include "platform/passes/WalletPassLibrary.h"
#include "platform/passes/WalletStore.h"
#include "platform/queues/Program.h"
#include "platform/ui/AlertController.h"
#include "platform/walletui/WalletFormats.h"

namespace {

using Question = WalletPaymentTransactionQuestion;

constexpr std::size_t frontFieldsMax = 4, detailFieldsMax = 100;
constexpr std::int64_t latestTransactionsMax = 20;

// The balance comes on top of countMax: six fields with a limit of 4 give four field rows and, if
// the balance can be formatted, a fifth. min() keeps first() within the span when there are fewer
// fields.
std::vector<WalletRow> rowsOfFields(const WalletPass& pass, std::size_t countMax) {
    std::vector<WalletRow> rows;
    for (const WalletPass::Field& field : std::span(pass.fields).first(std::min(countMax, pass.fields.size())))
        rows.push_back(WalletRow::ofValue(field.label, field.value));
    if (const auto balance = WalletFormattedCurrencyStringFromNumber(pass.balance, pass.currencyCode))
        rows.push_back(WalletRow::ofValue(WalletLocalizedString("LABEL_BALANCE"), *balance));
    return rows;
}

std::string headlineOf(const WalletPaymentTransaction& transaction, const WalletPass& pass) {
    return WalletTransactionSubtitle(transaction, pass.shouldSuppressNoChargeAmount())
        .value_or(WalletLocalizedString("TRANSACTION"));
}

// Finds the first fraud question without an answer, or end(); callers must compare with end()
// before they use it.
auto openQuestion(auto& questions) {
    return std::ranges::find_if(questions, [](const Question& question) {
        return Question::isAboutFraud(question.type) && question.answer.empty();
    });
}

std::string answerText(const std::string& answer) {
    if (answer == WalletPaymentTransactionAnswerYes) return WalletLocalizedString("ANSWER_YES");
    if (answer == WalletPaymentTransactionAnswerNo) return WalletLocalizedString("ANSWER_NO");
    // An answer other than yes or no is shown as it was given.
    return answer.empty() ? WalletLocalizedString("ANSWER_NONE") : answer;
}

}  // namespace

WalletPassFrontViewController::WalletPassFrontViewController(WalletPass pass, Task showStack)
    : WalletViewController("Pass") {
    page.on("handleStackButton", std::move(showStack));
    // The tap copies pass_ as it is then, so the details follow an earlier setPass().
    page.on("handleDetailsButton", [this] {
        presentViewController(std::make_shared<WalletPassDetailsViewController>(pass_), ui::Animated::yes);
    });
    page.on("handleReadyButton", [this] {
        wallet_log.notice("Pass %@ is kept ready for a reader", pass_.uniqueID);
        page.outlet("readyButton").setHidden(true);
        setText("readyLabel", WalletLocalizedString("PASS_IS_READY"));
    });
    // During construction a call cannot reach an override in a derived class, so this names its
    // own version. The dashboard's constructor calls its own setPass() once the base is built,
    // which adds the transactions.
    WalletPassFrontViewController::setPass(std::move(pass));
}

void WalletPassFrontViewController::setPass(WalletPass pass) {
    pass_ = std::move(pass);
    setText("titleLabel", WalletNameOfPass(pass_));
    setText("organizationLabel", WalletPlainText(pass_.organization));
    ui::ImageView(page, "imageView").setImage(WalletImageOfPass(pass_));
    fieldRows_.set(rowsOfFields(pass_, frontFieldsMax));
}

void WalletPassFrontViewController::offerPersistentCardEmulation() const {
    page.outlet("readyButton").setHidden(false);
    setText("readyLabel", WalletLocalizedString("PASS_READY_INFO"));
}

WalletNavigationDashboardPassViewController::WalletNavigationDashboardPassViewController(WalletPass pass,
                                                                                         Task showStack)
    : WalletPassFrontViewController(pass, std::move(showStack)) {
    setPass(std::move(pass));
}

void WalletNavigationDashboardPassViewController::setPass(WalletPass fresh) {
    WalletPassFrontViewController::setPass(std::move(fresh));
    const auto transactions = WalletStore().transactionsOfPass(pass().uniqueID, latestTransactionsMax);
    // The front already shows the fresh pass here, and the transaction rows from before stay.
    if (!transactions) return payment_log.error("The transactions cannot be read: %{public}@", transactions.error());
    std::vector<WalletRow> rows;
    for (const WalletPaymentTransaction& transaction : *transactions) {
        const auto amount = formattedBalanceAdjustmentAmount(transaction);
        // Holds a copy of the transaction, since the list it comes from ends with this method;
        // pass() is read at the tap.
        const auto showDetails = [this, transaction] {
            presentViewController(std::make_shared<WalletTransactionDetailsViewController>(transaction, pass()),
                                  ui::Animated::yes);
        };
        rows.push_back({headlineOf(transaction, pass()),
                        (amount ? *amount + " · " : "") + WalletLongDateAndShortTime(transaction.transactionDate),
                        {},
                        showDetails});
    }
    transactionRows_.set(std::move(rows));
}

WalletPassDetailsViewController::WalletPassDetailsViewController(WalletPass pass)
    : WalletViewController("PassDetails"), pass_(std::move(pass)) {
    page.on("handleRemoveButton", [this] { confirmRemoval(); });
    std::vector<WalletRow> rows{{WalletNameOfPass(pass_), WalletKindOfPass(pass_)}};
    if (!pass_.organization.empty())
        rows.push_back(WalletRow::ofValue(WalletLocalizedString("LABEL_ISSUER"), pass_.organization));
    std::ranges::move(rowsOfFields(pass_, detailFieldsMax), std::back_inserter(rows));
    rows_.set(std::move(rows));
}

void WalletPassDetailsViewController::confirmRemoval() {
    const Task remove = guard([this] {
        const Error error = WalletPassLibrary::sharedInstance()->removePass(pass_).error();
        // A pass whose file is already missing counts as removed, so the page closes as after a
        // success. Other errors keep it open with a message.
        if (!error || error.is(posix::domain, posix::noSuchFile)) return goBack();
        wallet_log.error("Pass %@ was not removed: %{public}@", pass_.uniqueID, error);
        setText("failureLabel", WalletLocalizedString("REMOVE_FAILED"));
    });
    using Style = ui::AlertAction::Style;
    presentViewController(ui::makeAlert(WalletLocalizedString("REMOVE_TITLE"), WalletNameOfPass(pass_),
                                        {{WalletLocalizedString("CANCEL"), [] {}, Style::cancel, /*preferred=*/true},
                                         {WalletLocalizedString("REMOVE_CONFIRM"), remove, Style::destructive}}),
                          ui::Animated::yes);
}

WalletTransactionDetailsViewController::WalletTransactionDetailsViewController(WalletPaymentTransaction transaction,
                                                                               WalletPass pass)
    : WalletViewController("Transaction"),
      transaction_(std::move(transaction)),
      pass_(std::move(pass)),
      notifications_(WalletAppBundleIdentifier, Program::current().mainQueue),
      changes_(NotifyName(walletTransactionsChangedName).observe(Program::current().mainQueue, [this] {
          followTransaction();
      })) {
    setText("titleLabel",
            formattedBalanceAdjustmentAmount(transaction_).value_or(WalletLocalizedString("TRANSACTION")));
    setText("subtitleLabel",
            WalletTransactionSubtitle(transaction_, pass_.shouldSuppressNoChargeAmount()).value_or(""));
    setText("descriptionLabel", WalletTransactionDescription(transaction_).value_or(""));
    page.on("handleYesButton", [this] { submit(WalletPaymentTransactionAnswerYes); });
    page.on("handleNoButton", [this] { submit(WalletPaymentTransactionAnswerNo); });
    showRows();
    offerAnswers();
}

// The question may also be answered in the payment's notification.
void WalletTransactionDetailsViewController::followTransaction() {
    // While an answer is being sent the page keeps its state, as offerAnswers() would otherwise
    // set the button titles again. The reply handler hides the label and then calls this itself.
    if (!sendingLabel_.hidden()) return;
    // If the read fails, the transaction from before is shown again.
    if (auto fresh = WalletStore().transactionWithIdentifier(transaction_.identifier)) transaction_ = *std::move(fresh);
    showRows();
    offerAnswers();
}

void WalletTransactionDetailsViewController::showRows() {
    std::vector<WalletRow> rows{WalletRow::ofValue(WalletLocalizedString("LABEL_CARD"), WalletNameOfPass(pass_)),
                                WalletRow::ofValue(WalletLocalizedString("LABEL_DATE"),
                                                   WalletLongDateAndShortTime(transaction_.transactionDate))};
    if (!transaction_.merchantPlace.postalAddress.empty())
        rows.push_back(
            WalletRow::ofValue(WalletLocalizedString("LABEL_PLACE"), transaction_.merchantPlace.postalAddress));
    // Answered fraud questions get a row as well as the open one; questions of other types are
    // left out.
    for (const Question& question : transaction_.questions)
        if (Question::isAboutFraud(question.type))
            rows.push_back(WalletRow::ofValue(WalletLocalizedString("LABEL_QUESTION"), answerText(question.answer)));
    rows_.set(std::move(rows));
}

void WalletTransactionDetailsViewController::offerAnswers() const {
    const auto question = openQuestion(transaction_.questions);
    const auto offer = [&](const char* outlet, const char* answer, const char* title) {
        // The comparison with end() comes first, as there may be no open question to read. If yes
        // alone is among the allowed answers, the yes button gets its title and the no button an
        // empty text.
        const bool allowed = question != transaction_.questions.end() &&
                             std::ranges::count(question->allowedAnswers, std::string(answer));
        setText(outlet, allowed ? WalletLocalizedFeatureString(title, WalletFeature::card) : "");
    };
    offer("yesButton", WalletPaymentTransactionAnswerYes, "PAYMENT_TRANSACTION_FRAUD_ANSWER_IS_OK");
    offer("noButton", WalletPaymentTransactionAnswerNo, "PAYMENT_TRANSACTION_FRAUD_ANSWER_REPORT");
}

void WalletTransactionDetailsViewController::submit(const std::string& answer) {
    const auto question = openQuestion(transaction_.questions);
    // Stops when no question is open, for instance when the notification was answered first, or
    // when another answer is still on its way.
    if (question == transaction_.questions.end() || !sendingLabel_.hidden()) return;
    for (const char* button : {"yesButton", "noButton"}) page.outlet(button).setHidden(true);
    setText("failureLabel", "");
    sendingLabel_.setHidden(false);

    const auto answered = guard([this](const Error& error) {
        // Must come before followTransaction(), which returns at once while this label is visible.
        sendingLabel_.setHidden(true);
        if (error) payment_log.error("The bank has not taken the answer: %{public}@", error);
        if (error) setText("failureLabel", WalletLocalizedString("ANSWER_FAILED"));
        // The notification goes by the transaction's identifier, and its question is settled once
        // the answer is taken.
        if (!error) notifications_.removeNotificationsWithIdentifiers({transaction_.identifier});
        followTransaction();
    });
    // question points into transaction_.questions, which followTransaction() may replace later, so
    // its type is read here and the reply handler does not keep it.
    WalletPaymentService().submitTransactionAnswerForTransaction(
        transaction_.identifier, question->type, answer,
        [queue = Program::current().mainQueue, answered](const Error& error) {
            // The labels and transaction_ are used on the main queue, so the reply is posted there
            // with its own copy of the error.
            queue->async(std::bind_front(answered, error));
        });
}
