#include "Daemon/stylus-setup/R509RunChain.h"

#include <bitset>

#include "Daemon/setup-agents/CardGate.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

using R509RunError::waits;
using enum R509Picture;

namespace {

constexpr int outOfBandPairType = 1;

}  // namespace

Result<void> R509RunChain::walk() {
    TRY(ensureScreenOn());
    interfaces.startUIService();
    TRY(ensureSystemUIState());
    TRY(ensureUIServiceStarted());
    session.logOnce(formatText("First pair?: %s", r509Text(session.needsEducationUI)));
    if (!session.pairedR509sIsEmpty) {
        session.pairedR509sIsEmpty = link.pairedR509s().empty();
        r509_log.notice("didSet pairedR509sIsEmpty: %{public}s", r509Text(session.pairedR509sIsEmpty));
    }
    TRY(session.needsEducationUI ? educationPath() : *session.pairedR509sIsEmpty ? firstPairPath() : replacementPath());
    session.setDidComplete();
    return {};
}

// Inside the stylus card.
Result<void> R509RunChain::educationPath() {
    TRY(ensureUnlocked());
    TRY(startViewService());
    TRY(ensureViewServiceStarted());
    screen.card = connecting;
    TRY(ensureBTOnOrAsk(screen.card));
    TRY(ensureMyBTAddressAvailable());
    ensureMyAddressSent();
    TRY(ensureAllDataFromR509());
    session.logOnce(formatText("COUNT: %d", session.oobd->size()));
    if (needsConsent()) (void)ensurePairingConsented(screen.card);

    link.startScanning();
    TRY(link.ensureDiscovered());
    TRY(link.ensureConnected());
    if (needsConsent()) TRY(ensurePairingConsented(screen.card));
    if (!*session.isPaired) TRY(ensurePaired());
    screen.card = paired;
    return {};
}

// With the pill alone.
Result<void> R509RunChain::firstPairPath() {
    session.logOnce("pairedR509sIsEmpty path");
    TRY(ensureUnlocked());
    screen.pill = connecting;
    TRY(ensureBTOnOrAsk(screen.pill));
    TRY(ensureMyBTAddressAvailable());
    ensureMyAddressSent();
    TRY(ensureAllDataFromR509());
    if (needsConsent()) (void)ensurePairingConsented(screen.pill);

    link.startScanning();
    TRY(link.ensureDiscovered());
    link.startBatteryScannerForPeripheral(*session.storePeripheral);
    TRY(link.ensureConnected());
    if (needsConsent()) TRY(ensurePairingConsented(screen.pill));
    TRY(ensurePaired());
    TRY(ensureBatteryInfo());
    screen.pill = paired;
    return {};
}

Result<void> R509RunChain::replacementPath() {
    session.logOnce("have a paired R509 path");
    screen.pill = connecting;
    TRY(ensureBTOnOrAsk(screen.pill));
    TRY(ensureMyBTAddressAvailable());
    const std::optional<std::string> pairedHash = hashOfPairedStylus();
    if (pairedHash && pairedHash == session.babyHash && interfaces.hasDrivexBatteryLevel()) {
        interfaces.show({.pill = paired});
        session.setSendsUIUpdates(false);
    }
    ensureMyAddressSent();
    TRY(ensureAllDataFromR509());

    link.startScanning();
    if (!link.ensureDiscovered()) {
        // The own one that is slow may not cost the pairing.
        const bool isAnother = session.babyHash && pairedHash && session.babyHash != pairedHash;
        if (isAnother && ensureMayReplace()) (void)link.ensureAllUnpaired();
        return waits();
    }
    TRY(*session.isPaired ? confirmPairedStylus() : replacePairedStylus());
    screen.pill = paired;
    return {};
}

