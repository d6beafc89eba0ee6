#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/values/Result.h"

// The passwords of web sites that the user has saved are generic keychain items of this access group: the site is
// their service and the user's name their account.
inline constexpr std::string_view kSavedPasswordsAccessGroup = "com.velmar.saved-passwords";

// Replaces nothing: where that site and user have another password, this one is saved for "USER 2", "USER 3" and so
// on, with the user's real name as its label. Answers for whom it is saved. On any queue of a program.
Result<std::string> savePassword(const std::string& site, const std::string& user, std::string_view password);

// One of them, without its password.
struct SavedPassword {
    std::string site, account;
    std::string user;  // the real name, where the account has a number behind it
    Bytes reference;

    Result<SecureBytes> copyPassword() const;  // needs an unlocked device
};

// Synced ones too, the oldest first.
Result<std::vector<SavedPassword>> savedPasswords();
