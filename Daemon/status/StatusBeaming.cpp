#include "Daemon/status/Preferences.h"
#include "Daemon/status/StatusState.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr std::size_t pictureSizeMax = 16 << 20;

void store(std::string_view key, Value value) {
    if (const auto done = Defaults(daemonDefaultsDomain).set(key, std::move(value)); !done)
        daemon_log.error("Failed to store %{public}s: %@", key, done.error());
}

}  // namespace

std::string SDStatusMonitor::discoverableMode() const { return std::string(state_->mode.discoverableMode()); }

void SDStatusMonitor::setDiscoverableMode(std::string_view mode) {
    store(kSFOperationDiscoverableModeKey, mode);
    state_->mode.updateDiscoverableMode();
}

Subscription SDStatusMonitor::holdDiscoverableMode(std::string_view mode) {
    return state_->mode.holdDiscoverableMode(mode);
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
    state_->mode.updateDiscoverableMode();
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
