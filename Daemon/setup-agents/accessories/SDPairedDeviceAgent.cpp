/*
 * Runs on both ends, and isWatch_ decides the part played: a watch sends its lock, wrist and
 * battery, a phone sends a request while no battery is published. Changes of state, new
 * connections and requests all go through qdnTriggerSync, which lets a coalescer gather them into
 * one qdnEnsureSynced. Incoming messages are checked for their sender and then applied field by
 * field, with changes passed to the status monitor. Both coalescers appear only after the start's
 * delay; triggers before that are dropped, and the first connection check makes up for them.
 */
#include "Daemon/setup-agents/accessories/SDPairedDeviceAgent.h"

#include <algorithm>

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/metrics/Metrics.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/values/KPACK.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

constexpr Duration coalescersDelay = 5s, syncAfterConnection = 10s;
constexpr BrambleCoalescer::Delays connectionDelays{500ms, 3s}, syncDelays{300ms, 3s};
constexpr int urgentPriority = 300;

// A value that is none of the three known texts, or is missing, is sent as unknown.
WristState ownWristState() {
    const std::string wrist = Facts().get(facts::wrist);
    return wrist == "on"           ? WristState::on
           : wrist == "off"        ? WristState::off
           : wrist == "undetected" ? WristState::detectDisabled
                                   : WristState::unknown;
}

// A new watch has no passcode, and yet its key bag counts as unlocked.
std::int32_t ownLockState() {
    // If the lock can't say whether there is a passcode, one is assumed, so the key bag's real
    // state is sent rather than "disabled".
    if (!DeviceLock().hasPasscode().valueOr(true)) return facts::bagDisabled;
    return static_cast<std::int32_t>(SDStatusMonitor::sharedMonitor()->deviceKeyBagState());
}

}  // namespace

std::shared_ptr<SDPairedDeviceAgent> SDPairedDeviceAgent::sharedAgent() {
    return Program::current().shared<SDPairedDeviceAgent>();
}

SDPairedDeviceAgent::SDPairedDeviceAgent()
    : queue_(Program::current().makeQueue("com.velmar.sharing.PairedDeviceAgent")),
      isWatch_(SFDeviceClassCodeGet() == SFDeviceClassWatch),
      startDelay_(queue_, [this] { startCoalescers(); }),
      connectionSyncDelay_(queue_, [this] {
          charging_log.notice("Triggering sync for connection");
          qdnTriggerSync();
      }) {
    setDispatchQueue(queue_);
}

void SDPairedDeviceAgent::activate(const std::shared_ptr<Queue>&) {
    charging_log.notice("Activate");
    // The caller's queue is ignored. The agent's state belongs to queue_, so the start is handed
    // over to it.
    queue_->async(weakly(this, [](SDPairedDeviceAgent& self) { self.onqueue_start(); }));
    activateService();
}

void SDPairedDeviceAgent::onqueue_start() {
    // The delegate may be called from here on, while the coalescers don't exist yet. Such reports
    // only reach the log, and startCoalescers checks the connection itself once the five seconds
    // are over.
    service_.addDelegate(*this, queue_);
    watchOwnState();
    startDelay_.arm(coalescersDelay);
}

void SDPairedDeviceAgent::watchOwnState() {
    powerSourceMonitor_.changeFlags = SFPowerSourceMonitor::anyChange;
    powerSourceMonitor_.foundHandler = [this](const SFPowerSource& source) { powerSourceChanged(source); };
    powerSourceMonitor_.changedHandler = [this](const SFPowerSource& source, std::uint32_t) {
        powerSourceChanged(source);
    };
    powerSourceMonitor_.lostHandler = [this](const SFPowerSource& source) {
        // Only the internal battery is ever sent, so the loss of another source means nothing.
        // Forgetting the last values also makes the battery count as changed when it is found
        // again, even with the same charge.
        if (source.type != kSFPowerSourceTypeInternalBattery) return;
        charging_log.notice("Internal power source lost");
        powerSourceMessage_.reset();
    };
    powerSourceMonitor_.activateWithCompletion(
        [](const Error& error) { charging_log.notice("Activated power source monitor (error: %@)", error); });
    // A phone never sends its own lock or wrist state, so only a watch listens for their changes.
    if (!isWatch_) return;
    ownLockChanges_ = NotificationCenter::current()->observeOn(queue_, kStatusKeyBagLockStatusChanged,
                                                               [this](const Notification&) { qdnTriggerSync(); });
    ownWristChanges_ = Facts().observe(facts::wrist, queue_, [this] { qdnTriggerSync(); });
}

void SDPairedDeviceAgent::powerSourceChanged(const SFPowerSource& source) {
    if (source.type != kSFPowerSourceTypeInternalBattery) return;
    charging_log.info("Internal power source %@\n%@", source, source.detailedDescription());
    const auto power = WatchMessage::Power::of(source);
    // Stores the new values and compares them with the old in one step. The first reading differs
    // from the empty optional and so always triggers a sync; later ones do so only if a value that
    // is sent has changed, which keeps other battery details from causing messages.
    if (std::exchange(powerSourceMessage_, power) == power)
        return charging_log.info("Power source values we care about didn't change");
    qdnTriggerSync();
}

