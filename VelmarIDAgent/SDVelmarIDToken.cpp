/*
 * Finds the altQSID and token for an account id, trying the program's cache, then the keychain,
 * then the authenticator. The id is first resolved to an account, so that its user name and its
 * aliases share one cache entry. takeToken() stores what the authenticator delivers, or notes a
 * cancel, after which userHasJustCancelled() holds back new questions for a while. Tokens have no
 * age limit here: one stays in use until it is cleared or replaced.
 */
#include "VelmarIDAgent/SDVelmarIDToken.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/ContactForms.h"
#include "VelmarIDAgent/SDVelmarIDThrottle.h"
#include "platform/accounts/AccountAuthenticator.h"
#include "platform/keychain/Keychain.h"
#include "platform/queues/Program.h"
#include "vuvidir/SFVelmarIDErrors.h"

namespace {

constexpr double quietSecondsAfterCancel = 5;

// By user name; by the account id as given, where it names no account.
class TokenCache {
public:
    static std::shared_ptr<TokenCache> shared() { return Program::current().shared<TokenCache>(); }

    // Gives a copy, so the result stays valid when another thread changes the map after the lock
    // is released.
    std::optional<PNQToken> find(const std::string& name) {
        const std::lock_guard lock(mutex_);
        const auto found = tokens_.find(name);
        return found == tokens_.end() ? std::nullopt : std::optional(found->second);
    }
    void store(const std::string& name, const PNQToken& token) {
        const std::lock_guard lock(mutex_);
        tokens_[name] = token;
    }
    void remove(const std::string& name) {
        const std::lock_guard lock(mutex_);
        tokens_.erase(name);
    }
    void clear() {
        const std::lock_guard lock(mutex_);
        tokens_.clear();
    }

private:
    std::mutex mutex_;
    std::map<std::string, PNQToken> tokens_;
};

// Ignores case, but does not bring phone numbers into a common form: one written with other spaces
// or brackets is no match.
bool hasAlias(const Account& account, const std::string& alias) {
    const auto matches = [wanted = lowerCased(alias)](const std::string& own) { return lowerCased(own) == wanted; };
    return std::ranges::any_of(account.emailAddresses, matches) || std::ranges::any_of(account.phoneNumbers, matches);
}

// The keychain holds just the token, so the altQSID has to come from the account. For an id
// without an account it is empty, and a stored token goes unused. A token from the keychain is not
// copied into the cache, so the next call reads the keychain again.
std::optional<PNQToken> knownToken(const Account& account) {
    if (const auto cached = TokenCache::shared()->find(account.username)) {
        account_log.info("Reusing cached altQSID and pnqtoken for %@", account.username);
        return cached;
    }
    const auto stored = Keychain().token(account.username, pnqServiceIdentifier);
    if (!stored || account.altQSID.empty()) {
        account_log.info("No Account-cached altQSID and pnqtoken for %@", account.username);
        return {};
    }
    account_log.info("Reusing Account-cached altQSID and pnqtoken for %@", account.username);
    return PNQToken{account.altQSID, *stored};
}

bool userHasJustCancelled() {
    const auto cancelled = SDVelmarIDThrottleGetUserCancelDate();
    if (!cancelled) return false;
    const double seconds = toSeconds(Program::current().engine.now() - *cancelled);
    // Exactly five seconds is still too soon.
    if (seconds > quietSecondsAfterCancel) return false;
    account_log.info("Throttling request that's too soon after user cancel (%f)", seconds);
    return true;
}

Result<PNQToken> takeToken(const AuthenticationContext& context, const Result<AuthenticationResults>& results) {
    if (!results) {
        if (results.error().code == authenticationError::userCancelled) {
            // A cancel sets the back-off to a full day at once, where other failures leave it as
            // it is.
            SDVelmarIDThrottleForceMax();
            SDVelmarIDThrottleUpdateUserCancelDate();
        }
        account_log.error("### Request PNQ token for %@ failed: %@", context.username, results.error());
        return results.error();
    }
    // The authenticator may leave out the altQSID; the one known from the account then serves.
    const PNQToken token{results->altQSID.empty() ? context.altQSID : results->altQSID,
                         results->tokens.get(pnqServiceIdentifier, "")};
    // Checked before storing, so the cache never gets a pair with an empty half, which
    // SDVelmarIDCreateComboTokenBase64() would refuse.
    if (token.altQSID.empty() || token.pnqToken.empty()) {
        account_log.error("### authenticateWithContext completion called with AltQSID = %@, token = %d", token.altQSID,
                          token.pnqToken.empty() ? 0 : 1);
        return SFStatusError(velmarIDStatus::incompleteAuthentication);
    }
    // The context carries the resolved user name, the same key that knownToken() looks up.
    TokenCache::shared()->store(context.username, token);
    account_log.info("AltQSID for %@: %@", context.username, token.altQSID);
    return token;
}

}  // namespace

