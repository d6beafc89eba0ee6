#include "account-service/AccountHolder.h"

#include <algorithm>

#include "platform/values/Text.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr double certificateDays = 365;

Result<std::string> internationalNumber(std::string number) {
    std::erase_if(number, [](char letter) { return std::string_view(" -.()").find(letter) != std::string_view::npos; });
    if (number.starts_with('+') && parseNumber<std::uint64_t>(number.substr(1))) return number;
    return posixError(posix::invalidArgument, number + ": a number begins with + and its country code");
}

}  // namespace

Result<AccountHolder> AccountHolder::with(std::string name, const std::vector<std::string>& emails,
                                          const std::vector<std::string>& phones) {
    AccountHolder holder{std::move(name)};
    if (holder.name.find('@') != std::string::npos) holder.emails.push_back(lowerAscii(holder.name));
    for (const std::string& email : emails)
        if (std::ranges::count(holder.emails, lowerAscii(email)) == 0) holder.emails.push_back(lowerAscii(email));
    for (const std::string& phone : phones) holder.phones.push_back(TRY(internationalNumber(phone)));
    return holder;
}

std::string AccountHolder::commonName() const { return std::string(SFVelmarIDCommonNamePrefix) + altQSID; }

CertificateTerms AccountHolder::certificateTerms(Date now) const {
    return CertificateTerms::lasting(commonName(), now, certificateDays);
}

std::vector<std::string> AccountHolder::phoneDigits() const {
    std::vector<std::string> digits;
    for (const std::string& phone : phones) digits.push_back(phone.substr(1));
    return digits;
}