void SDPairedDeviceAgent::startCoalescers() {
    qdnConnectionCoalescer_.emplace(queue_, connectionDelays, [this] {
        charging_log.info("Connection action handler called");
        qdnUpdateConnectedState();
    });
    qdnSyncCoalescer_.emplace(queue_, syncDelays, [this] {
        charging_log.info("Sync action handler called");
        qdnEnsureSynced();
    });
    // Stands in for all device reports dropped before the coalescers existed.
    qdnConnectionCoalescer_->trigger();
}

void SDPairedDeviceAgent::checkConnectionSoon(const char* changed) {
    charging_log.notice("QDN %{public}s changed on service %{public}@", changed, service_.topic);
    if (qdnConnectionCoalescer_) qdnConnectionCoalescer_->trigger();
}

// The first active device that is connected or nearby counts as the connected one. The loop still
// runs to its end, but only to log the others.
void SDPairedDeviceAgent::qdnUpdateConnectedState() {
    std::string connected;
    for (const QDNDevice& device : service_.devices()) {
        charging_log.info("Checking connection state for device %@, active %s, connected %s, nearby %s", device,
                          device.isActive, device.isConnected, device.isNearby);
        if (connected.empty() && device.isActive && (device.isConnected || device.isNearby))
            connected = device.uniqueIDOverride;
    }
    charging_log.info("New connected device ID %@, previous connected device ID %@", connected, connectedDeviceID_);
    // From none to A, nothing is cleared, so what A told before it counted as connected is kept,
    // and a sync is armed. From A to B, the state of A is cleared first, then a sync is armed for
    // B. From A to none, the state is cleared and the sync cancelled. From A to A, nothing
    // happens.
    const std::string previous = std::exchange(connectedDeviceID_, connected);

    // Also what a watch has told without ever counting as connected: nothing else would take that back.
    if (connected.empty() || (!previous.empty() && previous != connected)) clearWatchState();
    if (previous == connected) return charging_log.info("No change for connected QDN device");
    if (connected.empty()) {
        charging_log.notice("Paired device disconnected, clearing device state");
        return connectionSyncDelay_.cancel();
    }
    charging_log.notice("Paired device connected");
    // If the watch has reported its battery by itself within these ten seconds, the phone finds it
    // published and sends nothing.
    connectionSyncDelay_.arm(syncAfterConnection);
}

void SDPairedDeviceAgent::clearWatchState() {
    setLockState(unknownWatchLockState);
    watchBattery_.withdraw();
    setWristState(WristState::unknown);
}

// A trigger before the coalescer exists is lost, but the state isn't: lock and wrist are read when
// sending, and the battery waits in powerSourceMessage_. The sync after the first connection
// carries them all.
void SDPairedDeviceAgent::qdnTriggerSync() {
    if (qdnSyncCoalescer_) qdnSyncCoalescer_->trigger();
}

// A watch never asks, or the two would ask each other for ever.
void SDPairedDeviceAgent::qdnEnsureSynced() {
    // The state is read here, not when the trigger came, so several quick changes end in one
    // message with the latest values.
    if (isWatch_)
        qdnSendStateUpdate({.lockState = ownLockState(),
                            .wristState = static_cast<std::int64_t>(ownWristState()),
                            .power = powerSourceMessage_});
    else if (!watchBattery_.isPublished())
        qdnSendStateUpdate({.requestsInfo = true});
    else
        charging_log.info("No changes skipping sync");
}

void SDPairedDeviceAgent::qdnSendStateUpdate(const WatchMessage& message) {
    // The message is addressed to the default paired device, so without one there is nobody to
    // send to.
    const bool isPaired = std::ranges::any_of(service_.devices(), &QDNDevice::isDefaultPairedDevice);
    charging_log.info("Default paired device: %s", isPaired);
    if (!isPaired) return;
    const Dictionary update = message.dictionary();
    const Result<Bytes> data = KPACKEncoderCreateData(update);
    if (!data) return charging_log.error("State update encoding error: %ld", data.error().code);

    charging_log.notice("Sending state update %@", update);
    // A watch's update is its whole state and not a difference, so the next one makes good any
    // that was lost. The non-waking option goes with it, as none of this is worth waking the other
    // device for.
    const Result<std::string> identifier = service_.sendProtobuf(
        {*data, static_cast<std::uint16_t>(message.type)}, {std::string(QDNDefaultPairedDevice)}, urgentPriority,
        {{QDNSendMessageOptionTimeoutKey, QDNMaxMessageTimeout},
         {QDNSendMessageOptionQueueOneIdentifierKey, "com.velmar.sharing.DeviceStateUpdate"},
         {QDNSendMessageOptionNonWakingKey, true}});
    // Success here only means that the service took the message. The outcome comes later in
    // didSendWithSuccess, which logs it and doesn't send again.
    if (!identifier) return charging_log.error("Error sending state update (error: %@)", identifier.error());
    charging_log.notice("State update QDN message identifier: %{public}@", *identifier);
}

