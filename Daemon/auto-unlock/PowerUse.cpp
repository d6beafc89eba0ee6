#include "Daemon/auto-unlock/PowerUse.h"

#include "platform/metrics/Metrics.h"
#include "platform/power/SystemActivity.h"
#include "vuvidir/Logs.h"

std::string SDAutoUnlockJoulebookEventForType(JoulebookEventType type) {
    return formatText("AutoUnlock-%@", type == JoulebookEventType::attempt ? "Attempt" : "Trigger");
}

void logAutoUnlockPowerEvent(JoulebookEventType type, std::string_view state, const std::optional<Uuid>& peer) {
    Dictionary fields{{SDAutoUnlockJoulebookStateKey, state}};
    if (peer) fields[SDAutoUnlockJoulebookDeviceIDKey] = peer->text();
    SFJoulebookEvent(SDAutoUnlockJoulebookEventForType(type), fields);
}

std::unique_ptr<SystemActivityAssertion> declareSystemActivityAssertion(std::string_view name,
                                                                        std::string_view purpose) {
    auto_unlock_log.notice("Grabbing system activity assertion for Auto Unlock %{public}@", purpose);
    auto assertion = std::make_unique<SystemActivityAssertion>(name);
    auto_unlock_log.notice("Power assertion (assertion %ld, state %d)", assertion->identifier, assertion->systemState);
    if (assertion->systemState == SystemActivityAssertion::SystemState::awake) return assertion;
    auto_unlock_log.error("System sleep not reverted for %{public}@ (state %d)", purpose, assertion->systemState);
    return nullptr;
}
