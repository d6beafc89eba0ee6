/*
 * Ties a hold to one connection: hold() is a synchronous call over it, and the destructor
 * invalidates it, which ends the hold.
 */
#include "platform/warden/WardenHold.h"

#include "platform/kondu/Connection.h"

namespace {
constexpr Duration wardenAnswerTimeout = 30s;
}

WardenHold::WardenHold(std::string_view kind, std::shared_ptr<Queue> queue, Task lost)
    : kind_(kind), connection_(kondu::Connection::toService(std::string(wardenServiceName), std::move(queue))) {
    // Set before the first hold() can start anything, so no loss comes too early.
    connection_->interrupted = std::move(lost);
}

WardenHold::~WardenHold() { connection_->invalidate(); }

Result<void> WardenHold::hold(const Dictionary& details, Duration timeout) {
    Error refusal;
    connection_->synchronousRemote<Warden>(wardenAnswerTimeout)
        ->hold(kind_, details, toSeconds(timeout), [&](Error error) { refusal = std::move(error); });
    return refusal;
}
