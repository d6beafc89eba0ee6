#include "account-service/AccountHolder.h"

#include <algorithm>

#include "platform/ether/TypedAddress.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr double certificateDays = 365, daysBefore = 30;

}  // namespace

Result<AccountHolder> AccountHolder::with(const std::string& name, const std::vector<std::string>& emails,
                                          const std::vector<std::string>& phones) {
    AccountHolder holder{TRY(ether::accountAddress(name, ""))};
    for (const auto& typed : {std::vector{name}, emails, phones})
        for (const std::string& each : typed) {
            const std::string address = TRY(ether::accountAddress(each, ""));
            auto& known = address.find('@') == address.npos ? holder.phones : holder.emails;
            if (!std::ranges::count(known, address)) known.push_back(address);
        }
    return holder;
}

std::string AccountHolder::commonName() const { return std::string(SFVelmarIDCommonNamePrefix) + altQSID; }

CertificateTerms AccountHolder::certificateTerms(Date now) const {
    CertificateTerms terms = CertificateTerms::lasting(commonName(), now, certificateDays);
    terms.notBefore = now.plusSeconds(-daysBefore * Date::secondsPerDay);
    return terms;
}

std::vector<std::string> AccountHolder::phoneDigits() const {
    std::vector<std::string> digits;
    for (const std::string& phone : phones) digits.push_back(phone.substr(1));
    return digits;
}