std::optional<std::string> R509RunChain::hashOfPairedStylus() {
    const std::vector<bluetooth::PeripheralRef> paired = link.pairedR509s();
    const auto identifier = r509Default::get(r509Default::pairedID).to<std::string>();
    if (paired.empty() || identifier != paired.front()->identifier.text()) return std::nullopt;
    const auto hash = r509Default::get(*identifier).to<std::string>();
    if (hash) r509_log.notice("getHash: %@, sessionState.babyHash: %@", hash, session.babyHash.value_or("nil"));
    return hash;
}

Result<void> R509RunChain::confirmPairedStylus() {
    session.logOnce("isPaired block");
    const bool knowsCharge = !ensureBatteryInfo().error();
    if (knowsCharge) screen.pill = paired;
    TRY(link.ensureConnected());
    if (knowsCharge) return {};
    link.startBatteryScannerForPeripheral(*session.storePeripheral);
    return waits();
}

Result<void> R509RunChain::replacePairedStylus() {
    session.logOnce("not-isPaired block");
    link.startBatteryScannerForPeripheral(*session.storePeripheral);
    TRY(ensureMayReplace());
    (void)link.ensureAllUnpaired();
    TRY(link.ensureConnected());
    session.logOnce("not-isPaired block 2");
    TRY(link.ensureAllUnpaired());
    TRY(ensurePaired());
    return ensureBatteryInfo();
}

// The paired stylus gives way to another only on an unlocked tablet, and to one that asks only after the tap.
Result<void> R509RunChain::ensureMayReplace() {
    TRY(ensureUnlocked());
    if (needsConsent()) TRY(ensurePairingConsented(screen.pill));
    return {};
}

bool R509RunChain::isIgnored(std::string_view step, int place) {
    if (!session.sendsUIUpdates)
        session.logOnce(formatText("ignore %s, UI updates disabled for current session state", step), place);
    return !session.sendsUIUpdates;
}

Result<void> R509RunChain::ensureAttached() {
    session.logOnce("ensureAttached called");
    if (!session.attachment) return waits();
    session.logOnce("ensureAttached completed");
    return {};
}

Result<void> R509RunChain::ensureScreenOn() {
    if (isIgnored("ensureScreenOn")) return {};
    if (!systemMonitor.screenOn()) {
        session.logOnce("ensureScreenOn - screen is currently off");
        return waits();
    }
    session.logOnce("ensureScreenOn completed");
    return {};
}

Result<void> R509RunChain::ensureSystemUIState() {
    if (isIgnored("ensureSystemUIState")) return {};
    session.logOnce("ensureSystemUIState called");
    if (const std::uint32_t flags = SDStatusMonitor::sharedMonitor()->systemUIFlags(); flags & cardMask::stylus) {
        r509_log.notice(
            "ensureSystemUIState - not ready.\n(%{public}s) <- printSystemUIFlags,\n(%{public}s) <- printR509Flags",
            std::bitset<32>(flags).to_string(), std::bitset<32>(cardMask::stylus).to_string());
        return waits();
    }
    session.logOnce("ensureSystemUIState completed");
    return {};
}

Result<void> R509RunChain::ensureUIServiceStarted() {
    if (isIgnored("ensureHUDServiceStarted")) return {};
    session.logOnce("ensureUIServiceStarted called");
    if (interfaces.uiAgentConnection.expired()) return waits();
    session.logOnce("ensureUIServiceStarted completed");
    return {};
}

bool R509RunChain::isUnlocked(const BrambleSystemMonitor& systemMonitor) {
    const auto state = systemMonitor.systemLockState();
    return state == BrambleSystemMonitor::unlocked || state == BrambleSystemMonitor::keyBagDisabled;
}

Result<void> R509RunChain::ensureUnlocked() {
    session.logOnce("ensureUnlocked called");
    if (isUnlocked(systemMonitor)) {
        session.logOnce("ensureUnlocked completed");
        return {};
    }
    screen.pill = unlockPrompt;
    return waits();
}

