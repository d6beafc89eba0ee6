/*
 * Looks transactions up and submits answers to the bank's questions, all on one queue of the
 * program. The work uses copies of the arguments and a store of its own, never the service object,
 * which may therefore be gone before the completion runs.
 */
#include "platform/passes/WalletPaymentService.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/passes/PaymentFacts.h"
#include "platform/passes/WalletLog.h"
#include "platform/passes/WalletStore.h"
#include "platform/queues/Program.h"

namespace {

constexpr Duration slowBankDelay = 3s;

// Shared through the program, so that all service objects put their work on the same queue.
struct PaymentQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("wallet-payments");
};

Queue& paymentQueue() { return *Program::current().shared<PaymentQueue>()->queue; }

}  // namespace

void WalletPaymentService::transactionWithTransactionIdentifier(std::string identifier, Found completion) {
    paymentQueue().async([identifier = std::move(identifier), completion = std::move(completion)] {
        const auto transaction = WalletStore().transactionWithIdentifier(identifier);
        if (!transaction) payment_log.error("No transaction %@: %{public}@", identifier, transaction.error());
        completion(transaction);
    });
}

void WalletPaymentService::submitTransactionAnswerForTransaction(std::string identifier, std::uint64_t questionType,
                                                                 std::string answer,
                                                                 std::function<void(Error)> completion) {
    const std::string bank = Facts().get(facts::paymentService);
    // Begun before the work is queued, so that it also covers the bank's delay. The closure and
    // this function share it by pointer.
    const auto untilDone = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction());
    paymentQueue().after(bank == "slow" ? slowBankDelay : 0s, [=] {
        // A failing bank stores nothing. A slow one stores the answer after 3 s, and any other
        // value of the fact does so without delay.
        completion(bank == "failing" ? posixError(posix::hostDown, "the bank's server does not answer")
                                     : WalletStore().storeAnswer(identifier, questionType, answer).error());
        // Comes after the completion, so that the program is still held while the completion runs.
        untilDone->cancel();
    });
}
