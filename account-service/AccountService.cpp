#include "account-service/AccountService.h"

#include <algorithm>

#include "account-service/TermsPage.h"
#include "platform/accounts/AccountTerms.h"
#include "platform/crypto/Digest.h"
#include "platform/values/Text.h"

namespace {

constexpr std::string_view accountService = "com.velmar.krds.account", agentService = "com.velmar.pnq.authagent.auth";
constexpr std::int64_t fetchDelayMilliseconds = 1000, checkIntervalMilliseconds = 7 * 86'400'000;
constexpr int recordVersion = 2, failedCode = -1;
constexpr std::size_t certificateTokenSize = 16, certificatesMax = 100;

std::int64_t milliseconds(Date date) { return static_cast<std::int64_t>(date.since1970 * 1000); }

AccountAnswer refusal(int status, const std::string& message) {
    return {status, {{"responseCode", failedCode}, {"responseMessage", message}}};
}

int statusFor(const Error& error) {
    if (error.is(posix::domain, posix::notSupported)) return httpStatus::notFound;
    return error.is(posix::domain, posix::badMessage) ? httpStatus::badRequest : httpStatus::internalError;
}

std::string reversedHash(const std::string& value) {
    std::u16string units = toUtf16(value);
    std::ranges::reverse(units);
    return toHex(sha256(toUtf8(units)));
}

}  // namespace

AccountService::AccountService(Device& home, AccountAuthority authority)
    : home_(home),
      authority_(std::move(authority)),
      directory_(home),
      certificates_(home.folder / "certificates.plist", WhenDamaged::startAfresh) {}

AccountAnswer AccountService::answerSignIn(const AccountRequest& request, const std::string& networkAddress) {
    auto holder = directory_.named(request.body.get("name", ""));
    if (!holder) return answerTo(holder, request);
    const PasswordTries::Guesser guesser{holder->name, networkAddress};
    if (tries_.mustWait(guesser, home_.engine.now()))
        return refusal(httpStatus::tooManyRequests, "too many wrong passwords");
    const bool isRight = directory_.hasPassword(*holder, request.body.get("password", ""));
    tries_.count(guesser, isRight, home_.engine.now());
    return answerTo(isRight ? holder : std::nullopt, request);
}

AccountAnswer AccountService::answer(const AccountRequest& request) const {
    return answerTo(senderOf(request), request);
}

AccountAnswer AccountService::answerTo(const std::optional<AccountHolder>& sender,
                                       const AccountRequest& request) const {
    if (!sender && !directory_.check()) return refusal(httpStatus::internalError, "the accounts cannot be read");
    if (!sender) return refusal(httpStatus::unauthorized, "not authenticated");
    if (request.name == accountTerms::pageRequest) {
        const std::optional<std::string> page = termsPageFor(request.body);
        return page ? AccountAnswer{.page = *page} : refusal(httpStatus::badRequest, "there are no such terms");
    }
    Result<Dictionary> body = perform(request, *sender);
    if (!body) return refusal(statusFor(body.error()), "the request cannot be served");
    body->merge({{"responseCode", 0}, {"altQsId", sender->altQSID}});
    return {httpStatus::ok, *body};
}

std::optional<AccountHolder> AccountService::senderOf(const AccountRequest& request) const {
    if (request.name == "authenticate") {
        const auto holder = directory_.named(request.body.get("name", ""));
        const bool proved =
            holder && directory_.hasToken(*holder, accountService, request.body.get("accountToken", ""));
        return proved ? holder : std::nullopt;
    }
    if (request.name == accountTerms::pageRequest || request.name == accountTerms::agreeRequest) {
        const std::vector<std::string> words = split(request.headers.find("Authorization").value_or(""), ' ');
        return words.size() == 2 && words[0] == "Basic" ? holderOfToken(words[1], accountService) : std::nullopt;
    }
    return holderOfToken(request.headers.find("X-Velmar-PNQ-Token").value_or(""), agentService);
}

std::optional<AccountHolder> AccountService::holderOfToken(const std::string& base64, std::string_view service) const {
    const Bytes combo = fromBase64(base64).value_or(Bytes());
    const std::vector<std::string> pieces = split(asText(combo), ':');
    if (pieces.size() != 2) return {};
    for (const AccountHolder& holder : directory_.all())
        if (holder.altQSID == pieces[0] && directory_.hasToken(holder, service, pieces[1])) return holder;
    return {};
}

Result<Dictionary> AccountService::perform(const AccountRequest& request, const AccountHolder& sender) const {
    const auto& [name, headers, body] = request;
    if (name == "signIn") return signIn(sender);
    if (name == "authenticate") return authenticate(sender, body.get("service", ""));
    if (name == "createCertificate") return createCertificate(sender, body.get("csr", ""));
    if (name == "fetchCertificate") return fetchCertificate(sender, body.get("certificateToken", ""));
    if (name == "getMyInfo") return getMyInfo(sender, body.get("serialNumber", ""));
    if (name == "findPerson") return findPerson(body);
    if (name == accountTerms::agreeRequest) return Dictionary();
    return posixError(posix::notSupported);
}

