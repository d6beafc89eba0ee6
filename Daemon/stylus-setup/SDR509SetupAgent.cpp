#include "Daemon/stylus-setup/SDR509SetupAgent.h"

#include <cmath>

#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "Daemon/stylus-setup/R509RunChain.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/plinthos/Display.h"
#include "platform/plinthos/Names.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFDeviceModel.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr std::uint32_t tabletWithStylus = 3;
constexpr Duration sessionTimeLimit = 50s, bluetoothSettlingTime = 2s;
constexpr std::string_view stylusCardIdentifier = "com.velmar.Cardstage";

R509Session freshSession() { return std::make_unique<SDR509SetupAgentSessionState>(); }

}  // namespace

void addStylusRows(CoreRegistry& registry) {
    registry.features.push_back({.name = "stylus", .phase = Phase::last, .make = [] {
                                     SDR509SetupAgent::shared()->activate();
                                     return nullptr;
                                 }});
}

std::shared_ptr<SDR509SetupAgent> SDR509SetupAgent::shared() { return Program::current().shared<SDR509SetupAgent>(); }

SDR509SetupAgent::SDR509SetupAgent() : q_(Program::current().makeQueue("com.velmar.conveyd.r509setupagent")) {}

void SDR509SetupAgent::onQueue(std::function<void(SDR509SetupAgent&)> task) {
    q_->async(weakly(this, std::move(task)));
}

void SDR509SetupAgent::activate() {
    setDispatchQueue(q_);
    if ((isActive_ = canPairStylus())) {
        onQueue(&SDR509SetupAgent::begin);
        if (IsVelmarInternalBuild()) observeDebugNotifications();
        notifications_.push_back(
            NotificationCenter::current()->observeOn(q_, kStatusSystemUIChanged, [this](const Notification&) {
                r509_log.debug("kStatusSystemUIChanged");
                run();
            }));
        r509_log.notice("Activate");
    }
    activateService();  // else only to turn clients away, who would wait for ever
}

bool SDR509SetupAgent::canPairStylus() {
    if (const std::uint32_t code = SFDeviceModelCodeGet(); code != tabletWithStylus)
        r509_log.notice("Device model code (%d) does not support R509. Don't activate.", code);
    else if (!SDStatusMonitor::sharedMonitor()->r509PairingEnabled())
        r509_log.notice("OOBP disabled. Don't activate.");
    else
        return true;
    return false;
}

void SDR509SetupAgent::observeDebugNotifications() {
    const auto observe = [this](const char* name, Task effect) {
        notifications_.push_back(DistributedCenter::current()->observe(
            {.name = name, .queue = q_}, [name, effect = std::move(effect)](const DistributedNotification&) {
                r509_log.notice("%{public}s", name);
                effect();
            }));
    };
    observe("sharing.eraseR509Defaults", [this] {
        r509_log.notice("Erasing R509 setup defaults");
        raceyInternalUnpairPreviousR509s();
        r509Default::set(r509Default::hasEverShownEduUI, false);
        sessionState_ = freshSession();
    });
    observe("sharingCallBluetoothAddressChangedHandler", [this] { bluetoothAddressChanged(); });
    observe("conveyDisableR509UIUpdates", [this] { sessionState_->setSendsUIUpdates(false); });
    observe("sharing.setR509Defaults", [] {
        r509Default::set(r509Default::hasEverShownEduUI, true);
        Program::current().exit(0);
    });
    observe("sharing.simulateR509TapToPair", [this] { pairTapped(); });
}

void SDR509SetupAgent::begin() {
    sessionState_ = freshSession();
    checkHomeScreen();
    const auto turned = [this](screen::Orientation orientation) {
        interfaces_.setOrientation(static_cast<int>(orientation));
    };
    orientationObserver_ = screen::observeOrientation(q_, turned);
    turned(screen::orientation());
    observePowerSources();
    link_.emplace(sessionState_, interfaces_, q_, R509Link::Handlers{[this] { run(); }, [this] { resetState(); }});
    bluetooth::AccessoryProviderDelegate& delegate = *this;
    bleProvider_.emplace(delegate, q_);
    observeSystem();
}

void SDR509SetupAgent::observePowerSources() {
    const auto changed = [this](const SFPowerSource& source) {
        if (source.productID != kSFR509ProductID) return;
        interfaces_.setDrivexBatteryLevel(std::abs(source.chargeLevel));
        run();
    };
    powerSourceMonitor_.changeFlags = SFPowerSourceMonitor::anyChange;
    powerSourceMonitor_.foundHandler = [changed](const SFPowerSource& source) {
        r509_log.notice("Found power source: %@", source);
        changed(source);
    };
    powerSourceMonitor_.changedHandler = [changed](const SFPowerSource& source, std::uint32_t) { changed(source); };
    powerSourceMonitor_.lostHandler = [this](const SFPowerSource& source) {
        if (source.productID != kSFR509ProductID) return;
        r509_log.notice("Lost power source: %@", source);
        interfaces_.setDrivexBatteryLevel(std::nullopt);
    };
    powerSourceMonitor_.activateWithCompletion();
}

