#pragma once

#include "platform/crypto/CertificateAuthority.h"

// Whose an account is, and which addresses and numbers the server vouches for.
struct AccountHolder {
    std::string name;
    std::vector<std::string> emails;  // in lower case
    std::vector<std::string> phones;  // "+" and digits
    std::string firstName, lastName;
    std::string qsID, altQSID;

    // A name that is an address is the first one. Fails for a number that is not in international form.
    static Result<AccountHolder> with(std::string name, const std::vector<std::string>& emails,
                                      const std::vector<std::string>& phones);

    std::string commonName() const;
    CertificateTerms certificateTerms(Date now) const;
    std::vector<std::string> phoneDigits() const;  // the form in which devices hash numbers
};
