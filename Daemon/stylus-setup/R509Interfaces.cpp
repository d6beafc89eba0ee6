#include "Daemon/stylus-setup/R509Interfaces.h"

#include "platform/kondu/Connection.h"
#include "platform/plinthos/SystemUIService.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/Logs.h"

namespace {

using enum R509Interfaces::Receiver;

SFR509UIProtocol::Edge edgeOfStylus(int orientation) {
    using enum SFR509UIProtocol::Edge;
    return orientation == 1 ? right : orientation == 2 ? left : orientation == 4 ? bottom : top;
}

std::string levelText(std::optional<double> level) { return level ? formatText("%g", *level) : "nil"; }

}  // namespace

bool R509Interfaces::mayTell(std::string_view operation, std::string_view detail) const {
    if (session_->sendsUIUpdates)
        r509_log.notice("%{public}s%{public}s", operation, detail);
    else
        r509_log.notice("ignore %{public}s, UI updates disabled for current session state", operation);
    return session_->sendsUIUpdates;
}

std::shared_ptr<SFR509UIProtocol> R509Interfaces::remote(Receiver receiver, std::string_view operation) const {
    const auto connection = (receiver == card ? session_->viewServiceConnection : uiAgentConnection).lock();
    if (!connection) return nullptr;
    return connection->remote<SFR509UIProtocol>([operation](const Error& error) {
        r509_log.error("remote proxy failed in %{public}s. Error: %@", operation, error);
    });
}

void R509Interfaces::send(Receiver receiver, std::string_view name, Operation operation) {
    updateStateRemotely(receiver);
    if (const auto proxy = remote(receiver, name)) (*proxy.*operation)();
}

void R509Interfaces::startUIService() {
    if (!session_->sendsUIUpdates)
        return session_->logOnce("ignore startUIService, UI updates disabled for current session state");
    if (!startKonduServiceCnx_) {
        r509_log.notice("startUIService. Screen on? %{public}@. startKonduServiceCnx: nil",
                        r509Text(Facts().get(facts::screenOn)));
        startKonduServiceCnx_ = kondu::Connection::toService(std::string(kSFPillglassIdentifier), queue_);
        startKonduServiceCnx_->invalidated = [] { r509_log.notice("startKonduServiceCnx invalidationHandler"); };
        startKonduServiceCnx_->interrupted = [] { r509_log.notice("startKonduServiceCnx interruptionHandler"); };
        startKonduServiceCnx_->resume();
    }
    startKonduServiceCnx_->remote<SystemUIServiceProtocol>()->startThisPleaseWithCallback([](const Error& error) {
        if (error)
            r509_log.notice("remoteObjectProxy finished with Kondu service. Message: %@", error);
        else
            r509_log.notice("EXCELLENT.");
    });
}

void R509Interfaces::stopUIService() {
    if (!mayTell("stopUIService")) return;
    const auto connection = uiAgentConnection.lock();
    if (!connection) return r509_log.notice("no UI service to stop");
    remote(pill, "stopUIService")->stopUIService();
    connection->invalidate();
    uiAgentConnection.reset();
    if (const auto start = std::exchange(startKonduServiceCnx_, nullptr)) start->invalidate();
}

void R509Interfaces::showPairingStarted(Receiver receiver) {
    if (mayTell("showPairingStarted", formatText(". willTransitionToEducation: %s", r509Text(receiver == card))))
        send(receiver, "showPairingStarted", &SFR509UIProtocol::showPairingStarted);
}

void R509Interfaces::showPairConsentPrompt(Receiver receiver) {
    if (mayTell("showPairConsentPrompt", formatText(". inViewService: %s", r509Text(receiver == card))))
        send(receiver, "showPairConsentPrompt", &SFR509UIProtocol::showPairConsentPrompt);
}

void R509Interfaces::showPairingSuccess() {
    if (mayTell("showPairingSuccess")) send(card, "showPairingSuccess", &SFR509UIProtocol::showPairingSuccess);
}

void R509Interfaces::showPairingFailure() {
    if (mayTell("showPairingFailure", " is called if a view controller exists. This is not necessarily an error."))
        send(session_->viewServiceConnection.expired() ? pill : card, "showPairingFailure",
             &SFR509UIProtocol::showPairingFailure);
}

void R509Interfaces::showSubsequentPairSuccess() {
    if (mayTell("showSubsequentPairSuccess"))
        send(pill, "showSubsequentPairSuccess", &SFR509UIProtocol::showSubsequentPairSuccess);
}

void R509Interfaces::showChargingStatus(Battery battery) {
    if (!mayTell("showChargingStatus") || uiAgentConnection.expired()) return;
    session_->hideBattery = battery == Battery::hidden;
    send(pill, "showChargingStatus", &SFR509UIProtocol::showChargingStatus);
}

void R509Interfaces::dismissChargingStatus() {
    r509_log.notice("dismissChargingStatus");
    if (const auto proxy = remote(pill, "dismissChargingStatus")) proxy->dismissChargingStatus();
}

void R509Interfaces::showUnlockPrompt() {
    if (mayTell("showUnlockPrompt") && std::exchange(session_->needsUnlockPrompt, false))
        send(pill, "showUnlockPrompt", &SFR509UIProtocol::showUnlockPrompt);
}

void R509Interfaces::dismissUnlockPrompt() {
    if (mayTell("dismissUnlockPrompt")) send(pill, "dismissUnlockPrompt", &SFR509UIProtocol::dismissUnlockPrompt);
}

void R509Interfaces::updateStateRemotely(Receiver receiver) {
    const auto proxy = remote(receiver, "updateStateRemotely");
    if (!proxy) return;
    r509_log.notice("updateStateRemotely. hideBattery: %{public}s", r509Text(session_->hideBattery));
    std::optional<double> advertised;
    if (session_->discoveredBatteryInfo) advertised = session_->discoveredBatteryInfo->batteryLevel;
    double& level = session_->lastSentBatteryPercentage;
    level = std::max(level, drivexBatteryLevel_.value_or(advertised.value_or(0)));
    const bool hiding = session_->hideBattery || (!drivexBatteryLevel_ && !advertised);
    r509_log.notice(
        "Sending R509 battery level: %g |\nDrivexLevel: %{public}s, advertisementLevel: %{public}s, lastSent: %g, "
        "hiding: %{public}s",
        level, levelText(drivexBatteryLevel_), levelText(advertised), level, r509Text(hiding));
    proxy->updateDeviceInfoWithName("Velmar Quillo", level, !hiding, edgeOfStylus(orientation_), 0);
}

void R509Interfaces::setOrientation(int orientation) {
    r509_log.notice("new orientation: %d", orientation);
    orientation_ = orientation;
    updateStateRemotely(pill);
}

void R509Interfaces::setDrivexBatteryLevel(std::optional<double> level) {
    drivexBatteryLevel_ = level;
    r509_log.notice("Update r509 status: %{public}@", levelText(level));
    updateStateRemotely(card);
    updateStateRemotely(pill);
}
