#pragma once

#include "platform/accounts/AccountStore.h"
#include "platform/crypto/Certificate.h"
#include "vuvidir/SFVelmarID.h"

// The identity's certificates from that index on (0 is its own), without the anchor.
CertificateChain SDCertificateChainForIdentity(const SigningIdentity& identity, std::size_t startIndex);

std::optional<Account> SDPrimaryVelmarAccount(const AccountStore& store);

std::string_view SFVelmarIDAccountStateToString(SFVelmarIDAccountState state);  // "?" for a number that is no state
