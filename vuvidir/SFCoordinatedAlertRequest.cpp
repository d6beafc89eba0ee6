/*
 * Puts one question to the daemon and empties completionHandler before calling it, so a second
 * start() cannot run it again.
 */
#include "vuvidir/SFCoordinatedAlertRequest.h"

#include "vuvidir/DiscoveryRequests.h"

void SFCoordinatedAlertRequest::start() {
    if (invalidated()) return;
    const auto decided = [this](bool bestIsMe, const Error& error) {
        tell(std::exchange(completionHandler, nullptr), bestIsMe || error, error);
    };
    line().remote<SFDiscoveryRequests>()->coordinatedAlert(alertType, guard(decided));
}
