#include <algorithm>

#include "Daemon/status/StatusState.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/Logs.h"

namespace {

struct LayoutElement {
    std::string_view identifier;  // of the element, or of the bundle that shows it
    systemUI::Flag flag;
};

constexpr LayoutElement layoutElements[] = {
    {"quick-panel", systemUI::quickPanel},
    {"lock-screen", systemUI::lockScreen},
    {"notification-center", systemUI::notificationCenter},
    {"voice-assistant", systemUI::voiceAssistant},
    {"home-screen", systemUI::homeScreen},
    {"app-switcher", systemUI::appSwitcher},
    {"search", systemUI::search},
    {"now-playing", systemUI::nowPlaying},
    {"in-car-screen", systemUI::inCarScreen},
    {"login", systemUI::login},
    {"passcode", systemUI::passcode},
    {"today-view", systemUI::todayView},
    {"lock-screen-navigation", systemUI::lockScreenNavigation},
    {"voice-control-alert", systemUI::voiceControlAlert},
    {"com.velmar.Cardstage", systemUI::cardstage},
    {"com.velmar.camera", systemUI::camera},
    {"com.velmar.in-call", systemUI::inCall},
    {"com.velmar.authentication", systemUI::authentication},
};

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

void SDStatusMonitor::State::watchLock() {
    if (wasUnlockedOnce) installContactsMonitor();

    watch(facts::lockState, [this] { keyBagChanged(); });
    watch(facts::unlockedSinceBoot, [this] { keyBagChanged(); });  // an unlock may be over before it is noticed
    watch(facts::displayLayout, [this] { displayLayoutChanged(); });
    announceChanges(facts::uiLocked, kStatusUILockStatusChanged);
    announceChanges(facts::screenOn, kStatusScreenStateChanged);
    watch(facts::asleep,
          [this] { center->post(facts.get(facts::asleep) ? kStatusSystemWillSleep : kStatusSystemHasPoweredOn); });

    // For a change between the first reading and now.
    program.mainQueue->async(whileAlive([this] {
        keyBagChanged();
        displayLayoutChanged();
    }));
}

void SDStatusMonitor::State::keyBagChanged() {
    const std::int64_t now = facts.get(facts::lockState);
    const bool stateChanged = keyBagState.exchange(now) != now;
    const bool firstUnlock = facts.wasUnlockedSinceBoot() && !wasUnlockedOnce.exchange(true);
    if (stateChanged) daemon_log.notice("Key bag state changed: %d", now);
    if (firstUnlock) {
        daemon_log.notice("First unlock");
        installContactsMonitor();
        center->post(kStatusKeyBagFirstUnlock);
    }
    if (stateChanged || firstUnlock) center->post(kStatusKeyBagLockStatusChanged);
}

std::uint32_t SDStatusMonitor::State::flagsOfDisplayLayout() const {
    std::uint32_t flags = 0;
    for (const std::string& identifier : textsIn(facts.value(facts::displayLayout))) {
        const auto element = std::ranges::find(layoutElements, identifier, &LayoutElement::identifier);
        if (element == std::end(layoutElements))
            daemon_log.info("Unknown display layout element %@", identifier);
        else
            flags |= element->flag;
    }
    return flags;
}

void SDStatusMonitor::State::displayLayoutChanged() {
    const std::uint32_t now = flagsOfDisplayLayout();
    const std::uint32_t before = systemUIFlags.exchange(now);
    if (before == now) return;
    daemon_log.notice("SystemUI changed: 0x%X -> 0x%X", before, now);
    center->post(kStatusSystemUIChanged);
}

std::int64_t SDStatusMonitor::deviceKeyBagState() const { return state_->keyBagState; }
bool SDStatusMonitor::deviceKeyBagUnlocked() const { return deviceKeyBagState() == facts::bagUnlocked; }
bool SDStatusMonitor::deviceKeyBagLocked() const { return deviceKeyBagState() == facts::bagLocked; }
bool SDStatusMonitor::deviceKeyBagDisabled() const { return deviceKeyBagState() == facts::bagDisabled; }
bool SDStatusMonitor::deviceWasUnlockedOnce() const { return state_->wasUnlockedOnce; }
bool SDStatusMonitor::deviceUIUnlocked() const { return !state_->facts.get(facts::uiLocked); }
bool SDStatusMonitor::screenOn() const { return state_->facts.get(facts::screenOn); }
bool SDStatusMonitor::quickPanelVisible() const { return state_->facts.get(facts::quickPanel); }
std::uint32_t SDStatusMonitor::systemUIFlags() const { return state_->systemUIFlags; }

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
