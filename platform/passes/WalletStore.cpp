/*
 * Keeps payment passes, their transactions and the answers to the bank's questions in one SQLite
 * file. Public calls check their input and pass their work to `read` or `write`, which open the
 * file anew and run the work in one transaction. A write that succeeds is then announced to other
 * programs. Adding a transaction also moves the balance of its pass within the same database
 * transaction, so both are decided together.
 */
#include "platform/passes/WalletStore.h"

#include <algorithm>

#include "platform/database/Database.h"
#include "platform/launch/NotifyName.h"
#include "platform/passes/PassLibrary.h"
#include "platform/passes/WalletAccountService.h"
#include "platform/passes/WalletDecimal.h"
#include "platform/values/PropertyList.h"
#include "platform/values/RecordFields.h"

namespace {

// The insertions below name no columns, so their values must follow the column order given here.
// `record` holds the entire transaction; the columns beside it repeat what is searched for.
constexpr sql::Step paymentsSteps[] = {{R"(
    CREATE TABLE passes (id TEXT PRIMARY KEY, kind INTEGER, name TEXT, organization TEXT, balance TEXT, currency TEXT);
    CREATE TABLE transactions (id TEXT PRIMARY KEY, service_id TEXT, pass TEXT, record BLOB);
    CREATE INDEX transactions_by_service ON transactions (service_id);
    CREATE INDEX transactions_by_pass ON transactions (pass);
    CREATE TABLE answers (transaction_id TEXT, question_type INTEGER, answer TEXT, PRIMARY KEY (transaction_id, question_type));
)"}};
constexpr const char *issuerName = "Velmar Bank", *issuerCurrency = "USD";

Error notAnAmount(std::string_view text) {
    return posixError(posix::invalidArgument, "\"" + std::string(text) + "\" is no amount such as 12.50");
}

// Only an adjustment goes either way.
bool isAmountOf(WalletPaymentTransaction::Type type, std::string_view text) {
    // "-3" passes for an adjustment and fails for a purchase; a text that is no number fails for
    // every type.
    const auto amount = WalletDecimal::parse(text);
    return amount && (!amount->isNegative() || type == WalletPaymentTransaction::Type::adjustment);
}

// The clause becomes part of the SQL, so values belong in the arguments. The row's indices follow
// the SELECT, where the kind comes fourth, not the table, where it is second.
Result<std::vector<WalletPass>> readPasses(sql::Database& database, const std::string& clause, const Array& arguments) {
    std::vector<WalletPass> passes;
    TRY(database.run("SELECT id, name, organization, kind, balance, currency FROM passes " + clause, arguments,
                     [&](const sql::Statement& row) -> Result<bool> {
                         passes.push_back({.uniqueID = row.text(0),
                                           .localizedDescription = row.text(1),
                                           .organization = row.text(2),
                                           .kind = static_cast<WalletPass::Kind>(row.integer(3)),
                                           .balance = row.text(4),
                                           .currencyCode = row.text(5)});
                         return true;
                     }));
    return passes;
}

WalletStore::Transactions readTransactions(sql::Database& database, const std::string& clause, const Array& arguments) {
    std::vector<WalletPaymentTransaction> transactions;
    TRY(database.run("SELECT record FROM transactions WHERE " + clause, arguments,
                     [&](const sql::Statement& row) -> Result<bool> {
                         const Dictionary record = TRY(plist::readDictionary(row.bytes(0)));
                         transactions.push_back(recordFields::decode<WalletPaymentTransaction>(record));
                         return true;
                     }));
    // The answers are added once all records are read. A question without a row keeps its empty
    // answer.
    for (WalletPaymentTransaction& transaction : transactions)
        for (WalletPaymentTransactionQuestion& question : transaction.questions)
            TRY(database.findsRow("SELECT answer FROM answers WHERE transaction_id = ? AND question_type = ?",
                                  {transaction.identifier, static_cast<std::int64_t>(question.type)},
                                  [&](const sql::Statement& row) { question.answer = row.text(0); }));
    return transactions;
}

// Turns a list into its first element: an error is passed on, and an empty list becomes "no such
// file" with the given text.
template <class T>
Result<T> onlyOne(Result<std::vector<T>> found, const char* otherwise) {
    if (!found) return found.error();
    if (found->empty()) return posixError(posix::noSuchFile, otherwise);
    return std::move(found->front());
}

// Books a transaction on the balance that the pass had when it was read, so the caller must read
// the pass in the same database transaction.
Result<void> moveBalance(sql::Database& database, const WalletPass& pass, const WalletPaymentTransaction& transaction) {
    using Status = WalletPaymentTransaction::Status;
    const auto balance = WalletDecimal::parse(pass.balance), amount = WalletDecimal::parse(transaction.amount);
    // A pass without a balance, such as a credit card, a transaction without an amount, or one in
    // another currency is no error; it just moves nothing.
    if (!balance || !amount || transaction.currencyCode != pass.currencyCode) return {};
    if (transaction.status == Status::declined || transaction.status == Status::refunded) return {};
    // From 20.00 a purchase of 12.50 leaves 7.50, and a refund of 12.50 makes 32.50.
    const auto left = balance->plus(transaction.bringsMoney() ? *amount : amount->negated());
    if (!left) return posixError(posix::overflow, "the card cannot hold that much");
    // A balance of exactly zero is allowed. The error reaches `write`, which then announces
    // nothing.
    if (left->isNegative()) return posixError(posix::invalidArgument, "the card holds only " + pass.balance);
    return database.run("UPDATE passes SET balance = ? WHERE id = ?", {left->text(), pass.uniqueID});
}

Result<sql::Database> openPayments(const Path& file) {
    return sql::Database::open(file, paymentsSteps, {.readers = sql::Readers::needNoRoom});
}

constexpr const char* noSuchTransaction = "there is no such transaction";

}  // namespace

// Only settles the path; the file is opened by each read or write.
WalletStore::WalletStore(Device& device) : device_(device), file_(device.libraryFolder() / "Wallet/Payments.sqlite") {}

// With no file, or an empty one, the work is not run and the call succeeds. Callers therefore
// start with an empty result, which then means that nothing is stored.
Result<void> WalletStore::read(const Work& work) const {
    // A disk that was full may have left an empty file.
    if (std::error_code absent; file_size(file_, absent) == 0 || absent) return {};
    sql::Database database = TRY(openPayments(file_));
    return database.transaction(sql::Database::Access::read, [&] { return work(database); });
}

Result<void> WalletStore::write(const char* announcement, const Work& work) const {
    sql::Database database = TRY(openPayments(file_));
    TRY(database.transaction(sql::Database::Access::write, [&] { return work(database); }));
    // Announced only after the transaction has succeeded, so that whoever reads the store on
    // hearing it finds the new state.
    NotifyName(announcement).post();
    return {};
}

Result<WalletPass> WalletStore::addPass(std::string name, WalletPass::Kind kind, std::string_view balance) const {
    const auto amount = WalletDecimal::parse(balance);
    // Checked for every kind, so a credit card needs a valid balance too, although it is not kept
    // below.
    if (!amount || amount->isNegative()) return notAnAmount(balance);
    const bool isCredit = kind == WalletPass::Kind::credit;
    // The account comes before the pass: if it cannot be opened, no pass is written.
    if (isCredit) TRY(openCardAccount(device_));
    // The balance is stored in the form that WalletDecimal writes: "12.5" becomes "12.50". A
    // credit card gets an empty one, which keeps moveBalance away from it.
    const WalletPass pass{.uniqueID = device_.random.uuid().text(),
                          .localizedDescription = std::move(name),
                          .organization = isCredit ? issuerName : "",
                          .kind = kind,
                          .balance = isCredit ? "" : amount->text(),
                          .currencyCode = issuerCurrency};
    TRY(write(walletPassesChangedName, [&](sql::Database& database) -> Result<void> {
        const int number = static_cast<int>(kind);
        // There may be one peer pass at most. Looking and inserting share one write transaction,
        // so no other writer comes between them.
        if (kind == WalletPass::Kind::peer && TRY(database.findsRow("SELECT 1 FROM passes WHERE kind = ?", {number})))
            return posixError(posix::exists, "the peer-payment account has its pass already");
        return database.run(
            "INSERT INTO passes VALUES (?, ?, ?, ?, ?, ?)",
            {pass.uniqueID, number, pass.localizedDescription, pass.organization, pass.balance, pass.currencyCode});
    }));
    return pass;
}

Result<std::vector<WalletPass>> WalletStore::passes() const {
    std::vector<WalletPass> found;
    TRY(read([&](sql::Database& database) -> Result<void> {
        // Ordered by row, which is the order in which the passes were added.
        found = TRY(readPasses(database, "ORDER BY rowid", {}));
        return {};
    }));
    return found;
}

Result<void> WalletStore::removePass(const std::string& uniqueID) const {
    return write(walletPassesChangedName, [&](sql::Database& database) -> Result<void> {
        // The answers must go first: they are found through the transactions, which the second
        // statement deletes.
        for (const char* statement :
             {"DELETE FROM answers WHERE transaction_id IN (SELECT id FROM transactions WHERE pass = ?)",
              "DELETE FROM transactions WHERE pass = ?", "DELETE FROM passes WHERE id = ?"})
            TRY(database.run(statement, {uniqueID}));
        return {};
    });
}

Result<void> WalletStore::addTransaction(const WalletPaymentTransaction& transaction) const {
    // Either amount may be empty. Any other text must be an amount that suits the type.
    for (const std::string* amount : {&transaction.amount, &transaction.subtotalAmount})
        if (!amount->empty() && !isAmountOf(transaction.type, *amount)) return notAnAmount(*amount);
    const Bytes record = TRY(plist::write(recordFields::encode(transaction)));
    return write(walletTransactionsChangedName, [&](sql::Database& database) -> Result<void> {
        // Reads the pass inside the write transaction, which proves that it exists and gives the
        // balance to start from.
        const WalletPass pass =
            TRY(onlyOne(readPasses(database, "WHERE id = ?", {transaction.passUniqueID}), "there is no such card"));
        // Asked beforehand to give a clear error; without it the insertion would fail on the
        // primary key. It also keeps the same transaction from being booked twice.
        if (TRY(database.findsRow("SELECT 1 FROM transactions WHERE id = ?", {transaction.identifier})))
            return posixError(posix::exists, "there is a transaction with that identifier already");
        TRY(database.run("INSERT INTO transactions VALUES (?, ?, ?, ?)",
                         {transaction.identifier, transaction.serviceIdentifier, pass.uniqueID, record}));
        // The last step decides the outcome: a card that holds too little makes the entire call
        // fail. Success is announced as a change of transactions, even if the balance has moved.
        return moveBalance(database, pass, transaction);
    });
}

// The clause is put into the SQL as it stands and may carry an order and a limit; values go
// through the arguments.
WalletStore::Transactions WalletStore::transactionsWhere(const std::string& clause, const Array& arguments) const {
    std::vector<WalletPaymentTransaction> found;
    TRY(read([&](sql::Database& database) -> Result<void> {
        found = TRY(readTransactions(database, clause, arguments));
        return {};
    }));
    return found;
}

Result<WalletPaymentTransaction> WalletStore::transactionWithIdentifier(const std::string& identifier) const {
    return onlyOne(transactionsWhere("id = ?", {identifier}), noSuchTransaction);
}

Result<WalletPaymentTransaction> WalletStore::transactionWithServiceIdentifier(const std::string& identifier) const {
    // The bank's identifier is not unique in the table; of several transactions that share it, the
    // one added last is taken.
    return onlyOne(transactionsWhere("service_id = ? ORDER BY rowid DESC LIMIT 1", {identifier}), noSuchTransaction);
}

WalletStore::Transactions WalletStore::transactionsOfPass(const std::string& uniqueID, std::int64_t countMax) const {
    // Newest first by the order of adding, not by the transaction's date. SQLite takes a negative
    // limit as no limit.
    return transactionsWhere("pass = ? ORDER BY rowid DESC LIMIT ?", {uniqueID, countMax});
}

Result<void> WalletStore::storeAnswer(const std::string& identifier, std::uint64_t questionType,
                                      const std::string& answer) const {
    return write(walletTransactionsChangedName, [&](sql::Database& database) -> Result<void> {
        // The question is checked against the stored record in the same transaction that writes
        // the answer.
        const auto transaction = TRY(onlyOne(readTransactions(database, "id = ?", {identifier}), noSuchTransaction));
        const auto question =
            std::ranges::find(transaction.questions, questionType, &WalletPaymentTransactionQuestion::type);
        if (question == transaction.questions.end())
            return posixError(posix::invalidArgument, "the transaction has no such question");
        // An answer must match an allowed one exactly; a question with an empty list accepts none.
        if (!std::ranges::count(question->allowedAnswers, answer))
            return posixError(posix::invalidArgument, "the question does not allow that answer");
        // The key is the transaction with the question's type, so a second answer to the same
        // question replaces the first.
        return database.run("INSERT OR REPLACE INTO answers VALUES (?, ?, ?)",
                            {identifier, static_cast<std::int64_t>(questionType), answer});
    });
}
