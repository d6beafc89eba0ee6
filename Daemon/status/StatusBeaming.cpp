#include "Daemon/status/Preferences.h"
#include "Daemon/status/StatusState.h"
#include "platform/launch/NotifyName.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr std::size_t pictureSizeMax = 16 << 20;

void store(std::string_view key, Value value) {
    if (const auto done = Defaults(daemonDefaultsDomain).set(key, std::move(value)); !done)
        daemon_log.error("Failed to store %{public}s: %@", key, done.error());
}

}  // namespace

void SDStatusMonitor::State::watchBeaming() {
    const Task update = whileAlive([this] { updateDiscoverableMode(); });
    for (const auto* fact : {&facts::beamingAllowed, &facts::receivingAllowed, &facts::eduMode}) watch(*fact, update);
    keep(NotifyName(std::string(prefsChangedName)).observe(program.mainQueue, update));
    keep(center->observeOn(program.mainQueue, kStatusHotspotQTSStateChanged,
                           [update](const Notification&) { update(); }));
    updateDiscoverableMode();
}

std::string_view SDStatusMonitor::State::effectiveDiscoverableMode() const {
    if (!facts.get(facts::beamingAllowed)) return kSFOperationDiscoverableModeDisabled;
    if (!monitor.wirelessEnabled() || !monitor.bluetoothEnabled() || monitor.wirelessAccessPoint() ||
        monitor.wirelessAutoria() || !facts.get(facts::receivingAllowed))
        return kSFOperationDiscoverableModeOff;

    const auto stored = Defaults(daemonDefaultsDomain).text(kSFOperationDiscoverableModeKey);
    if (stored == kSFOperationDiscoverableModeDisabled) return kSFOperationDiscoverableModeDisabled;
    const bool narrowed = contactsOnlyHolds > 0;
    if (!narrowed && (everyoneHolds > 0 || stored == kSFOperationDiscoverableModeEveryone))
        return kSFOperationDiscoverableModeEveryone;
    const bool contactsOnly = narrowed || !stored || stored == kSFOperationDiscoverableModeContactsOnly;
    if (contactsOnly && !monitor.eduModeEnabled() && monitor.velmarIDAccountState() == SFVelmarIDAccountState::allGood)
        return kSFOperationDiscoverableModeContactsOnly;
    return kSFOperationDiscoverableModeOff;
}

// The providers are asked without the lock. Of updates that overlap, the one that began last has seen the most.
void SDStatusMonitor::State::updateDiscoverableMode() {
    std::unique_lock lock(mutex);
    const std::uint64_t update = ++modeUpdatesBegun;
    lock.unlock();

    const std::string_view mode = effectiveDiscoverableMode();

    lock.lock();
    if (update < modeUpdateStored) return;
    modeUpdateStored = update;
    const auto before = std::exchange(discoverableMode, mode);
    lock.unlock();

    if (!before || before == mode) return;
    daemon_log.notice("Discoverable mode changed: %{public}s -> %{public}s", before, mode);
    if (mode == kSFOperationDiscoverableModeOff || mode == kSFOperationDiscoverableModeDisabled)
        clearContactHashTables();
    center->post(kStatusDiscoverableModeChanged);
}

std::string SDStatusMonitor::discoverableMode() const {
    std::unique_lock lock(state_->mutex);
    const auto mode = state_->discoverableMode;  // none while another thread is still activating us
    lock.unlock();
    return std::string(mode ? *mode : state_->effectiveDiscoverableMode());
}

void SDStatusMonitor::setDiscoverableMode(std::string_view mode) {
    store(kSFOperationDiscoverableModeKey, mode);
    state_->updateDiscoverableMode();
}

Subscription SDStatusMonitor::holdDiscoverableMode(std::string_view mode) {
    State& state = *state_;
    auto& holds = mode == kSFOperationDiscoverableModeEveryone ? state.everyoneHolds : state.contactsOnlyHolds;
    ++holds;
    state.updateDiscoverableMode();
    return Subscription(state.whileAlive([&state, &holds] {
        --holds;
        state.updateDiscoverableMode();
    }));
}

int SDStatusMonitor::discoverableLevel() const {
    const std::string mode = discoverableMode();
    return mode == kSFOperationDiscoverableModeEveryone ? 2 : mode == kSFOperationDiscoverableModeContactsOnly ? 1 : 0;
}

void SDStatusMonitor::setLegacyModeEnabled(bool enabled) {
    if (Defaults(daemonDefaultsDomain).boolean(kSFOperationLegacyModeEnabledKey).value_or(false) == enabled) return;
    store(kSFOperationLegacyModeEnabledKey, enabled);
    state_->center->post(kStatusLegacyModeChanged);
}

void SDStatusMonitor::flicketTransactionBegin() {
    std::unique_lock lock(state_->mutex);
    const bool isFirst = state_->transactions++ == 0;
    lock.unlock();
    if (isFirst) state_->center->post(kStatusLegacyModeSettableChanged);
}

void SDStatusMonitor::flicketTransactionEnd() {
    std::unique_lock lock(state_->mutex);
    const bool wasLast = state_->transactions > 0 && --state_->transactions == 0;
    lock.unlock();
    if (wasLast) state_->center->post(kStatusLegacyModeSettableChanged);
}

std::shared_ptr<void> SDStatusMonitor::filewellServer() const {
    const std::lock_guard lock(state_->mutex);
    return state_->filewellServer.lock();
}

void SDStatusMonitor::setFilewellServer(const std::shared_ptr<void>& server) {
    std::unique_lock lock(state_->mutex);
    const std::weak_ptr<void> before = std::exchange(state_->filewellServer, server);
    lock.unlock();

    // By owner, since a server may sign off while it is being destroyed.
    if (!before.owner_before(server) && !server.owner_before(before)) return;
    state_->updateDiscoverableMode();
    state_->center->post(kStatusFilewellFlicketChanged);
}

bool SDStatusMonitor::filewellFlicketEnabled() const {
    const std::lock_guard lock(state_->mutex);
    return !state_->filewellServer.expired();
}

bool SDStatusMonitor::flicketPublished() const { return state_->flicketPublished; }

void SDStatusMonitor::setFlicketPublished(bool published) {
    state_->flicketPublished = published;
    state_->center->post(kStatusFlicketPublished);
}

std::optional<Bytes> SDStatusMonitor::myLegacyFlicketIcon() const {
    const auto file = state_->textFact(facts::picture);
    if (!file) return {};
    auto picture = readFile(*file, pictureSizeMax);
    if (picture) return *std::move(picture);
    daemon_log.error("Failed to read the device's picture: %@", picture.error());
    return {};
}
