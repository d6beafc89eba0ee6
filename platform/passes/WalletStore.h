#pragma once

#include "platform/passes/WalletPass.h"
#include "platform/passes/WalletPaymentTransaction.h"
#include "platform/queues/Device.h"

namespace sql {
class Database;
}

// A notify name, posted when a transaction or an answer was stored, and with it perhaps a new balance.
inline constexpr const char* walletTransactionsChangedName = "com.velmar.wallet.transactionsChanged";

// The payment passes with their balances, the transactions and the answers: Library/Wallet/Payments.sqlite, which
// several programs use at once. Each change is whole or absent, and is announced by its notify name. Cheap to make, and
// for any queue; each call goes to the disk. What is not there is POSIX 2.
class WalletStore {
public:
    using Transactions = Result<std::vector<WalletPaymentTransaction>>;

    explicit WalletStore(Device& device = Device::current());

    // A credit pass gets the card account, and keeps no balance. There is one peer pass at most.
    Result<WalletPass> addPass(std::string name, WalletPass::Kind kind, std::string_view balance = "0") const;
    Result<std::vector<WalletPass>> passes() const;              // the oldest first
    Result<void> removePass(const std::string& uniqueID) const;  // with its transactions

    // Moves the pass's balance, unless the transaction was declined or refunded, or is in another currency.
    Result<void> addTransaction(const WalletPaymentTransaction& transaction) const;
    Result<WalletPaymentTransaction> transactionWithIdentifier(const std::string& identifier) const;
    Result<WalletPaymentTransaction> transactionWithServiceIdentifier(const std::string& identifier) const;
    Transactions transactionsOfPass(const std::string& uniqueID, std::int64_t countMax = -1) const;  // the newest first

    // Only to a question that the transaction has, and only an answer that it allows. It replaces an earlier one.
    Result<void> storeAnswer(const std::string& identifier, std::uint64_t questionType,
                             const std::string& answer) const;

private:
    using Work = std::function<Result<void>(sql::Database&)>;

    Result<void> read(const Work& work) const;  // without a file it does nothing
    Result<void> write(const char* announcement, const Work& work) const;
    Transactions transactionsWhere(const std::string& clause, const Array& arguments) const;

    Device& device_;
    const Path file_;
};
