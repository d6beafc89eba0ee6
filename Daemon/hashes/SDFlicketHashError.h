/*
 * Gives the failures of contact hashing one domain and a code each, which hashError makes into an
 * Error with a readable text.
 */
#pragma once

#include "platform/values/Error.h"

namespace SDFlicketHashError {

inline constexpr std::string_view domain = "SDFlicketHashError";

enum Code {
    cdbDecodeSplitCountIncorrect,  // a record's value has no comma
    hashesAreIncorrect,
    storeUninitialized,
    storeDestroyed,
    cdbDecodeContactIDDecodeFailed,
    cdbDecodeContactFieldDecodeFailed,
    rateLimited,
};

}  // namespace SDFlicketHashError

Error hashError(SDFlicketHashError::Code code);
