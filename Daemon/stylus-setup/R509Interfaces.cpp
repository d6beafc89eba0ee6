/*
 * Turns the screen wanted by the agent into messages to two remote views, the card and the pill.
 * show() compares each wanted picture with the one last recorded, the card's in the session and
 * the pill's in inPill_, and sends what the change needs. Each send() first pushes battery and
 * edge through updateStateRemotely() and then calls the operation. The pill's service is started
 * over one connection and reports back over another, which pillConnected() stores.
 */
#include "Daemon/stylus-setup/R509Interfaces.h"

#include "platform/kondu/Connection.h"
#include "platform/plinthos/SystemUIService.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/Logs.h"

namespace {

using enum R509Interfaces::Receiver;
using enum R509Picture;
using UI = SFR509UIProtocol;

SFR509UIProtocol::Edge edgeOfStylus(int orientation) {
    using enum SFR509UIProtocol::Edge;
    // Orientations other than 1, 2 and 4 give top, including the initial 0.
    return orientation == 1 ? right : orientation == 2 ? left : orientation == 4 ? bottom : top;
}

std::string levelText(std::optional<double> level) { return level ? formatText("%g", *level) : "nil"; }

}  // namespace

bool R509Interfaces::isSilenced(std::string_view operation) const {
    if (!session_->sendsUIUpdates)
        r509_log.notice("ignore %{public}s, UI updates disabled for current session state", operation);
    return !session_->sendsUIUpdates;
}

std::shared_ptr<SFR509UIProtocol> R509Interfaces::remote(Receiver receiver, std::string_view operation) const {
    const auto connection = (receiver == card ? session_->viewServiceConnection : uiAgentConnection).lock();
    // Both connections are held weakly, so a view that has gone yields null and callers skip the
    // message.
    if (!connection) return nullptr;
    // The error handler keeps a string_view, not a copy, so operation must outlive the proxy; the
    // callers here pass string literals.
    return connection->remote<SFR509UIProtocol>([operation](const Error& error) {
        r509_log.error("remote proxy failed in %{public}s. Error: %@", operation, error);
    });
}

void R509Interfaces::send(Receiver receiver, std::string_view name, Operation operation) {
    r509_log.notice("%{public}s", name);
    // State goes first, so the view has its battery level and edge before the picture changes.
    updateStateRemotely(receiver);
    if (const auto proxy = remote(receiver, name)) (*proxy.*operation)();
}

void R509Interfaces::startUIService() {
    if (!session_->sendsUIUpdates)
        return session_->logOnce("ignore startUIService, UI updates disabled for current session state");
    // The connection is made once and kept until stopUIService(); later calls repeat the start
    // message over it.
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
    if (isSilenced("stopUIService")) return;
    r509_log.notice("stopUIService");
    const auto connection = uiAgentConnection.lock();
    if (!connection) return r509_log.notice("no UI service to stop");
    // Cannot be null here, because the local connection keeps the weak pointer alive. The message
    // has to go out before the connection is invalidated.
    remote(pill, "stopUIService")->stopUIService();
    connection->invalidate();
    uiAgentConnection.reset();
    if (const auto start = std::exchange(startKonduServiceCnx_, nullptr)) start->invalidate();
    // Set directly, since showInPill(nothing) could send showPairingFailure to a pill that is
    // being stopped.
    inPill_ = nothing;
}

void R509Interfaces::pillConnected(const std::shared_ptr<kondu::Connection>& connection) {
    uiAgentConnection = connection;
    // A new pill has been sent no picture, so forgetting the old one makes the next show() send
    // the wanted one again.
    inPill_ = nothing;
}

void R509Interfaces::show(const R509Screen& wanted) {
    if (!session_->sendsUIUpdates)
        return session_->logOnce("ignore show, UI updates disabled for current session state");
    showInCard(wanted.card);
    showInPill(wanted.pill);
}

