#include "Daemon/auto-unlock/AutoUnlockAdvertising.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock/KeyState.h"
#include "Daemon/auto-unlock/PairedWatchInfo.h"
#include "Daemon/auto-unlock/PowerUse.h"
#include "Daemon/nearby/OwnAdvertisements.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/status/Preferences.h"
#include "platform/power/SystemActivity.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

namespace {

constexpr Duration aggressiveAdvertisingTime = 12s;
constexpr std::uint32_t allUnlockBits = 0x3F;
constexpr int firstDirectVersion = 4;  // an older watch waits until it is called through its phone

bool watchAlwaysAdvertises() { return booleanValueForPreference("AUWatchAlwaysAdvertises", false); }

bool directAdvertisingAllowed() {
    return parseNumber<int>(split(Facts().get(facts::systemVersion), '.').front()) >= firstDirectVersion;
}

}  // namespace

AutoUnlockAdvertising::AutoUnlockAdvertising(AutoUnlockContextRef context, const PairedWatchInfo& paired)
    : context_(std::move(context)),
      paired_(paired),
      aggressiveAdvertisingTimer_(context_->queue,
                                  context_->whileAlive([this] { handleAggressiveAdvertisingTimerFired(); })) {}

AutoUnlockAdvertising::~AutoUnlockAdvertising() = default;

void AutoUnlockAdvertising::updateAdvertising() {
    context_->queue->assertCurrent();
    const WornKey key = ownKey();
    const bool local = key.advertisingEnabled && directAdvertisingAllowed();
    const bool background = local && context_->transport->deviceNearby();
    const bool proxy = proxyAdvertisingEnabled();
    const bool watchLocked = key.watchLockedAndOnWrist || (speaksForWornWatch() && !paired_.watch().unlocked);
    const bool suggestion = !serviceClients_.empty();

    std::uint32_t mask = 0;
    if (local) mask |= unlockAdvertiseEnabled;
    if (background) mask |= unlockAdvertiseBackground;
    if (proxy) mask |= unlockAdvertiseWatch;
    if (watchLocked) mask |= unlockAdvertiseWatchLocked;
    if (aggresiveProxyAdvertising_) mask |= unlockAdvertiseEnabled | unlockAdvertiseAggressive;
    if (suggestion) mask |= unlockAdvertiseAlways;
    context_->nearbyAgent->unlockUpdateAdvertising(mask, allUnlockBits);

    auto_unlock_log.notice(
        "Advertising for Auto Unlock: %{public}@ (local: %{public}@, background: %{public}@, proxy: %{public}@, watch "
        "locked: %{public}@, aggressive: %{public}@, suggestion: %{public}@)",
        flagText(mask != 0), flagText(local), flagText(background), flagText(proxy), flagText(watchLocked),
        flagText(aggresiveProxyAdvertising_), flagText(suggestion));
    if (std::exchange(currentlyAdvertising_, mask != 0) != (mask != 0)) advertisingChangedDate_ = context_->now();
}

AutoUnlockAdvertising::WornKey AutoUnlockAdvertising::ownKey() const {
    if (context_->role != AutoUnlockRole::key) return {};
    const KeyState state = KeyState::current();
    if (!state.onWrist || !state.hasPasscode || state.lost || !context_->keys->localDeviceEnabledAsKey()) return {};
    return {.advertisingEnabled = state.unlocked, .watchLockedAndOnWrist = !state.unlocked};
}

bool AutoUnlockAdvertising::speaksForWornWatch() const {
    const PairedWatchInfo::Flags& watch = paired_.watch();
    return watch.unlockEnabled && watch.onWrist && context_->transport->deviceNearby() && !watchAlwaysAdvertises();
}

bool AutoUnlockAdvertising::proxyAdvertisingEnabled() const {
    const PairedWatchInfo::Flags& watch = paired_.watch();
    auto_unlock_log.notice(
        "Proxy values: nearby: %{public}@, watch enabled %{public}@, watch unlocked: %{public}@, on wrist: %{public}@, "
        "watch always advertises: %{public}@",
        flagText(context_->transport->deviceNearby()), flagText(watch.unlockEnabled), flagText(watch.unlocked),
        flagText(watch.onWrist), flagText(watchAlwaysAdvertises()));
    return speaksForWornWatch() && watch.unlocked;
}

void AutoUnlockAdvertising::transportDidReceiveProxyTrigger() {
    auto_unlock_log.notice("Restarting aggressive advertising timer");
    if (!std::exchange(aggresiveProxyAdvertising_, true))
        proxyTriggerAssertion_ = declareSystemActivityAssertion("AutoUnlock-ProxyTrigger", "proxy trigger");
    aggressiveAdvertisingTimer_.arm(aggressiveAdvertisingTime);
    updateAdvertising();
}

void AutoUnlockAdvertising::handleAggressiveAdvertisingTimerFired() {
    auto_unlock_log.notice("Aggressive advertising timer fired");
    aggresiveProxyAdvertising_ = false;
    if (std::exchange(proxyTriggerAssertion_, nullptr))
        auto_unlock_log.notice("Releasing proxy trigger power assertion");
    updateAdvertising();
}

void AutoUnlockAdvertising::addServiceClientForIdentifier(const std::string& identifier) {
    serviceClients_.insert(identifier);
    updateAdvertising();
}

void AutoUnlockAdvertising::removeServiceClientForIdentifier(const std::string& identifier) {
    serviceClients_.erase(identifier);
    updateAdvertising();
}