Result<Dictionary> AccountService::signIn(const AccountHolder& sender) const {
    const std::string token = TRY(directory_.token(sender, accountService));
    return Dictionary{{"name", sender.name},
                      {"qsId", sender.qsID},
                      {"accountToken", token},
                      {"firstName", sender.firstName},
                      {"validatedEmails", toArray(sender.emails)},
                      {"validatedPhones", toArray(sender.phones)}};
}

Result<Dictionary> AccountService::authenticate(const AccountHolder& sender, const std::string& service) const {
    if (service != agentService) return posixError(posix::notSupported);
    const std::string token = TRY(directory_.token(sender, service));
    return Dictionary{{"tokens", Dictionary{{service, token}}}};
}

Result<Dictionary> AccountService::createCertificate(const AccountHolder& sender,
                                                     const std::string& signingRequest) const {
    const Certificate issued =
        TRY(authority_.issuer.issue(signingRequest, sender.certificateTerms(home_.engine.wallTime())));
    const std::string token = toHex(home_.random.bytes(certificateTokenSize));
    TRY(certificates_.update([&](Dictionary& accounts) {
        Array certificates = accounts.get(sender.altQSID, Array());
        const std::int64_t now = milliseconds(home_.engine.wallTime());
        std::erase_if(certificates, [&](const Value& each) {
            return each.to<Dictionary>().value_or(Dictionary()).get("expiryDate", std::int64_t{0}) < now;
        });
        // A device whose certificate has gone asks for another at its next check.
        if (certificates.size() >= certificatesMax)
            certificates.erase(certificates.begin(), certificates.end() - (certificatesMax - 1));
        certificates.push_back(Dictionary{{"certificateToken", token},
                                          {"certificate", issued.pem()},
                                          {"serialNumber", issued.serialNumber()},
                                          {"expiryDate", milliseconds(issued.notAfter())}});
        accounts[sender.altQSID] = std::move(certificates);
    }));
    return Dictionary{{"certificate", Dictionary{{"certificateToken", token}}}, {"delay", fetchDelayMilliseconds}};
}

Result<Dictionary> AccountService::fetchCertificate(const AccountHolder& sender, const std::string& token) const {
    return Dictionary{{"certificate", TRY(certificateWith(sender, "certificateToken", token))},
                      {"intermediateCaCertificate", authority_.issuer.certificate().pem()}};
}

Result<Dictionary> AccountService::getMyInfo(const AccountHolder& sender, const std::string& serialNumber) const {
    const Bytes record = authority_.validationRecord(sender, home_.engine.wallTime());
    return Dictionary{{"certificate", TRY(certificateWith(sender, "serialNumber", serialNumber))},
                      {"firstName", sender.firstName},
                      {"lastName", sender.lastName},
                      {"validatedEmails", toArray(sender.emails)},
                      {"validatedPhones", toArray(sender.phones)},
                      {"elbon", toBase64(record)},
                      {"serverElbonId", toHex(sha1(record))},
                      {"msUntilNextCheck", checkIntervalMilliseconds},
                      {"version", recordVersion}};
}

Dictionary AccountService::findPerson(const Dictionary& search) const {
    Array matches;
    for (const AccountHolder& holder : directory_.all()) {
        const auto match = [&](std::string_view criterion, const std::vector<std::string>& values) {
            for (const std::string& value : values)
                if (std::ranges::count(textsIn(search.at(criterion)), toHex(sha256(value))) > 0)
                    matches.push_back(Dictionary{{"certCn", holder.commonName()},
                                                 {"altQsId", holder.altQSID},
                                                 {"certStatus", "issued"},
                                                 {"matched", criterion},
                                                 {"value", reversedHash(value)}});
        };
        match("emails", holder.emails);
        match("phones", holder.phones);
        match("phones", holder.phoneDigits());
    }
    return {{"matches", matches}};
}

// One that the server does not know counts as failed, upon which the device asks for a new one.
Result<Dictionary> AccountService::certificateWith(const AccountHolder& holder, std::string_view key,
                                                   const std::string& value) const {
    const Dictionary accounts = TRY(certificates_.load());
    for (const Value& entry : accounts.get(holder.altQSID, Array())) {
        Dictionary certificate = entry.to<Dictionary>().value_or(Dictionary());
        if (certificate.at(key) != Value(value)) continue;
        const bool expired = certificate.get("expiryDate", std::int64_t{0}) < milliseconds(home_.engine.wallTime());
        certificate["status"] = expired ? "expired" : "issued";
        return certificate;
    }
    return Dictionary{{key, value}, {"status", "failed"}};
}
