/*
 * Serves the payment accounts that lie in a fact as an array of dictionaries. The service caches
 * none: a call decodes a fresh Ledger, and a change puts the ledger's entries back within
 * Facts::update. Calls of the service run and complete on its own queue, while the two issuer
 * functions at the end work directly on the caller's thread. An activation code is kept as a
 * salted hash, and salt and hash stay behind when a card is handed out.
 */
#include "platform/passes/WalletAccountService.h"

#include <algorithm>

#include "platform/crypto/KeyedDigest.h"
#include "platform/passes/PaymentFacts.h"
#include "platform/queues/Program.h"
#include "platform/values/RecordFields.h"

namespace {

// In bytes; the stored salt is their hex text, 32 characters.
constexpr std::size_t codeSaltSize = 16;

struct StoredCard : WalletPhysicalCard {
    std::string salt, codeHash;

    // The key is the salt's hex text as it stands, not the bytes that it encodes. Issuing and
    // activating must both hash this way, or the right code would no longer match.
    std::string hashOf(std::string_view code) const { return toHex(hmacSha256(asBytes(salt), asBytes(code))); }

    static void fields(auto& card, auto field) {
        WalletPhysicalCard::fields(card, field);
        field("salt", card.salt);
        field("codeHash", card.codeHash);
    }
};

struct StoredAccount {
    WalletFeature feature{};
    WalletAccount::State state{};
    std::vector<StoredCard> cards;

    // Copying each StoredCard into a WalletPhysicalCard cuts off its salt and codeHash.
    WalletAccount shown() const { return {feature, state, {cards.begin(), cards.end()}}; }

    // Encoding and decoding share this list. A member that is missing here would be lost at the
    // next change, which writes whole accounts back.
    static void fields(auto& account, auto field) {
        field("feature", account.feature);
        field("state", account.state);
        field("cards", account.cards);
    }
};

// The accounts that are in the fact.
struct Ledger {
    explicit Ledger(const Array& entries = Facts().get(facts::paymentAccounts)) {
        for (const Value& entry : entries)
            if (const Dictionary* fields = entry.as<Dictionary>())
                accounts.push_back(recordFields::decode<StoredAccount>(*fields));
    }

    // The pointer leads into `accounts` and is void once that vector grows, which cardAccount may
    // cause.
    StoredAccount* accountFor(WalletFeature feature) {
        const auto found = std::ranges::find(accounts, feature, &StoredAccount::feature);
        return found == accounts.end() ? nullptr : &*found;
    }

    StoredCard* firstCard(WalletFeature feature, const std::function<bool(const StoredCard&)>& fits) {
        StoredAccount* account = accountFor(feature);
        if (!account) return nullptr;
        const auto found = std::ranges::find_if(account->cards, fits);
        return found == account->cards.end() ? nullptr : &*found;
    }

    StoredAccount& cardAccount() {
        if (StoredAccount* account = accountFor(WalletFeature::card)) return *account;
        return accounts.emplace_back(StoredAccount{WalletFeature::card, WalletAccount::State::valid});
    }

    Array entries() const {
        Array entries;
        for (const StoredAccount& account : accounts) entries.emplace_back(recordFields::encode(account));
        return entries;
    }

    std::vector<StoredAccount> accounts;
};

// The order of the checks decides the answer: a card that is already activated says so even for a
// wrong code, and the issuer's answer counts only once the code is right.
WalletActivationResult activateCard(Ledger& ledger, const std::string& identifier, std::string_view code,
                                    WalletFeature feature) {
    using enum WalletActivationResult;
    using State = WalletPhysicalCard::State;
    StoredCard* card = ledger.firstCard(feature, [&](const StoredCard& each) { return each.identifier == identifier; });
    // Relies on the order of State: issued (1) to replaced (4) go on, while unknown (0) and
    // removed (5) count as no card.
    if (!card || card->state < State::issued || card->state > State::replaced) return noPhysicalCard;
    if (card->state != State::issued) return alreadyActivated;
    if (card->hashOf(code) != card->codeHash) return incorrectActivationCode;
    // Zero is success and falls through. Another answer is cast by its number, so 4 returns
    // noInternetConnection and the card stays issued.
    if (const std::int64_t answer = Facts().get(facts::cardActivationResult)) return WalletActivationResult{answer};
    card->state = State::activated;
    return success;
}

// The names must stand in the order of the enum, whose value is the index: with six card states, 2
// gives "activated" and 6 gives "?".
const char* nameOfState(auto state, std::initializer_list<const char*> names) {
    const auto number = static_cast<std::size_t>(state);
    return number < names.size() ? names.begin()[number] : "?";
}

}  // namespace

