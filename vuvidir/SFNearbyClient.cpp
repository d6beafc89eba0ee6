/*
 * Makes the client's line to the daemon at need and takes it down once.
 */
#include "vuvidir/SFNearbyClient.h"

#include "platform/values/Check.h"

void SFNearbyClient::invalidate() {
    if (invalidated_) return;
    // Runs while line() still works, as that checks invalidated_.
    stopped();
    invalidated_ = true;
    lifetime_.reset();
    line_.reset();
    if (invalidationHandler) dispatchQueue->async(std::exchange(invalidationHandler, nullptr));
}

SFClientLine& SFNearbyClient::line() {
    CHECK(!invalidated_);
    if (!line_)
        line_ = std::make_unique<SFClientLine>(dispatchQueue, [this] {
            // A handler may destroy this object, so the second tell() depends on the first.
            if (tell(Task([this] { interrupted(); }))) tell(interruptionHandler);
        });
    return *line_;
}
