#include "platform/keystore/SoftStatus.h"

#include "platform/keystore/KeyStoreInterface.h"

drivex::Status statusOf(const Result<void>& outcome) {
    if (outcome) return drivex::status::success;
    if (outcome.error().domain == osStatusDomain) return static_cast<drivex::Status>(outcome.error().code);
    keystore_log.error("Storage failed: %@", outcome.error());
    return drivex::status::failed;
}

Result<void> require(bool condition, drivex::Status refusal) { return condition ? Error{} : statusError(refusal); }