Result<void> R509RunChain::startViewService() {
    if (!session.sendsUIUpdates) {
        r509_log.notice("ignore startViewService, UI updates disabled for current session state");
    } else if (session.plRemoteHandle) {
        r509_log.notice("plRemoteHandle ≠ nil");
    } else {
        session.plRemoteHandle = PLSRemoteAlertHandle::newHandleWithDefinition(
            {"com.velmar.Cardstage", "Cardstage.R509SetupViewControllerProxy"}, {});
        if (!session.plRemoteHandle) return R509RunError::fails();
        session.plRemoteHandle->addObserver(cardObserver);
        session.plRemoteHandle->activateWithContext();
    }
    return {};
}

// A card that does not come ends the session through its handle.
Result<void> R509RunChain::ensureViewServiceStarted() {
    if (isIgnored("ensureViewServiceStarted")) return {};
    session.logOnce("Waiting for view service");
    if (!session.remoteHandleActivated || !session.viewServiceKonduConnectionEstablished) return waits();
    session.logOnce("View service up and Kondu'd into daemon.");
    return {};
}

Result<void> R509RunChain::ensurePairingConsented(R509Picture& place, int callSite) {
    if (session.pairConsented) {
        session.logOnce("ensurePairingConsented completed");
        return {};
    }
    session.logOnce(formatText("ensurePairingConsented - inViewService: %s | run():%d",
                               r509Text(&place == &screen.card), callSite));
    place = question;
    return waits();
}

// The tap that consents also switches Bluetooth on.
Result<void> R509RunChain::ensureBTOnOrAsk(R509Picture& place) {
    if (link.ensureBTOn()) return {};
    TRY(ensureUnlocked());
    (void)ensurePairingConsented(place);
    return waits();
}

Result<void> R509RunChain::ensureMyBTAddressAvailable() {
    if (!systemMonitor.bluetoothAddressData()) {
        r509_log.notice("ensureMyBTAddressAvailable - bluetoothAddressData = nil");
        return waits();
    }
    session.logOnce("ensureMyBTAddressAvailable completed");
    return {};
}

void R509RunChain::ensureMyAddressSent() {
    if (!std::exchange(session.needsToSendBTAddress, false)) return;
    bleProvider.startBLEUpdates(*session.attachment, outOfBandPairType);
    session.needToStopBLEUpdates = true;
    r509_log.notice("ensureMyAddressSent - sent myAddress:  %@", toHex(*systemMonitor.bluetoothAddressData()));
    bleProvider.sendPairingInfo(*session.attachment, outOfBandPairType, *systemMonitor.bluetoothAddressData());
}

Result<void> R509RunChain::ensureAllDataFromR509() {
    session.logOnce("ensureAllDataFromR509 called");
    if (!session.r509BTAddr || !session.oobd) return waits();
    session.logOnce("ensureAllDataFromR509 completed");
    return {};
}

Result<void> R509RunChain::ensurePaired() {
    link.ensurePairingStarted();
    TRY(link.ensurePairingRequestHandled());
    return ensurePairingResultHandled();
}

Result<void> R509RunChain::ensurePairingResultHandled() {
    session.logOnce("ensurePairingResultHandled called");
    if (session.handledPairResult) return {};
    if (!session.didPairingSucceed) return waits();
    session.handledPairResult = true;
    r509_log.notice("ensurePairingResultHandled - pairingResult obtained");
    if (std::exchange(session.needToStopBLEUpdates, false)) {
        r509_log.notice("stopBLEUpdates after pair result");
        bleProvider.stopBLEUpdates(*session.attachment);
    }
    if (!*session.didPairingSucceed) return R509RunError::fails();
    session.logOnce("ensurePairingResultHandled completed");
    return {};
}

Result<void> R509RunChain::ensureBatteryInfo() {
    session.logOnce("ensureBatteryInfo called");
    if (!session.discoveredBatteryInfo && !interfaces.hasDrivexBatteryLevel()) return waits();
    session.logOnce("ensureBatteryInfo completed");
    return {};
}
