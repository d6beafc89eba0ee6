/*
 * Turns numeric status codes into short English texts, and into errors that carry both the code
 * and its text. The lookup is one switch over codes from several sets: SFStatus, velmarIDStatus
 * and two plain numbers.
 */
#include "vuvidir/Errors.h"

#include "vuvidir/SFVelmarIDErrors.h"

std::string_view SFErrorText(std::int64_t status) {
    // Two cases with the same value do not compile, so a new code must differ in number from every
    // one here, whatever it is called.
    switch (status) {
        case -6700: return "Unknown error";
        case kSFStatusParameter: return "Bad parameter";
        case kSFStatusNotPrepared: return "Not prepared";
        case kSFStatusNotFound: return "Not found";
        case kSFStatusUnsupported: return "Unsupported";
        case kSFStatusNoConnection: return "No connection";
        case kSFStatusInUse: return "In use";
        case kSFStatusTimeout: return "Timed out";
        case kSFStatusNoResources: return "No resources";
        case kSFStatusMalformed: return "Malformed";
        case kSFStatusEnded: return "Ended";
        case kSFStatusUnreachable: return "Unreachable";
        case kSFStatusNotProven: return "Not proven";
        case kSFStatusTooLarge: return "Too large";
        case -6767: return "No space left";  // of the setups alone: setup::statusNoSpace
        case kSFStatusMissingEntitlement: return "Missing entitlement";
        case kSFStatusPeerCancelled: return "Cancelled by the peer";
        case kSFStatusNoAccount: return "No such account";
        case velmarIDStatus::state: return "Wrong state";
        case velmarIDStatus::response: return "Bad response";
        case kSFStatusCancelled: return "Cancelled";
        case velmarIDStatus::mismatch: return "Mismatch";
        case velmarIDStatus::internal: return "Internal error";
        default: return "?";
    }
}

// kSFStatusTimeout, -6722, gives an error with the text "Timed out"; a code without a case gets
// "?".
Error SFStatusError(std::int64_t status) { return statusError(status, std::string(SFErrorText(status))); }