const char* WalletPhysicalCardStateToString(WalletPhysicalCard::State state) {
    return nameOfState(state, {"unknown", "issued", "activated", "locked", "replaced", "removed"});
}

const char* WalletAccountStateToString(WalletAccount::State state) {
    return nameOfState(state, {"unknown", "valid", "restricted", "closed"});
}

// The details hold a span over this account's own cards, so they must not outlive the account or a
// change to its vector.
std::optional<WalletAccount::CreditDetails> WalletAccount::creditDetails() const {
    if (feature != WalletFeature::card) return {};
    return CreditDetails{physicalCards};
}

std::shared_ptr<WalletAccountService> WalletAccountService::sharedInstance() {
    return Program::current().shared<WalletAccountService>();
}

WalletAccountService::WalletAccountService() : queue_(Program::current().makeQueue("wallet-accounts")) {}

void WalletAccountService::accountsWithCompletion(std::function<void(std::vector<WalletAccount>)> completion) {
    queue_->async([completion = std::move(completion)] {
        const Ledger ledger;
        std::vector<WalletAccount> accounts;
        for (const StoredAccount& account : ledger.accounts) accounts.push_back(account.shown());
        completion(std::move(accounts));
    });
}

void WalletAccountService::defaultAccountForFeature(WalletFeature feature,
                                                    std::function<void(WalletAccount, Error)> completion) {
    queue_->async([feature, completion = std::move(completion)] {
        Ledger ledger;
        const StoredAccount* account = ledger.accountFor(feature);
        if (!account) return completion({feature}, posixError(posix::noSuchFile, "there is no such account"));
        completion(account->shown(), {});
    });
}

void WalletAccountService::inactivePhysicalCardForFeatureIdentifier(
    WalletFeature feature, std::function<void(std::optional<WalletPhysicalCard>)> completion) {
    queue_->async([feature, completion = std::move(completion)] {
        Ledger ledger;
        const StoredCard* card =
            ledger.firstCard(feature, [](const auto& each) { return each.state == WalletPhysicalCard::State::issued; });
        // No card waits for its code, so the first in any state will do. What remains empty is a
        // missing account or one without cards.
        if (!card) card = ledger.firstCard(feature, [](const auto&) { return true; });
        completion(card ? std::optional<WalletPhysicalCard>(*card) : std::nullopt);
    });
}

void WalletAccountService::activatePhysicalCard(WalletPhysicalCard card, std::string activationCode,
                                                WalletFeature feature,
                                                std::function<void(WalletActivationResult)> completion) {
    // The job runs after this function has returned, so it holds its own copies of the card, the
    // feature and the completion.
    queue_->async([=, code = std::move(activationCode)] {
        WalletActivationResult result{};
        // Finding, checking and changing the card happen inside one update, so the result is
        // judged on the same entries that are then replaced. Without success they stay untouched.
        const auto stored = Facts().update(facts::paymentAccounts, [&](Array& entries) {
            Ledger ledger(entries);
            result = activateCard(ledger, card.identifier, code, feature);
            if (result == WalletActivationResult::success) entries = ledger.entries();
        });
        // A failed update overrides even success, which would report an activation that was not
        // stored.
        completion(stored ? result : WalletActivationResult::unknownError);
    });
}

Result<void> openCardAccount(Device& device) {
    return Facts(device).update(facts::paymentAccounts, [](Array& entries) {
        Ledger ledger(entries);
        // Called for its effect: it appends a valid account without cards if there is none.
        ledger.cardAccount();
        entries = ledger.entries();
    });
}

Result<void> issuePhysicalCard(Device& device, std::string nameOnCard, std::string_view activationCode) {
    StoredCard card{{device.random.uuid().text(), std::move(nameOnCard), WalletPhysicalCard::State::issued},
                    toHex(device.random.bytes(codeSaltSize))};
    // Must follow the salt, which is part of the hash. The code itself does not go into the card.
    card.codeHash = card.hashOf(activationCode);
    return Facts(device).update(facts::paymentAccounts, [&](Array& entries) {
        Ledger ledger(entries);
        ledger.cardAccount().cards.push_back(std::move(card));
        entries = ledger.entries();
    });
}