void SDR509SetupAgent::observeSystem() {
    r509_log.notice("Setting handlers on systemMonitor %@", systemMonitor_);
    systemMonitor_.systemLockStateChangedHandler = [this] {
        r509_log.debug("systemLockStateChanged");
        run();
    };
    systemMonitor_.bluetoothAddressChangedHandler = [this] { bluetoothAddressChanged(); };
    r509_log.notice(
        "Did set handlers on systemMonitor %@. bluetoothAddressChangedHandler: set, systemLockStateChangedHandler: set",
        systemMonitor_);
    systemMonitor_.screenOnChangedHandler = [this] {
        r509_log.notice("screenOnChangedHandler. on: %{public}s", r509Text(systemMonitor_.screenOn()));
        if (systemMonitor_.screenOn()) return run();
        interfaces_.stopUIService();
        resetState();
    };
    r509_log.notice("Activating systemMonitor %@", systemMonitor_);
    systemMonitor_.activateWithCompletion([this] {
        systemMonitorActivated_ = true;
        r509_log.notice("System monitor activated - Authed? %{public}s - (%@)",
                        r509Text(R509RunChain::isUnlocked(systemMonitor_)), systemMonitor_);
        run();
    });
}

void SDR509SetupAgent::checkHomeScreen() {
    if (plHasStarted_) return;
    const Error error = PLSCheckHomeScreenIsAlive().error();
    plHasStarted_ = !error;
    if (plHasStarted_)
        r509_log.notice("plHasStarted = true");
    else if (error.is(plinthos::errorDomain, static_cast<int>(plinthos::Failure::noHomeScreen)))
        r509_log.error("plPort = 0");
    else
        r509_log.error("The home screen is not alive: %{public}@", error);
}

void SDR509SetupAgent::run() {
    q_->assertCurrent();
    r509_log.debug("run()");
    sessionState_->logOnce("run() once");
    checkHomeScreen();
    if (!systemMonitorActivated_) return r509_log.notice("System monitor not activated. Bailing.");

    R509RunChain chain{*sessionState_, interfaces_,    *link_,
                       *bleProvider_,  systemMonitor_, std::static_pointer_cast<SDR509SetupAgent>(shared_from_this())};
    if (!sessionState_->didComplete) {
        Error obstacle;
        if (chain.ensureAttached()) {
            startSessionTimeout();
            obstacle = chain.walk().error();
        }
        interfaces_.show(chain.screen);
        if (obstacle.is(R509RunError::domain, R509RunError::failed)) {
            r509_log.error("run() failed");
            resetState();
        }
    }
    cleanup();
}

// The timer ends with its session, so it never fires for another one.
void SDR509SetupAgent::startSessionTimeout() {
    if (sessionState_->sessionTimeout) return;
    r509_log.notice("- startSessionTimeout");
    sessionState_->sessionTimeout.emplace(later(q_->engine.now(), sessionTimeLimit), std::nullopt, q_, [this] {
        r509_log.notice("- sessionTimeout fired");
        resetState();
    });
    sessionState_->sessionTimeout->resume();
}

void SDR509SetupAgent::resetState(Replay replay) {
    SDR509SetupAgentSessionState& old = *sessionState_;
    const bool didCompleteInitialPair = old.needsEducationUI && old.didComplete;
    r509_log.notice(
        "resetState. didComplete: %{public}s, didCompleteInitialPair: %{public}s, replayAttachEvent: %{public}s, "
        "currentID: %p",
        r509Text(old.didComplete), r509Text(didCompleteInitialPair), r509Text(replay == Replay::attachEvent), &old);
    link_->abandonPairing();
    if (!didCompleteInitialPair) releaseCard();
    if (old.attachment && old.needToStopBLEUpdates) {
        r509_log.notice("stopBLEUpdates in resetState.");
        bleProvider_->stopBLEUpdates(*old.attachment);
    }
    old.stopSessionTimeout();
    link_->stopScanning();
    old.stopBatteryScanner();

    const R509Session ended = std::exchange(sessionState_, freshSession());
    interfaces_.show({});
    if (replay == Replay::attachEvent) {
        sessionState_->attachment = old.attachment;
        sessionState_->babyHash = old.babyHash;
        sessionState_->setSendsUIUpdates(old.sendsUIUpdates);
        Semaphore().wait(bluetoothSettlingTime);
    } else {
        link_->replaceCentral();
    }
    onQueue(&SDR509SetupAgent::run);
}

