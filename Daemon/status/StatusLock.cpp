#include "Daemon/status/StatusState.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/Logs.h"

namespace {

std::string_view nameOf(WristState state) {
    switch (state) {
        case WristState::unknown: return "Unknown";
        case WristState::detectDisabled: return "DetectDisabled";
        case WristState::off: return "Off";
        case WristState::on: return "On";
    }
    return "Unexpected";
}

}  // namespace

std::int64_t SDStatusMonitor::deviceKeyBagState() const { return state_->lock.keyBagState(); }
bool SDStatusMonitor::deviceKeyBagUnlocked() const { return deviceKeyBagState() == facts::bagUnlocked; }
bool SDStatusMonitor::deviceKeyBagLocked() const { return deviceKeyBagState() == facts::bagLocked; }
bool SDStatusMonitor::deviceKeyBagDisabled() const { return deviceKeyBagState() == facts::bagDisabled; }
bool SDStatusMonitor::deviceWasUnlockedOnce() const { return state_->lock.wasUnlockedOnce(); }
bool SDStatusMonitor::deviceUIUnlocked() const { return !state_->facts.get(facts::uiLocked); }
bool SDStatusMonitor::screenOn() const { return state_->facts.get(facts::screenOn); }
bool SDStatusMonitor::quickPanelVisible() const { return state_->facts.get(facts::quickPanel); }
std::uint32_t SDStatusMonitor::systemUIFlags() const { return state_->lock.systemUIFlags(); }

std::int32_t SDStatusMonitor::pairedWatchLockState() const {
    const auto watch = state_->program.find<PairedWatchProvider>();
    return watch ? watch->lockState() : unknownWatchLockState;
}

WristState SDStatusMonitor::pairedWatchWristState() const {
    const auto watch = state_->program.find<PairedWatchProvider>();
    return watch ? watch->wristState() : WristState::unknown;
}

void SDStatusMonitor::updatePairedWatchLockState(std::int32_t state) {
    daemon_log.notice("Paired watch lock state changed: %d", state);
    state_->center->post(kStatusPairedWatchLockStateChanged);
}

void SDStatusMonitor::updatePairedWatchWristState(WristState state) {
    daemon_log.notice("Paired watch wrist state changed: %{public}@", nameOf(state));
    state_->center->post(kStatusPairedWatchWristStateChanged);
}
