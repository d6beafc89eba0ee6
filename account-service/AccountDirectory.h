#pragma once

#include "account-service/AccountHolder.h"
#include "platform/queues/Device.h"
#include "platform/settings/SettingsFile.h"

// The accounts in a server's folder, and who may act for them. Of a password only a salted hash is kept. Tokens follow
// from a secret in the keychain, and end when the password is set again. Every call reads the folder, so accounts can
// be added while the server runs.
class AccountDirectory {
public:
    explicit AccountDirectory(Device& home) : home_(home), file_(home.folder / "accounts.plist") {}

    // Fails for a damaged file, which to readers is one without accounts.
    Result<void> check() const;

    // An account of that name keeps its identifiers. Fails when another one has one of the addresses or numbers.
    Result<void> set(const AccountHolder& holder, std::string_view password) const;
    std::vector<AccountHolder> all() const;
    std::optional<AccountHolder> named(std::string_view name) const;

    bool hasPassword(const AccountHolder& holder, std::string_view password) const;
    Result<std::string> token(const AccountHolder& holder, std::string_view service) const;
    bool hasToken(const AccountHolder& holder, std::string_view service, std::string_view token) const;

private:
    Device& home_;
    const SettingsFile file_;
};
