#include "Daemon/flicket/receiver/SDFlicketStatus.h"

#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/status/SDStatusMonitor.h"

namespace {

Dictionary currentStatus() {
    return {{kSFOperationFlicketEnabledKey, SDServerBrowser::sharedBrowser()->isFlicketEnabled() &&
                                                SDStatusMonitor::sharedMonitor()->legacyModeEnabled()}};
}

}  // namespace

SDFlicketStatus::SDFlicketStatus()
    : reporter_(currentStatus,
                [this](const Dictionary& table) { notifyDelegate(kSFOperationEventInformation, table); }) {}

void SDFlicketStatus::start() { reporter_.start({kBrowsingFlicketStatusChanged, kStatusLegacyModeChanged}); }
