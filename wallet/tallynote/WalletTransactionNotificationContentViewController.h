/*
 * Declares the controller that fills a TransactionCard from a looked-up transaction and sends the
 * user's answer back to the payment service. A notification has to come first, as it sets the
 * identifiers, the question type and the account that the later steps read. The look-up numbers
 * and answeringQuestion_ together decide whether a result that arrives late may still change the
 * card.
 */
#pragma once

#include "platform/passes/WalletPassLibrary.h"
#include "platform/passes/WalletPaymentService.h"
#include "platform/passes/WalletPeerPaymentService.h"
#include "platform/ui/ViewController.h"
#include "platform/usernotes/NotificationExtension.h"
#include "wallet/tallynote/TransactionCard.h"

// Shows the transaction of an opened notification, and submits the user's answer to the bank's question about it. The
// first notification with both identifiers decides which transaction that is. Lives in a shared_ptr, on the main queue.
class WalletTransactionNotificationContentViewController final : public ui::ViewController {
public:
    using Completion = NotificationContentExtension::Completion;

    WalletTransactionNotificationContentViewController(std::shared_ptr<NotificationExtensionContext> context,
                                                       std::shared_ptr<WalletPaymentService> paymentService);

    void didReceiveNotification(const NotificationRequest& notification);
    void didReceiveNotificationResponse(const NotificationResponse& response, Completion completion);

private:
    using Transaction = WalletPaymentTransaction;

    void setupWithTransaction(const Transaction& transaction, const std::optional<WalletPass>& pass);
    void setupBalance(const Transaction& transaction, const std::optional<WalletPass>& pass);
    void offerAnswers(const Transaction& transaction);
    void layOut();
    void takePeerPaymentAccount();
    void handlePeerPaymentAccountChanged();
    std::optional<std::string> peerBalanceText() const;
    void answerTransactionQuestionWithAnswer(const char* answer, std::function<void(bool succeeded)> completion);
    void openTransactionDetails() const;

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<NotificationExtensionContext> context_;
    const std::shared_ptr<WalletPaymentService> paymentService_;
    const std::shared_ptr<WalletPeerPaymentService> peerPaymentService_ = WalletPeerPaymentService::sharedInstance();
    const std::shared_ptr<WalletPassLibrary> passLibrary_ = WalletPassLibrary::sharedInstance();
    const bool isChinaRegion_;
    // Takes the page from the base class, which is built before the members.
    TransactionCard card_{page};
    // True from the submission of an answer until its result has reached the main queue.
    bool answeringQuestion_ = false;
    std::string transactionIdentifier_, passUniqueID_;
    std::optional<WalletPeerPaymentAccount> account_;  // only if the pass is its own
    std::optional<Transaction> transaction_;
    std::uint64_t questionType_ = 0;
    // The numbers of the newest look-up started and of the newest one shown. The second never
    // exceeds the first, and 0 means none yet.
    std::uint64_t lastLookUp_ = 0, shownLookUp_ = 0;
    // The subscriptions are declared after the state that their callbacks use, so it exists before
    // the first callback can run.
    Subscription accountChanges_;
    std::vector<Subscription> screenChanges_;
};
