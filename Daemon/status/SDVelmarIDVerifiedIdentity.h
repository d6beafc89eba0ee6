#pragma once

#include <string>

// A peer whose account was established.
struct SDVelmarIDVerifiedIdentity {
    std::string accountIdentifier;  // the common name of its certificate, or what the account server found
    std::string emailOrPhone;       // as it was asked about

    bool operator==(const SDVelmarIDVerifiedIdentity&) const = default;
};