void SDPairedDeviceAgent::didSendWithSuccess(QDNService&, const Account& account, const std::string& identifier,
                                             bool success, const Error& error, const QDNMessageContext& context) {
    charging_log.info(
        "Sent QDN message (service %{public}@, account %@, identifier %{public}@, success %s, error %@, context %@)",
        service_.topic, account, identifier, success, error, context);
}

void SDPairedDeviceAgent::incomingUnhandledProtobuf(QDNService&, const Account& account, const QDNProtobuf& protobuf,
                                                    const std::string& fromID, const QDNMessageContext& context) {
    charging_log.notice("Incoming QDN message (service %{public}@, account %@, protobuf %@, fromID %@, identifier %@)",
                        service_.topic, account, protobuf, fromID, context.outgoingResponseIdentifier);
    // An unknown sender and an inactive one are both refused before decoding, or a second watch
    // could overwrite the state of the active one.
    if (const auto sender = service_.deviceForFromID(fromID); !sender || !sender->isActive)
        return charging_log.error("Ignoring a message that is not from the active paired device");
    if (const auto message = WatchMessage::decode(protobuf.data)) take(*message);
    // A message from the active device while none counts as connected suggests that the connection
    // state is out of date. If the new check still finds no device, it clears what this message
    // has just told.
    if (connectedDeviceID_.empty() && qdnConnectionCoalescer_) qdnConnectionCoalescer_->trigger();
}

// A message may carry any subset of the fields, and a missing one leaves the matching state as it
// was.
void SDPairedDeviceAgent::take(const WatchMessage& message) {
    // Only a later date replaces the one held. An empty optional sorts before any date, so the
    // first one received is always taken.
    if (message.animationDate > animationDateReceived_) {
        charging_log.notice("Animation date received over QDN: %{public}@", message.animationDate);
        animationDateReceived_ = message.animationDate;
    }
    if (message.lockState) setLockState(*message.lockState);
    if (message.power) watchBattery_.update(*message.power, message.powerUpdateID);
    if (message.wristState) setWristState(WristState{*message.wristState});
    if (message.dashboardEntry) SFMetricsLog(message.dashboardEntry->name, message.dashboardEntry->fields);
    // Goes through the coalescer like any change, so a request that arrives together with a change
    // of state gets one answer for both.
    if (message.requestsInfo) {
        charging_log.notice("Sending update for request");
        qdnTriggerSync();
    }
}

// The exchange returns the old value, so the monitor hears only of real changes; clearing an
// already unknown state tells it nothing.
void SDPairedDeviceAgent::setLockState(std::int32_t state) {
    if (lockStatePairedDevice_.exchange(state) != state)
        SDStatusMonitor::sharedMonitor()->updatePairedWatchLockState(state);
}

void SDPairedDeviceAgent::setWristState(WristState state) {
    if (wristStatePairedDevice_.exchange(state) != state)
        SDStatusMonitor::sharedMonitor()->updatePairedWatchWristState(state);
}

std::shared_ptr<kondu::Target> SDPairedDeviceAgent::exportedInterface() {
    return exportAs<SFPairedDeviceDaemonInterface>(this);
}

const kondu::Interface& SDPairedDeviceAgent::remoteObjectInterface() const {
    return kondu::interfaceOf<SFPairedDeviceClientInterface>();
}

void SDPairedDeviceAgent::connectionEstablished(const ConnectionRef& connection) {
    charging_log.notice("Paired device connection established %{public}@", clientName(connection->peer()));
}

void SDPairedDeviceAgent::connectionInvalidated(const ConnectionRef& connection) {
    charging_log.notice("Paired device connection invalidated %{public}@", clientName(connection->peer()));
}

// Answers at once with the latest date received, or none. It doesn't ask the watch, and a
// disconnection doesn't clear the date.
void SDPairedDeviceAgent::requestAnimationDateWithCompletion(kondu::Reply<std::optional<Date>, Error> completion) {
    completion(animationDateReceived_, {});
}

void SDPairedDeviceAgent::initialViewControllerDidAppear() { charging_log.notice("Initial view controller appeared"); }

void SDPairedDeviceAgent::initialViewControllerDidDisappear() {
    charging_log.notice("Initial view controller disappeared");
}

// Nothing is shown or kept: the reply is called at once with an empty error.
void SDPairedDeviceAgent::triggerChargingUIWithDismissHandler(kondu::Reply<Error> dismissHandler) {
    charging_log.notice("Affinor link disconnected, dismiss charging UI immediately");
    dismissHandler({});
}
