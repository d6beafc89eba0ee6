#include "Daemon/nearby/CoordinatedAlert.h"

#include <algorithm>

#include "Daemon/metrics/MetricIdentifiers.h"
#include "Daemon/metrics/ProximityRecords.h"
#include "Daemon/nearby/KnownDevices.h"
#include "Daemon/nearby/NearbyLog.h"
#include "Daemon/nearby/OwnAdvertisements.h"
#include "Daemon/status/Preferences.h"
#include "platform/metrics/Metrics.h"
#include "vuvidir/SFCoordinatedAlertRequest.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

constexpr Duration alertScanTime = 1s;
constexpr std::uint32_t levelUnknown = 0, levelDisabled = 1, levelVeryActive = 11;

struct AlertDecision {
    std::uint32_t level = levelUnknown;
    std::int32_t otherDevices = -1;
    bool bestIsMe = true, forPhoneCall = false, veryActive = false;
};

void submit(std::uint32_t alertType, const AlertDecision& decision) {
    gLogCategory_SDNearbyAgent.info("Coordinated alert %d: level %d, other devices %d, best is me: %s", alertType,
                                    decision.level, decision.otherDevices, decision.bestIsMe);
    QMTSharingCoordinatedAlertResult record;
    record.eventType = alertType;
    record.activityLevel = decision.level;
    record.otherDevices = decision.otherDevices;
    record.bestIsMe = decision.bestIsMe;
    record.skipScanPhoneCall = decision.forPhoneCall;
    record.skipScanVeryActive = decision.veryActive;
    SFQMTSubmit(metricID::coordinatedAlertResult, record);
}

// Nothing: it takes a scan.
std::optional<AlertDecision> decisionWithoutScan(std::uint32_t alertType, KnownDevices& devices) {
    if (!booleanValueForPreference("caEnabled", true)) return AlertDecision{.level = levelDisabled};
    if (alertType == SFAlertTypePhoneCall) return AlertDecision{.forPhoneCall = true};
    if (const std::uint32_t level = currentActivityLevel(); level >= levelVeryActive)
        return AlertDecision{.level = level, .veryActive = true};
    if (std::ranges::none_of(devices.all(), &ether::KnownPeer::own)) return AlertDecision();
    return std::nullopt;
}

}  // namespace

CoordinatedAlert::CoordinatedAlert(Sightings& sightings, std::uint32_t alertType, std::function<void(bool)> decided)
    : sightings_(sightings),
      alertType_(alertType),
      decided_(std::move(decided)),
      timer_(sightings.queue, [this] { finish(); }) {
    if (const auto decision = decisionWithoutScan(alertType, sightings.knownDevices)) {
        submit(alertType, *decision);
        decided_(true);
        return;
    }
    const auto sighted = [this](const SFBLEDevice& device) {
        levels_[device.identifier] = device.advertisementFields.get(adField::activity, levelUnknown);
    };
    scan_ = sightings.scans.join(bluetooth::Kind::nearbyInfo, {.purpose = "CoordinatedAlert", .sighted = sighted});
    timer_.arm(alertScanTime);
}

void CoordinatedAlert::finish() {
    scan_.cancel();
    const std::uint32_t level = currentActivityLevel();
    const bool outdone = std::ranges::any_of(levels_, [&](const auto& heard) {
        const auto peer = heard.second > level ? sightings_.knownDevices.ownOrPaired(heard.first) : std::nullopt;
        return peer && peer->own;
    });
    const bool bestIsMe = booleanValueForPreference("caForce", !outdone);
    submit(alertType_, {level, static_cast<std::int32_t>(levels_.size()), bestIsMe});
    decided_(bestIsMe);
}
