#pragma once

#include "Daemon/stylus-setup/R509Link.h"
#include "platform/sensors/BrambleSystemMonitor.h"

// One pass over the steps that pair an attached stylus, from the first to the one that has to wait. Each step notes in
// the session what it has done, so the next pass is through it at once; what the user should see then is the result.
// Made on the agent's queue, for one pass.
struct R509RunChain {
    Result<void> ensureAttached();
    Result<void> walk();  // all that follows; the error is an R509RunError
    static bool isUnlocked(const BrambleSystemMonitor& systemMonitor);

    SDR509SetupAgentSessionState& session;
    R509Interfaces& interfaces;
    R509Link& link;
    bluetooth::AccessoryProvider& bleProvider;
    const BrambleSystemMonitor& systemMonitor;
    std::weak_ptr<PLSRemoteAlertHandleObserver> cardObserver;
    R509Screen screen = {};

private:
    Result<void> educationPath();
    Result<void> firstPairPath();
    Result<void> replacementPath();
    Result<void> confirmPairedStylus();
    Result<void> replacePairedStylus();
    Result<void> ensureMayReplace();
    std::optional<std::string> hashOfPairedStylus();

    Result<void> ensureScreenOn();
    Result<void> ensureSystemUIState();
    Result<void> ensureUIServiceStarted();
    Result<void> ensureUnlocked();
    Result<void> startViewService();
    Result<void> ensureViewServiceStarted();
    Result<void> ensurePairingConsented(R509Picture& place, int callSite = __builtin_LINE());
    Result<void> ensureBTOnOrAsk(R509Picture& place);
    Result<void> ensureMyBTAddressAvailable();
    void ensureMyAddressSent();
    Result<void> ensureAllDataFromR509();
    Result<void> ensurePaired();
    Result<void> ensurePairingResultHandled();
    Result<void> ensureBatteryInfo();

    bool needsConsent() const { return session.oobdHasSize(16); }
    bool isIgnored(std::string_view step, int place = __builtin_LINE());
};
