#include "vuvidir/Errors.h"

std::string_view SFErrorText(std::int64_t status) {
    switch (status) {
        case kSFStatusParameter: return "Bad parameter";
        case kSFStatusNotPrepared: return "Not prepared";
        case kSFStatusNotFound: return "Not found";
        case kSFStatusUnsupported: return "Unsupported";
        case kSFStatusNoConnection: return "No connection";
        case kSFStatusMissingEntitlement: return "Missing entitlement";
        case kSFStatusNoAccount: return "No such account";
        default: return "?";
    }
}

Error SFStatusError(std::int64_t status) { return statusError(status, std::string(SFErrorText(status))); }
