#pragma once

#include "vuvidir/Errors.h"

// Codes of the account's errors beyond SFStatus. Callers go by the code, whichever of the two domains it comes in.
namespace velmarIDStatus {
enum Code : std::int64_t {
    incompleteAuthentication = -1,
    state = -6709,
    response = -6712,
    cancelled = -6723,
    mismatch = -6748,
    internal = -6762,
    unknownServerError = 201200,
    noCertificate = 201203,
    accountNotFound = 201204,
    serialNumberMismatch = 201207,
    unexpectedCommonName = 201209,
    authenticationRequired = 201215,
    serverBug = 201217,
    notTrusted = 201219,
    noToken = 201220,
    serverFailed = 201221,
    noIntermediateCertificate = 201222,
    identityRequestInProgress = 201224,
    infoRequestInProgress = 201225,
    notUnlockedOnce = 201226,
    retriesUsedUp = 201227,
    incompleteResponse = 201228,
    tooSoonAfterUserCancel = 201229,
    noAccountIdentifier = 201237,
    accountIdentifierMismatch = 201238,
};
}  // namespace velmarIDStatus

// How many seconds the server asks to be left alone.
inline constexpr std::string_view SFVelmarIDErrorUserInfoRetryDelaySecondsKey = "RetryDelaySeconds";

inline Error SFVelmarIDError(std::int64_t code) { return {std::string(SFVelmarIDErrorDomain), code}; }
