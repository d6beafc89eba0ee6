#include "account-service/AccountHolder.h"

#include <algorithm>

#include "platform/values/Text.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr double certificateDays = 365;

// As somebody means what he has pasted, with direction marks around it.
std::string withoutMarks(std::string_view text) { return std::string(trimmed(withoutControlCharacters(text))); }

Result<std::string> internationalNumber(std::string number) {
    std::erase_if(number, [](char letter) { return std::string_view(" -.()").find(letter) != std::string_view::npos; });
    if (number.starts_with('+') && parseNumber<std::uint64_t>(number.substr(1))) return number;
    return posixError(posix::invalidArgument, number + ": a number begins with + and its country code");
}

Result<std::string> emailAddress(std::string_view text) {
    const std::size_t at = text.rfind('@');
    const bool isWhole = at != text.npos && at > 0 && at + 1 < text.size();
    if (isWhole && std::ranges::all_of(text, [](unsigned char letter) { return letter > ' ' && letter != 127; }))
        return lowerAscii(text);
    return posixError(posix::invalidArgument, std::string(text) + " is no e-mail address");
}

}  // namespace

Result<AccountHolder> AccountHolder::with(std::string name, const std::vector<std::string>& emails,
                                          const std::vector<std::string>& phones) {
    AccountHolder holder{withoutMarks(name)};
    if (holder.name.find('@') != std::string::npos) holder.emails.push_back(TRY(emailAddress(holder.name)));
    for (const std::string& text : emails)
        if (const std::string email = TRY(emailAddress(withoutMarks(text))); !std::ranges::count(holder.emails, email))
            holder.emails.push_back(email);
    for (const std::string& phone : phones) holder.phones.push_back(TRY(internationalNumber(withoutMarks(phone))));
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