// A card that hears of the failure takes itself down; any other would stay, and keep every later card out.
void SDR509SetupAgent::releaseCard() {
    interfaces_.showPairingFailure();
    const Handle& handle = sessionState_->plRemoteHandle;
    if (!handle) return;
    handle->removeObserver(*this);
    if (!sessionState_->sendsUIUpdates || sessionState_->viewServiceConnection.expired()) handle->invalidate();
}

void SDR509SetupAgent::cleanup() {
    SDR509SetupAgentSessionState& session = *sessionState_;
    if (!session.didComplete || std::exchange(session.didCleanup, true)) return;
    session.stopSessionTimeout();
    if (session.sendsUIUpdates) r509Default::set(r509Default::hasEverShownEduUI, true);
    session.stopBatteryScanner();
    link_->stopScanning();

    if (const auto earlier = r509Default::get(r509Default::pairedID).to<std::string>()) r509Default::set(*earlier, {});
    const std::string identifier = session.storePeripheral->identifier.text();
    r509Default::set(r509Default::pairedID, identifier);
    r509Default::set(identifier, session.babyHash ? Value(*session.babyHash) : Value());
    r509_log.notice("setHash: %@, forKey: %@", session.babyHash.value_or("nil"), identifier);
    link_->replaceCentral();
    r509_log.notice("Finished!!!");
}

void SDR509SetupAgent::raceyInternalUnpairPreviousR509s() {
    r509_log.notice("raceyInternalUnpairPreviousR509s...");
    link_->unpairAll();
    Semaphore().wait(bluetoothSettlingTime);
    interfaces_.setDrivexBatteryLevel(std::nullopt);
    sessionState_->lastSentBatteryPercentage = 0;
    link_->replaceCentral();
}

// The stylus makes its data from the address that it was sent.
void SDR509SetupAgent::bluetoothAddressChanged() {
    const std::optional<Bytes>& address = systemMonitor_.bluetoothAddressData();
    const bool wasSent = !sessionState_->needsToSendBTAddress;
    r509_log.notice("bluetoothAddressChanged %@, hasSentToR509? %{public}@", address ? toHex(*address) : "nil",
                    r509Text(wasSent));
    if (!wasSent || sessionState_->didComplete) return;
    sessionState_->needToResetFromBTAddrRotation = true;
    if (sessionState_->oobd) return resetState(Replay::attachEvent);
    r509_log.notice("Waiting for OOBD before replayAttachEvent");
}

void SDR509SetupAgent::accessoryAttached(const bluetooth::Attachment& attachment, const Dictionary& info,
                                         const Bytes& supportedPairTypes) {
    r509_log.notice("!!! Accessory attached: %@\nblePairingUUID: %@\naccInfoDict: %@\nsupportedPairTypes: %@",
                    attachment.accessoryUID, toHex(attachment.blePairingUUID), info, toHex(supportedPairTypes));
    checkHomeScreen();
    if (r509Default::get(r509Default::lastAttachUUIDKey) == Value(attachment.accessoryUID))
        return r509_log.notice("Got same accessoryUID for this attach. Ignoring.");
    r509Default::set(r509Default::lastAttachUUIDKey, attachment.accessoryUID);

    SDR509SetupAgentSessionState& session = *sessionState_;
    if (const std::string hash = info.get("ZUMAppBTPairingAccDeviceUID", ""); !hash.empty() && hash != "Unknown") {
        session.babyHash = hash;
        r509_log.notice("Received hash! setting on sessionState: %@", hash);
    }
    const bool coverIsOpen = !Facts().get(facts::coverClosed);
    const bool usherComplete = SDStatusMonitor::sharedMonitor()->isUsherCompleted();
    if (coverIsOpen) PLSUndimScreen();
    r509_log.notice("coverIsOpen: %{public}s, plStarted: %{public}s, usherComplete: %{public}s", r509Text(coverIsOpen),
                    r509Text(plHasStarted_), r509Text(usherComplete));
    session.setSendsUIUpdates(session.sendsUIUpdates && usherComplete && plHasStarted_ && coverIsOpen);
    session.lastSentBatteryPercentage = 0;
    link_->followPairingAgent();
    session.attachment = attachment;
    run();
}

void SDR509SetupAgent::accessoryDetached(const bluetooth::Attachment& attachment) {
    r509_log.notice("!!! Accessory detached: %@\nblePairingUUID: %@", attachment.accessoryUID,
                    toHex(attachment.blePairingUUID));
    resetState();
}

