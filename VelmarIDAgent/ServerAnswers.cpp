#include "VelmarIDAgent/ServerAnswers.h"

#include <algorithm>
#include <cmath>

#include "Daemon/status/AccountLog.h"
#include "platform/http/HttpMessage.h"
#include "platform/values/Text.h"

namespace {

constexpr std::string_view statusNames[] = {"Unknown", "Issued", "Pending", "Failed", "Revoked", "Expired"};

constexpr double millisecondsPerSecond = 1000;
constexpr double usualDelay = 60, delayMax = 600;
constexpr double usualCertificateLife = 180 * Date::secondsPerDay, certificateLifeMax = 1800 * Date::secondsPerDay;
constexpr double usualCheckInterval = 30 * Date::secondsPerDay;
constexpr std::int64_t usualVersion = 2;

namespace responseCode {
constexpr std::int64_t failed = -1, bug = -22413;
constexpr std::int64_t tokenRefusedFirst = -22412, tokenRefusedLast = -22409, accountRefused = -20209;
}  // namespace responseCode

std::optional<double> secondsAt(const Dictionary& from, std::string_view millisecondsKey) {
    const auto milliseconds = from.find<bool>(millisecondsKey) ? std::nullopt : from.at(millisecondsKey).to<double>();
    return milliseconds ? std::optional(*milliseconds / millisecondsPerSecond) : std::nullopt;
}

std::int64_t delayIn(const Dictionary& answer) {
    const double seconds = std::trunc(secondsAt(answer, "delay").value_or(usualDelay));
    return static_cast<std::int64_t>(seconds < 0 ? usualDelay : std::min(seconds, delayMax));
}

std::optional<Date> expiryIn(const Dictionary& certificate) {
    const double since1970 = secondsAt(certificate, "expiryDate").value_or(0);
    return since1970 > 0 ? std::optional(Date{since1970}) : std::nullopt;
}

std::int64_t statusAt(const Dictionary& from, std::string_view key) {
    const auto name = std::ranges::find_if(
        statusNames, [text = from.get(key, "")](std::string_view known) { return equalIgnoringCase(known, text); });
    return name == std::end(statusNames) ? 0 : name - statusNames;
}

// Copies the value if it is a T; else logs the complaint, if there is one.
template <class T = std::string>
bool take(Dictionary& info, std::string_view infoKey, const Dictionary& from, std::string_view key,
          std::string_view complaint = {}) {
    const T* value = from.find<T>(key);
    if (value) info[infoKey] = *value;
    if (!value && !complaint.empty()) account_log.error(complaint);
    return value != nullptr;
}

Bytes decodeBase64Leniently(std::string text) {
    constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::erase_if(text, [&](char letter) { return alphabet.find(letter) == alphabet.npos; });
    while (text.size() % 4 != 0) text += '=';
    return fromBase64(text).value_or(Bytes());
}

std::int64_t codeOfAnswer(int status, std::int64_t code) {
    if (status == httpStatus::unauthorized) {
        account_log.error("### Status code %d, server error code %d. User authentication required to proceed", status,
                          code);
        return velmarIDStatus::authenticationRequired;
    }
    if (status != httpStatus::ok) {
        account_log.error("### Unhandled server response status code: %d. Server error code: %d", status, code);
        return velmarIDStatus::response;
    }
    const velmarIDStatus::Code mapped = serverErrorToVelmarIDError(code);
    if (mapped == velmarIDStatus::serverBug)
        account_log.error("### Server error %d means server bug. Report to server folks", code);
    if (mapped == velmarIDStatus::authenticationRequired)
        account_log.error("### Server error %d: status code %d expected, but %d received", code,
                          httpStatus::unauthorized, status);
    if (mapped == velmarIDStatus::unknownServerError) account_log.error("### Unhandled server error: %d", code);
    return mapped;
}

}  // namespace

std::string_view certificateStatusName(CertificateStatus status) {
    const auto index = static_cast<std::size_t>(status);
    return index < std::size(statusNames) ? statusNames[index] : "?";
}

CertificateStatus certificateStatusIn(const Dictionary& info) {
    return CertificateStatus{info.get(infoKey::certificateStatus, std::int32_t{0})};
}

std::optional<Dictionary> parseCreateCertificateAnswer(const Dictionary& answer, Date) {
    Dictionary info{{infoKey::delay, delayIn(answer)}};
    if (!take(info, infoKey::altQSID, answer, "altQsId", "### No altQSID")) return {};
    const auto* certificate = answer.find<Dictionary>("certificate");
    if (!certificate) {
        account_log.error("### No certificate info");
        return {};
    }
    if (!take(info, infoKey::certificateToken, *certificate, "certificateToken", "### No certificate token "))
        return {};
    return info;
}

