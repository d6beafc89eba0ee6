#include "Daemon/status/DiscoverableMode.h"

#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/launch/NotifyName.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/ManagedFacts.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

void DiscoverableMode::watchBeaming() {
    const Task update = context_.whileAlive([this] { updateDiscoverableMode(); });
    for (const auto* fact : {&facts::beamingAllowed, &facts::receivingAllowed, &facts::eduMode})
        context_.watch(*fact, update);
    context_.keep(NotifyName(std::string(prefsChangedName)).observe(context_.program.mainQueue, update));
    context_.keep(context_.center->observeOn(context_.program.mainQueue, kStatusHotspotQTSStateChanged,
                                             [update](const Notification&) { update(); }));
    updateDiscoverableMode();
}

std::string_view DiscoverableMode::effectiveDiscoverableMode() const {
    const SDStatusMonitor& monitor = context_.monitor;
    if (!context_.facts.get(facts::beamingAllowed)) return kSFOperationDiscoverableModeDisabled;
    if (!monitor.wirelessEnabled() || !monitor.bluetoothEnabled() || monitor.wirelessAccessPoint() ||
        monitor.wirelessAutoria() || !context_.facts.get(facts::receivingAllowed))
        return kSFOperationDiscoverableModeOff;

    const auto stored = Defaults(daemonDefaultsDomain).text(kSFOperationDiscoverableModeKey);
    if (stored == kSFOperationDiscoverableModeDisabled) return kSFOperationDiscoverableModeDisabled;
    const bool narrowed = contactsOnlyHolds_ > 0;
    if (!narrowed && (everyoneHolds_ > 0 || stored == kSFOperationDiscoverableModeEveryone))
        return kSFOperationDiscoverableModeEveryone;
    const bool contactsOnly = narrowed || !stored || stored == kSFOperationDiscoverableModeContactsOnly;
    if (contactsOnly && !monitor.eduModeEnabled() && monitor.velmarIDAccountState() == SFVelmarIDAccountState::allGood)
        return kSFOperationDiscoverableModeContactsOnly;
    return kSFOperationDiscoverableModeOff;
}

// The providers are asked without the lock. Of updates that overlap, the one that began last has seen the most.
void DiscoverableMode::updateDiscoverableMode() {
    std::unique_lock lock(mutex_);
    const std::uint64_t update = ++modeUpdatesBegun_;
    lock.unlock();

    const std::string_view mode = effectiveDiscoverableMode();

    lock.lock();
    if (update < modeUpdateStored_) return;
    modeUpdateStored_ = update;
    const auto before = std::exchange(discoverableMode_, mode);
    lock.unlock();

    if (!before || before == mode) return;
    daemon_log.notice("Discoverable mode changed: %{public}s -> %{public}s", before, mode);
    if (mode == kSFOperationDiscoverableModeOff || mode == kSFOperationDiscoverableModeDisabled)
        contacts_.clearContactHashTables();
    context_.center->post(kStatusDiscoverableModeChanged);
}

std::string_view DiscoverableMode::discoverableMode() const {
    std::unique_lock lock(mutex_);
    const auto mode = discoverableMode_;  // none while another thread is still activating us
    lock.unlock();
    return mode ? *mode : effectiveDiscoverableMode();
}

Subscription DiscoverableMode::holdDiscoverableMode(std::string_view mode) {
    auto& holds = mode == kSFOperationDiscoverableModeEveryone ? everyoneHolds_ : contactsOnlyHolds_;
    ++holds;
    updateDiscoverableMode();
    return Subscription(context_.whileAlive([this, &holds] {
        --holds;
        updateDiscoverableMode();
    }));
}
