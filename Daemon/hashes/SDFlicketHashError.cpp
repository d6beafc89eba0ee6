/*
 * Builds the errors of contact hashing from the common domain, the code and the text that nameOf
 * gives for it.
 */
#include "Daemon/hashes/SDFlicketHashError.h"

namespace {

const char* nameOf(SDFlicketHashError::Code code) {
    using namespace SDFlicketHashError;
    // Has no default, so a compiler can warn about a code without a name; a value outside the
    // enumeration ends at "?".
    switch (code) {
        case cdbDecodeSplitCountIncorrect: return "cdbDecodeSplitCountIncorrect(1)";  // only the first comma splits
        case hashesAreIncorrect: return "hashesAreIncorrect";
        case storeUninitialized: return "storeUninitialized";
        case storeDestroyed: return "storeDestroyed";
        case cdbDecodeContactIDDecodeFailed: return "cdbDecodeContactIDDecodeFailed";
        case cdbDecodeContactFieldDecodeFailed: return "cdbDecodeContactFieldDecodeFailed";
        case rateLimited: return "rateLimited";
    }
    return "?";
}

}  // namespace

Error hashError(SDFlicketHashError::Code code) { return {std::string(SDFlicketHashError::domain), code, nameOf(code)}; }