// The card begins with the stylus, takes its question down at the tap, and goes with its session.
void R509Interfaces::showInCard(R509Picture picture) {
    // Asking for nothing leaves the card as it is. From nothing to question sends
    // showPairingStarted and then showPairConsentPrompt; from question to connecting only records
    // the change.
    if (picture == nothing || picture == session_->inCard) return;
    const R509Picture before = std::exchange(session_->inCard, picture);
    if (before == nothing) send(card, "showPairingStarted", &UI::showPairingStarted);
    if (picture == question) send(card, "showPairConsentPrompt", &UI::showPairConsentPrompt);
    if (picture == paired) send(card, "showPairingSuccess", &UI::showPairingSuccess);
}

void R509Interfaces::showInPill(R509Picture picture) {
    // Replaced before anything is sent, because updateStateRemotely(), which runs in each send(),
    // reads inPill_ to decide whether to hide the battery.
    const R509Picture before = std::exchange(inPill_, picture);
    if (picture == before) return;
    if (before == unlockPrompt) send(pill, "dismissUnlockPrompt", &UI::dismissUnlockPrompt);
    switch (picture) {
        case nothing:
            // Leaving the unlock prompt has already sent its dismissal, so no failure is shown;
            // from other pictures, nothing means that pairing failed.
            if (before != unlockPrompt) send(pill, "showPairingFailure", &UI::showPairingFailure);
            return;
        case unlockPrompt:
            send(pill, "dismissChargingStatus", &UI::dismissChargingStatus);
            return send(pill, "showUnlockPrompt", &UI::showUnlockPrompt);
        case connecting: return send(pill, "showChargingStatus", &UI::showChargingStatus);
        case question: return send(pill, "showPairConsentPrompt", &UI::showPairConsentPrompt);
        case paired:
            send(pill, "showChargingStatus", &UI::showChargingStatus);
            return send(pill, "showSubsequentPairSuccess", &UI::showSubsequentPairSuccess);
    }
}

void R509Interfaces::showPairingFailure() {
    // The connection is tested first, so without a card there is no log line about silenced
    // updates either.
    if (!session_->viewServiceConnection.expired() && !isSilenced("showPairingFailure"))
        send(card, "showPairingFailure", &UI::showPairingFailure);
}

void R509Interfaces::updateStateRemotely(Receiver receiver) {
    const auto proxy = remote(receiver, "updateStateRemotely");
    if (!proxy) return;
    const bool hideBattery = inPill_ == connecting || inPill_ == question;
    r509_log.notice("updateStateRemotely. hideBattery: %{public}s", r509Text(hideBattery));
    std::optional<double> advertised;
    if (session_->discoveredBatteryInfo) advertised = session_->discoveredBatteryInfo->batteryLevel;
    double& level = session_->lastSentBatteryPercentage;
    // The level sent never falls until the stored value is reset, and the Drivex level outranks
    // the advertised one even when lower. With 0.5 last sent, Drivex 0.3 and advertised 0.8, the
    // result is max(0.5, 0.3) = 0.5.
    level = std::max(level, drivexBatteryLevel_.value_or(advertised.value_or(0)));
    // With neither source known, the old level is still passed along but marked as hidden.
    const bool hiding = hideBattery || (!drivexBatteryLevel_ && !advertised);
    r509_log.notice(
        "Sending R509 battery level: %g |\nDrivexLevel: %{public}s, advertisementLevel: %{public}s, lastSent: %g, "
        "hiding: %{public}s",
        level, levelText(drivexBatteryLevel_), levelText(advertised), level, r509Text(hiding));
    proxy->updateDeviceInfoWithName("Velmar Quillo", level, !hiding, edgeOfStylus(orientation_), 0);
}

void R509Interfaces::setOrientation(int orientation) {
    r509_log.notice("new orientation: %d", orientation);
    orientation_ = orientation;
    // The card gets the new edge with its next update.
    updateStateRemotely(pill);
}

void R509Interfaces::setDrivexBatteryLevel(std::optional<double> level) {
    // An empty level makes updateStateRemotely() fall back to the advertised one.
    drivexBatteryLevel_ = level;
    r509_log.notice("Update r509 status: %{public}@", levelText(level));
    updateStateRemotely(card);
    updateStateRemotely(pill);
}
