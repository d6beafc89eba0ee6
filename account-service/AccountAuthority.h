#pragma once

#include "account-service/AccountHolder.h"

class Device;

// The keys of an account server. The root's own key is thrown away once it has signed the issuer. A value.
struct AccountAuthority {
    Certificate anchor;           // what devices are given to trust
    CertificateAuthority issuer;  // of account certificates
    SigningIdentity recordSigner, server;

    static AccountAuthority found(Date now);
    // The one in the keychain of the server's folder, founded at the first call. Its anchor lies in "anchor.pem".
    static Result<AccountAuthority> in(Device& home);

    // Fails when devices whose time is `now` would not trust the server.
    Result<void> check(Date now) const { return verifyChain(server.chain, anchor, now); }

    Bytes validationRecord(const AccountHolder& holder, Date now) const;
};
