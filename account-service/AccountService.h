#pragma once

#include "account-service/AccountAuthority.h"
#include "account-service/AccountDirectory.h"
#include "account-service/PasswordTries.h"
#include "platform/http/HttpMessage.h"

struct AccountRequest {
    std::string name;  // the last piece of its path
    HttpHeaders headers;
    Dictionary body;
};

struct AccountAnswer {
    int status = httpStatus::ok;
    Dictionary body;
    std::string page;  // XML, in place of the body
};

// What the account server answers; docs/inside/services.md lists the requests. Remembers the certificates that it has
// issued in the server's folder. Signing in is slow, and has a queue of its own beside the one for all other requests.
class AccountService {
public:
    AccountService(Device& home, AccountAuthority authority);

    AccountAnswer answerSignIn(const AccountRequest& request, const std::string& networkAddress);
    AccountAnswer answer(const AccountRequest& request) const;

private:
    AccountAnswer answerTo(const std::optional<AccountHolder>& sender, const AccountRequest& request) const;
    std::optional<AccountHolder> senderOf(const AccountRequest& request) const;
    std::optional<AccountHolder> holderOfToken(const std::string& base64, std::string_view service) const;
    Result<Dictionary> perform(const AccountRequest& request, const AccountHolder& sender) const;
    Result<Dictionary> signIn(const AccountHolder& sender) const;
    Result<Dictionary> authenticate(const AccountHolder& sender, const std::string& service) const;
    Result<Dictionary> createCertificate(const AccountHolder& sender, const std::string& signingRequest) const;
    Result<Dictionary> fetchCertificate(const AccountHolder& sender, const std::string& token) const;
    Result<Dictionary> getMyInfo(const AccountHolder& sender, const std::string& serialNumber) const;
    Dictionary findPerson(const Dictionary& search) const;
    Result<Dictionary> certificateWith(const AccountHolder& holder, std::string_view key,
                                       const std::string& value) const;

    Device& home_;
    const AccountAuthority authority_;
    const AccountDirectory directory_;
    const SettingsFile certificates_;  // for each account an array of them, as they are answered
    PasswordTries tries_;
};
