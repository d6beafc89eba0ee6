#include "Daemon/status/LockWatch.h"

#include <algorithm>

#include "Daemon/status/StatusNames.h"
#include "Daemon/status/SystemUI.h"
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

}  // namespace

LockWatch::LockWatch(StatusContext& context, ContactLookup& contacts)
    : context_(context),
      contacts_(contacts),
      keyBagState_(context.facts.get(facts::lockState)),
      wasUnlockedOnce_(context.facts.wasUnlockedSinceBoot()),
      systemUIFlags_(flagsOfDisplayLayout()) {}

void LockWatch::watchLock() {
    if (wasUnlockedOnce_) contacts_.installContactsMonitor();

    context_.watch(facts::lockState, [this] { keyBagChanged(); });
    // An unlock may be over before it is noticed.
    context_.watch(facts::unlockedSinceBoot, [this] { keyBagChanged(); });
    context_.watch(facts::displayLayout, [this] { displayLayoutChanged(); });
    context_.announceChanges(facts::uiLocked, kStatusUILockStatusChanged);
    context_.announceChanges(facts::screenOn, kStatusScreenStateChanged);
    context_.watch(facts::asleep, [this] {
        context_.center->post(context_.facts.get(facts::asleep) ? kStatusSystemWillSleep : kStatusSystemHasPoweredOn);
    });

    // For a change between the first reading and now.
    context_.program.mainQueue->async(context_.whileAlive([this] {
        keyBagChanged();
        displayLayoutChanged();
    }));
}

void LockWatch::keyBagChanged() {
    const std::int64_t now = context_.facts.get(facts::lockState);
    const bool stateChanged = keyBagState_.exchange(now) != now;
    const bool firstUnlock = context_.facts.wasUnlockedSinceBoot() && !wasUnlockedOnce_.exchange(true);
    if (stateChanged) daemon_log.notice("Key bag state changed: %d", now);
    if (firstUnlock) {
        daemon_log.notice("First unlock");
        contacts_.installContactsMonitor();
        context_.center->post(kStatusKeyBagFirstUnlock);
    }
    if (stateChanged || firstUnlock) context_.center->post(kStatusKeyBagLockStatusChanged);
}

std::uint32_t LockWatch::flagsOfDisplayLayout() const {
    std::uint32_t flags = 0;
    for (const std::string& identifier : textsIn(context_.facts.value(facts::displayLayout))) {
        const auto element = std::ranges::find(layoutElements, identifier, &LayoutElement::identifier);
        if (element == std::end(layoutElements))
            daemon_log.info("Unknown display layout element %@", identifier);
        else
            flags |= element->flag;
    }
    return flags;
}

void LockWatch::displayLayoutChanged() {
    const std::uint32_t now = flagsOfDisplayLayout();
    const std::uint32_t before = systemUIFlags_.exchange(now);
    if (before == now) return;
    daemon_log.notice("SystemUI changed: 0x%X -> 0x%X", before, now);
    context_.center->post(kStatusSystemUIChanged);
}
