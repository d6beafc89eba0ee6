#pragma once

#include "platform/accounts/AccountServerBag.h"
#include "platform/accounts/AccountStore.h"

// Signing in and out, and the tokens with which an account uses a service. Signing in trades the password for the
// account's own token, which gets the tokens of services from then on. Both kinds lie in the keychain, under the user
// name; the password is not kept.

inline constexpr std::string_view authenticationErrorDomain = "Authentication";
namespace authenticationError {
enum Code { userCancelled = -7003, refused = -7006, noServer = -7010, badAnswer = -7011 };
}

struct AuthenticationContext {
    std::string username, altQSID;
    std::string serviceIdentifier;
    bool silent = false;  // the user must not be asked
};

struct AuthenticationResults {
    std::string altQSID;
    Dictionary tokens;  // by service
};

// Gets a service's token and stores it. For any queue; the completion may come on any.
class AccountAuthenticator {
public:
    using Completion = std::function<void(Result<AuthenticationResults>)>;

    // The one published in the Program; else one that asks the account server, and never the user.
    static std::shared_ptr<AccountAuthenticator> current();

    virtual ~AccountAuthenticator() = default;
    virtual void authenticate(const AuthenticationContext& context, Completion completion) = 0;
    virtual bool firstRunSetupIsDue() const { return false; }
};

// The value of the header "Authorization" that speaks for the account. Nothing: it has to be signed in again.
std::optional<std::string> accountAuthorization(const Account& account);

// Makes the account the device's primary one, and the server the device's own. Waits for the server.
Result<void> signInAccount(const std::string& username, std::string_view password,
                           const AccountServerAddress& server = AccountServerBag().server());
// Also removes all that the primary account has in the keychain.
Result<void> signOutAccount();