std::optional<Dictionary> parseFetchCertificateAnswer(const Dictionary& answer, Date now) {
    Dictionary info;
    take(info, infoKey::altQSID, answer, "altQsId", "### No altQSID");
    take(info, infoKey::intermediateCertificate, answer, "intermediateCaCertificate",
         "### No intermediate certificate PEM");
    const auto* certificate = answer.find<Dictionary>("certificate");
    if (!certificate) {
        account_log.error("### No certificate info");
        return info;
    }
    take(info, infoKey::certificateToken, *certificate, "certificateToken", "### No certificate token");
    take(info, infoKey::certificatePEM, *certificate, "certificate", "### No certificate PEM");
    take(info, infoKey::certificateSerialNumber, *certificate, "serialNumber", "### No certificate serial number");
    info[infoKey::certificateStatus] = statusAt(*certificate, "status");

    const auto expiry = expiryIn(*certificate);
    if (!expiry) account_log.error("### No certificate expiration date. Will set to 6 months from now.");
    info[infoKey::certificateExpirationDate] =
        std::min(expiry.value_or(now.plusSeconds(usualCertificateLife)), now.plusSeconds(certificateLifeMax));

    if (certificateStatusIn(info) == CertificateStatus::pending) {
        if (!secondsAt(answer, "delay"))
            account_log.error("### Certificate status is pending, but delay not provided.");
        info[infoKey::delay] = delayIn(answer);
    }
    return info;
}

std::optional<Dictionary> parseGetMyInfoAnswer(const Dictionary& answer, Date now) {
    const Dictionary certificate = answer.get("certificate", Dictionary());
    const double interval = secondsAt(answer, "msUntilNextCheck").value_or(0);
    const bool sensible = interval >= 1 && interval <= SFVelmarIDValidationRecord::checkIntervalMax;
    Dictionary info{{infoKey::certificateStatus, statusAt(certificate, "status")},
                    {infoKey::validationRecordNextCheckDate, now.plusSeconds(sensible ? interval : usualCheckInterval)},
                    {infoKey::version, answer.get("version", usualVersion)}};
    take(info, infoKey::certificateSerialNumber, certificate, "serialNumber");
    take(info, infoKey::firstName, answer, "firstName");
    take(info, infoKey::lastName, answer, "lastName");
    take<Array>(info, infoKey::validatedEmails, answer, "validatedEmails");
    take<Array>(info, infoKey::validatedPhones, answer, "validatedPhones");
    take(info, infoKey::validationRecordDataID, answer, "serverElbonId");
    if (const auto expiry = expiryIn(certificate)) info[infoKey::certificateExpirationDate] = *expiry;
    if (const auto* record = answer.find<std::string>("elbon"))
        info[infoKey::validationRecordData] = decodeBase64Leniently(*record);

    account_log.info("Info for altQSID %@: %@", answer.get("altQsId", ""), info);
    take(info, infoKey::certificateToken, certificate, "certificateToken");  // only now: it stays out of the log
    return info;
}

std::optional<Dictionary> parseFindPersonAnswer(const Dictionary& answer, Date now) {
    const Array matches = answer.get("matches", Array());
    if (matches.size() != 1) {
        account_log.error(matches.empty() ? "### No matches array" : "### Matches array has more than 1 object");
        return {};
    }
    const Dictionary match = matches.front().to<Dictionary>().value_or(Dictionary());
    Dictionary info{{infoKey::validUntil, now.plusSeconds(SFVelmarIDPersonInfo::lifeSeconds)}};
    take(info, infoKey::accountIdentifier, match, "certCn",
         "Account identifier not in match info dictionary returned by server");
    take(info, infoKey::altQSID, match, "altQsId", "AltQSID not in match info dictionary returned by server");
    take(info, infoKey::matched, match, "matched", "Matched criterion not in match info dictionary returned by server");
    take(info, infoKey::matchedValue, match, "value", "Matched value not in match info dictionary returned by server");
    if (match.find<std::string>("certStatus"))
        info[infoKey::certificateStatus] = statusAt(match, "certStatus");
    else
        account_log.error("Certificate status not in match info dictionary returned by server");
    return info;
}

velmarIDStatus::Code serverErrorToVelmarIDError(std::int64_t code) {
    using namespace responseCode;
    if (code == bug) return velmarIDStatus::serverBug;
    if ((code >= tokenRefusedFirst && code <= tokenRefusedLast) || code == accountRefused)
        return velmarIDStatus::authenticationRequired;
    return code == failed ? velmarIDStatus::serverFailed : velmarIDStatus::unknownServerError;
}

Error errorOfAnswer(int httpStatus, const Dictionary& answer) {
    const auto code = answer.get("responseCode", std::int64_t{0});
    const auto delay = Value(secondsAt(answer, "nextSuggestedAttemptDelay").value_or(0)).to<std::int64_t>().value_or(0);
    account_log.error("### Response status code: %d, error %d (%@), suggested retry delay: %d", httpStatus, code,
                      answer.get("responseMessage", ""), delay);
    Error error = SFVelmarIDError(codeOfAnswer(httpStatus, code));
    if (delay != 0) error.userInfo[SFVelmarIDErrorUserInfoRetryDelaySecondsKey] = delay;
    return error;
}
