#include "Daemon/status/StatusState.h"
#include "platform/settings/ComputerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"

void SDStatusMonitor::State::watchComputer() {
    if (!isComputer()) return;
    announceChanges(facts::lidClosed, kStatusClamshellStatusChanged);
    announceChanges(facts::externalDisplay, kStatusExternalDisplaysChanged);
}

bool SDStatusMonitor::State::isComputer() const { return facts.get(facts::deviceClass) == "computer"; }

bool SDStatusMonitor::wifiUserPowerPreference() const {
    return state_->isComputer() ? state_->facts.get(facts::wifi) : fixed_.wifiUserPowerPreference;
}

bool SDStatusMonitor::internetSharingEnabled() const {
    return state_->isComputer() ? state_->facts.get(facts::internetSharing) : fixed_.internetSharingEnabled;
}

bool SDStatusMonitor::clamshellClosed() const { return state_->isComputer() && state_->facts.get(facts::lidClosed); }

bool SDStatusMonitor::externalDisplayConnected() const {
    return state_->isComputer() && state_->facts.get(facts::externalDisplay);
}