void SDR509SetupAgent::blePairingStateUpdate(std::uint32_t validMask, bool btRadioOn, int pairingState,
                                             bool pairingModeOn) {
    r509_log.notice(
        "!!! blePairingStateUpdate. pairingState: %d\nvalidMask: %d\npairingModeOn: %{public}s\nbtRadioOn: %{public}s",
        pairingState, validMask, r509Text(pairingModeOn), r509Text(btRadioOn));
}

void SDR509SetupAgent::blePairingInfoUpdate(const Array& pairInfoList) {
    r509_log.notice("!!! blePairingInfoUpdate. pairInfoList: %@", Value(pairInfoList));
    sessionState_->oobd.reset();
    if (pairInfoList.empty()) return r509_log.fault("blePairingInfoUpdate - No elements. Ignoring.");
    const Bytes* address = pairInfoList.front().as<Bytes>();
    if (!address) return r509_log.fault("blePairingInfoUpdate - Cannot convert to data. Ignoring.");
    if (address->size() != 6)
        return r509_log.fault("blePairingInfoUpdate - BT addr has wrong length (%d). Ignoring.", address->size());
    sessionState_->r509BTAddr = *address;
    r509_log.notice("r509BTAddr set. formatted: %@", toHex(*address));
    link_->lookUpStylus();
    run();
}

void SDR509SetupAgent::blePairingDataUpdate(int pairType, const Bytes& data) {
    r509_log.notice("!!! blePairingDataUpdate. pairType: %@\npairData: %d bytes", pairType, data.size());
    if (sessionState_->needToResetFromBTAddrRotation) {
        r509_log.notice("blePairingDataUpdate - needToResetFromBTAddrRotation");
        return resetState(Replay::attachEvent);
    }
    sessionState_->oobd = data;
    run();
}

bool SDR509SetupAgent::shouldAcceptNewConnection(const ConnectionRef& connection) {
    const std::string& caller = connection->peer().bundle;
    const bool accepts = isActive_ && (caller == stylusCardIdentifier || caller == kSFPillglassIdentifier);
    r509_log.notice("Kondu: shouldAcceptNewConnection: %{public}s. (%{public}s)", r509Text(accepts),
                    caller.empty() ? "nil" : caller);
    return accepts;
}

void SDR509SetupAgent::connectionEstablished(const ConnectionRef& connection) {
    r509_log.notice("Kondu: connectionEstablished");
    if (connection->peer().bundle == stylusCardIdentifier) {
        sessionState_->viewServiceConnection = connection;
        sessionState_->viewServiceKonduConnectionEstablished = true;
    } else {
        interfaces_.pillConnected(connection);
    }
    run();
}

// An old card or pill may go after its successor has come.
void SDR509SetupAgent::connectionInvalidated(const ConnectionRef& connection) {
    r509_log.notice("Kondu: connectionInvalidated");
    for (auto* place : {&sessionState_->viewServiceConnection, &interfaces_.uiAgentConnection})
        if (place->lock() == connection) place->reset();
    run();
}

void SDR509SetupAgent::enableBluetoothTapped() {
    r509_log.notice("enableBluetoothTapped");
    SDStatusMonitor::sharedMonitor()->setBluetoothEnabled(true);
}

void SDR509SetupAgent::pairTapped() {
    r509_log.notice("pairTapped");
    sessionState_->pairConsented = true;
    SDStatusMonitor::sharedMonitor()->setBluetoothEnabled(true);
    run();
}

// The card of a completed session stays observed, and its end must not end the next one.
void SDR509SetupAgent::remoteAlertHandleDidActivate(const Handle& handle) {
    onQueue([handle](SDR509SetupAgent& self) {
        r509_log.notice("remoteAlertHandleDidActivate");
        if (handle != self.sessionState_->plRemoteHandle) return;
        self.sessionState_->remoteHandleActivated = true;
        self.run();
    });
}

void SDR509SetupAgent::remoteAlertHandleDidDeactivate(const Handle& handle) {
    onQueue([handle](SDR509SetupAgent& self) {
        r509_log.notice("remoteAlertHandleDidDeactivate");
        if (handle == self.sessionState_->plRemoteHandle) self.resetState();
    });
}

void SDR509SetupAgent::remoteAlertHandleDidInvalidateWithError(const Handle& handle, const Error& error) {
    onQueue([handle, error](SDR509SetupAgent& self) {
        r509_log.error("remoteAlertHandle didInvalidateWithError: %{public}@", error ? error.description() : "nil");
        if (handle == self.sessionState_->plRemoteHandle) self.resetState();
    });
}
