#pragma once

#include "platform/crypto/CertificateAuthority.h"

// Whose an account is, and which addresses and numbers the server vouches for.
struct AccountHolder {
    std::string name;
    std::vector<std::string> emails;  // in lower case
    std::vector<std::string> phones;  // "+" and digits
    std::string firstName, lastName;
    std::string qsID, altQSID;

    // The name is its first address or number. Fails for any other text, and for a number without its country's code.
    static Result<AccountHolder> with(const std::string& name, const std::vector<std::string>& emails,
                                      const std::vector<std::string>& phones);

    std::string commonName() const;
    // They begin a month early: a server whose clock is ahead may stay so for years.
    CertificateTerms certificateTerms(Date now) const;
    std::vector<std::string> phoneDigits() const;  // the form in which devices hash numbers
};