// Considers the primary account alone. The user name must match exactly; in another case it can
// still match as an alias. An account found by alias also needs an altQSID, while one found by
// user name is returned without.
Result<Account> AccountForVelmarID(const std::string& velmarID) {
    if (velmarID.empty()) return SFStatusError(kSFStatusParameter);
    const auto account = AccountStore().primaryAccount();
    if (account && account->username == velmarID) {
        account_log.debug("AccountForVelmarID found account %@", velmarID);
        return *account;
    }
    account_log.info("AccountForVelmarID falling back to account aliases");
    if (account && hasAlias(*account, velmarID)) {
        if (!account->altQSID.empty()) return *account;
        account_log.error("### AccountForVelmarID altQSIDForAccount:%@ returned nil", account->username);
    }
    return SFStatusError(velmarIDStatus::accountNotFound);
}

void SDVelmarIDGetPNQToken(const std::string& velmarID, std::shared_ptr<Queue> queue,
                           std::function<void(Result<PNQToken>)> completion) {
    if (!completion) return;
    if (!queue) queue = Program::current().makeQueue("token");
    // Captures by value, because the authenticator may answer after this function has returned.
    // Known tokens and early errors take the same way through the queue, so callers see one
    // behaviour.
    const auto complete = [queue, completion = std::move(completion)](Result<PNQToken> token) {
        queue->async([completion, token = std::move(token)] { completion(token); });
    };
    if (velmarID.empty()) {
        account_log.error("### Request PNQ token for %@ failed: %d", velmarID, kSFStatusParameter);
        return complete(SFStatusError(kSFStatusParameter));
    }
    // An id that names no account goes on as a bare user name. Its altQSID is empty, so the
    // authenticator has to supply one or takeToken() fails.
    const Account account = AccountForVelmarID(velmarID).valueOr({.username = velmarID});
    if (const auto token = knownToken(account)) return complete(*token);
    // Comes after the lookup, so a cancel blocks new questions but not a token that is already
    // there.
    if (userHasJustCancelled()) return complete(SFStatusError(velmarIDStatus::tooSoonAfterUserCancel));

    const auto authenticator = AccountAuthenticator::current();
    const AuthenticationContext context{account.username, account.altQSID, std::string(pnqServiceIdentifier),
                                        authenticator->firstRunSetupIsDue()};
    account_log.info("Asking server for PNQ token for %@", account.username);
    if (context.silent) account_log.info("Requesting silent PNQ token auth because we're in first-run setup");
    // Calls are not joined: two that both find no token each ask the authenticator.
    authenticator->authenticate(context, [context, complete](const Result<AuthenticationResults>& results) {
        complete(takeToken(context, results));
    });
}

void SDVelmarIDClearPNQTokenCache(const std::string& velmarID) {
    if (velmarID.empty()) {
        account_log.info("Removing all PNQ token cache entries");
        return TokenCache::shared()->clear();
    }
    account_log.info("Removing PNQ token cache entry for %@", velmarID);
    TokenCache::shared()->remove(velmarID);
    const auto account = AccountForVelmarID(velmarID);
    // Without an account the keychain is left untouched.
    if (!account) return account_log.error("### Remove PNQ token cache entry failed: %d", account.error().code);

    TokenCache::shared()->remove(account->username);
    account_log.info("Removing Account token cache entry for %@", account->username);
    if (const Error error = Keychain().removeToken(account->username, pnqServiceIdentifier).error())
        account_log.error("### Remove Account token cache entry for %@ failed: %@", account->username, error);
    else
        account_log.info("Saved Account '%@ for token remove", account->username);
}

Result<std::string> SDVelmarIDCreateComboTokenBase64(const PNQToken& token) {
    if (token.altQSID.empty() || token.pnqToken.empty()) return SFStatusError(kSFStatusParameter);
    // For the altQSID "id" and the token "token 1" this encodes "id:token 1".
    return toBase64(asBytes(token.altQSID + ":" + token.pnqToken));
}
