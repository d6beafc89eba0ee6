#pragma once

#include "vuvidir/SFVelmarIDErrors.h"
#include "vuvidir/SFVelmarIDRecords.h"

// Reads the account server's JSON answers into dictionaries with the keys of `infoKey`. A value of the wrong type
// counts as missing.

enum class CertificateStatus : std::int64_t {
    unknown = 0,
    issued = 1,
    pending = 2,
    failed = 3,
    revoked = 4,
    expired = 5
};

std::string_view certificateStatusName(CertificateStatus status);  // "?" for a number that is no status
CertificateStatus certificateStatusIn(const Dictionary& info);

// Nothing: what is required is missing.
std::optional<Dictionary> parseCreateCertificateAnswer(const Dictionary& answer, Date now);
std::optional<Dictionary> parseFetchCertificateAnswer(const Dictionary& answer, Date now);
std::optional<Dictionary> parseGetMyInfoAnswer(const Dictionary& answer, Date now);
std::optional<Dictionary> parseFindPersonAnswer(const Dictionary& answer, Date now);

velmarIDStatus::Code serverErrorToVelmarIDError(std::int64_t responseCode);
// For an answer whose HTTP status is not 200, or whose "responseCode" is not 0.
Error errorOfAnswer(int httpStatus, const Dictionary& answer);
