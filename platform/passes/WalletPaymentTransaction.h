/*
 * Describes a payment transaction with its places and the bank's questions, as plain values that
 * are stored as one record. Each stored type lists its members in a static `fields`, which hands
 * every key and member to a visitor; nested types are described by their own lists. WalletStore
 * encodes and decodes whole transactions through these lists, so a key that is renamed no longer
 * matches the records already stored.
 */
#pragma once

#include "platform/values/Value.h"

struct WalletLocation {
    double latitude = 0, longitude = 0;

    // The object's type is left open, so that one list serves a constant object being written as
    // well as one being filled.
    static void fields(auto& location, auto field) {
        field("latitude", location.latitude);
        field("longitude", location.longitude);
    }
};

// A station, or a merchant's entry at the map service.
struct WalletPlace {
    std::string name, postalAddress;
    std::optional<WalletLocation> location;

    static void fields(auto& place, auto field) {
        field("name", place.name);
        field("postalAddress", place.postalAddress);
        field("location", place.location);
    }
};

// What the bank wants to know about a transaction.
struct WalletPaymentTransactionQuestion {
    static constexpr std::uint64_t wasItYou = 1, wasTheAttemptYours = 2;
    // Type 0, the default, and any unknown type are not about fraud.
    static bool isAboutFraud(std::uint64_t type) { return type == wasItYou || type == wasTheAttemptYours; }

    std::uint64_t type = 0;
    std::vector<std::string> allowedAnswers;
    std::string answer;  // empty until one is given; kept apart from the transaction

    // The answer is left out on purpose: it has a table of its own in the store, which fills it in
    // after decoding. An answer can thus change without the record being rewritten.
    static void fields(auto& question, auto field) {
        field("type", question.type);
        field("allowedAnswers", question.allowedAnswers);
    }
};

// One use of a payment pass. Amounts are texts of WalletDecimal, and empty where there is none.
struct WalletPaymentTransaction {
    // The type decides which amounts the store accepts: only an adjustment may be negative.
    enum class Type : std::int64_t { purchase = 0, refund = 1, transit = 2, withdrawal = 5, topUp = 6, adjustment = 7 };
    // Declined and refunded transactions are stored but leave the pass's balance alone; pending
    // and approved ones move it.
    enum class Status : std::int64_t { pending, approved, declined, refunded };
    enum class FundingSource : std::int64_t { unknown, bankAccount, debitCard };
    enum class DeclinedReason : std::int64_t { none, insufficientFunds, suspectedFraud, cardLocked };

    // Gives the direction in which the amount moves the balance: these two add it, all other types
    // subtract it. An adjustment of "-5" therefore raises the balance by 5.
    bool bringsMoney() const { return type == Type::refund || type == Type::topUp; }

    std::string identifier, serviceIdentifier;  // the device's and the bank's
    // Must name a stored payment pass when the transaction is added, or the store refuses it.
    std::string passUniqueID;
    Type type = Type::purchase;
    Status status = Status::approved;
    // Only `amount` moves the balance. The currency must equal the pass's for that.
    std::string amount, subtotalAmount, currencyCode;
    Date transactionDate;
    std::string merchantName, merchantProvidedDescription;
    WalletPlace merchantPlace, startStation, endStation;
    FundingSource secondaryFundingSourceType = FundingSource::unknown;
    DeclinedReason transactionDeclinedReason = DeclinedReason::none;
    std::vector<WalletPaymentTransactionQuestion> questions;

    static void fields(auto& transaction, auto field) {
        field("identifier", transaction.identifier);
        field("serviceIdentifier", transaction.serviceIdentifier);
        field("pass", transaction.passUniqueID);
        field("type", transaction.type);
        field("status", transaction.status);
        field("amount", transaction.amount);
        field("subtotalAmount", transaction.subtotalAmount);
        field("currencyCode", transaction.currencyCode);
        field("date", transaction.transactionDate);
        field("merchant", transaction.merchantName);
        field("description", transaction.merchantProvidedDescription);
        field("place", transaction.merchantPlace);
        field("startStation", transaction.startStation);
        field("endStation", transaction.endStation);
        field("secondaryFundingSourceType", transaction.secondaryFundingSourceType);
        field("declinedReason", transaction.transactionDeclinedReason);
        field("questions", transaction.questions);
    }
};
