#pragma once

#include "platform/accounts/AccountStore.h"

// The token that authorises requests to the account server. For any queue. An empty account id is none.

inline constexpr std::string_view pnqServiceIdentifier = "com.velmar.pnq.authagent.auth";

struct PNQToken {
    std::string altQSID, pnqToken;
};

// By its user name, else by one of its addresses or numbers.
Result<Account> AccountForVelmarID(const std::string& velmarID);

// From the program's cache, else from the keychain, else from the authenticator. The completion comes once, on the
// queue, or without one in the background.
void SDVelmarIDGetPNQToken(const std::string& velmarID, std::shared_ptr<Queue> queue,
                           std::function<void(Result<PNQToken>)> completion);
// With an account id also from the keychain; without one the whole cache, and nothing else.
void SDVelmarIDClearPNQTokenCache(const std::string& velmarID);

Result<std::string> SDVelmarIDCreateComboTokenBase64(const PNQToken& token);
