#pragma once

#include <functional>

#include "platform/passes/WalletPaymentTransaction.h"
#include "platform/values/Result.h"

// The transactions, and the way to the bank, whose server the fact `payment-service` plays. For any queue. Completions
// come later, on another queue, also when the service is gone by then.
class WalletPaymentService {
public:
    using Found = std::function<void(Result<WalletPaymentTransaction>)>;  // POSIX 2: there is none

    virtual ~WalletPaymentService() = default;

    virtual void transactionWithTransactionIdentifier(std::string identifier, Found completion);
    // The answer is stored by the time of the completion, and the program is not ended as idle before.
    void submitTransactionAnswerForTransaction(std::string identifier, std::uint64_t questionType, std::string answer,
                                               std::function<void(Error)> completion);
};
