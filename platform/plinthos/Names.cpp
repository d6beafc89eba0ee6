/*
 * Builds this domain's errors: the enumerator's own number becomes the code, so notConfigured
 * gives 4.
 */
#include "platform/plinthos/Names.h"

Error plinthos::makeError(Failure failure, std::string text) {
    return {std::string(errorDomain), static_cast<std::int64_t>(failure), std::move(text)};
}
