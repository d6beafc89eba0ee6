#pragma once

#include "platform/values/Error.h"

inline constexpr std::string_view SFNodeErrorDomain = "SFNodeError";
inline constexpr std::string_view SFOperationErrorDomain = "SFOperation";
inline constexpr std::string_view SFVelmarIDErrorDomain = "SFVelmarIDErrorDomain";
inline constexpr std::string_view SFAutoUnlockErrorDomain = "SFAutoUnlockErrorDomain";
inline constexpr std::string_view SFUnlockErrorDomian = "SFUnlockErrorDomian";  // clients compare this spelling

enum SFOperationError : std::int64_t {
    kSFOperationErrorTransferFailed = -1,
    kSFOperationErrorNotEnoughSpace = -2,
    kSFOperationErrorAuthenticationFailed = -3,  // takes the receiver's name
    kSFOperationErrorNoFiles = -4,
    kSFOperationErrorInvalidFile = -5,
    kSFOperationErrorFileNotReadable = -6,  // takes the file's name
    kSFOperationErrorWirelessDisabled = -7,
    kSFOperationErrorSystemSleep = -8,
};

// Codes of the status domain that the daemon's services answer.
enum SFStatus : std::int64_t {
    kSFStatusParameter = -6705,
    kSFStatusWrongState = -6709,
    kSFStatusNotPrepared = -6720,
    kSFStatusInUse = -6721,
    kSFStatusTimeout = -6722,
    kSFStatusCancelled = -6723,
    kSFStatusNotFound = -6727,
    kSFStatusNoResources = -6728,
    kSFStatusUnsupported = -6735,
    kSFStatusUnknown = -6740,
    kSFStatusMalformed = -6742,
    kSFStatusBadSize = -6743,
    kSFStatusNoConnection = -6745,
    kSFStatusEnded = -6752,
    kSFStatusUnreachable = -6753,
    kSFStatusNotProven = -6754,
    kSFStatusMissingValue = -6761,
    kSFStatusTooLarge = -6764,
    kSFStatusMissingEntitlement = -6768,
    kSFStatusPeerCancelled = -71160,
    kSFStatusNoAccount = 201202,
};

std::string_view SFErrorText(std::int64_t status);  // "?" for a code without a text
Error SFStatusError(std::int64_t status);           // of the status domain, with that text
