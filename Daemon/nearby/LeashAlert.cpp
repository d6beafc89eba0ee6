#include "Daemon/nearby/LeashAlert.h"

#include "Daemon/nearby/KnownDevices.h"
#include "Daemon/nearby/NearbyLog.h"
#include "Daemon/status/Preferences.h"
#include "platform/alerts/UserAlerts.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Queues.h"

namespace {

constexpr Duration leashAbsenceMax = 10s;
constexpr std::string_view leashAlertIdentifier = "com.velmar.sharing.leash";

}  // namespace

LeashAlert::LeashAlert(std::shared_ptr<Queue> queue, KnownDevices& devices)
    : devices_(devices), timer_(std::move(queue), [this] { show(); }) {
    update();
}

void LeashAlert::update() {
    const auto paired = devices_.activePairedDevice();
    const bool away = paired && !paired->near && booleanValueForPreference("leashEnabled", false);
    if (std::exchange(missing_, away ? paired->info.id : "") == missing_) return;

    if (std::exchange(shown_, false)) SFMainQueue()->async([] { withdrawUserAlert(leashAlertIdentifier); });
    away ? timer_.arm(leashAbsenceMax) : timer_.cancel();
}

void LeashAlert::show() {
    const auto paired = devices_.activePairedDevice();
    if (!paired) return;
    shown_ = true;
    const UserAlert alert{
        .header = SFLocalizedStringForKey("LEASH_ALERT_TITLE"),
        .message = SFLocalizedFormat(SFLocalizedStringForKey("LEASH_ALERT_BODY"), {paired->info.name}),
        .defaultButton = SFLocalizedStringForKey("OK_BUTTON_TITLE"),
        .identifier = std::string(leashAlertIdentifier)};
    SFMainQueue()->async([alert] {
        if (const Result<void> shown = showUserAlert(alert, [](UserAlert::Answer) {}); !shown)
            gLogCategory_SDNearbyAgent.error("### The leash alert cannot be shown: %@", shown.error());
    });
}
