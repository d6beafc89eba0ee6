#pragma once

#include <map>

#include "Daemon/status/PushTimer.h"
#include "Daemon/status/SmallUtilities.h"
#include "platform/bluetooth/AccessoryProvider.h"
#include "platform/bluetooth/PairingAgent.h"
#include "platform/plinthos/RemoteAlertHandle.h"
#include "vuvidir/SFDeviceDiscovery.h"

namespace kondu {
class Connection;
}

// How a step of the chain ends when it is not done.
namespace R509RunError {
inline constexpr std::string_view domain = "R509RunError";
enum Code { inProgress = 1, failed };

inline Error waits() { return {std::string(domain), inProgress}; }
inline Error fails() { return {std::string(domain), failed}; }
}  // namespace R509RunError

// conveyd's defaults. Under the text of `pairedID` lies the `babyHash` of that stylus.
namespace r509Default {
inline constexpr std::string_view hasEverShownEduUI = "hasEverShownEduUI", pairedID = "PairedR509BLEID",
                                  lastAttachUUIDKey = "lastAttachUUIDKey";

Value get(std::string_view key);
void set(std::string_view key, Value value);  // a failure is logged
}  // namespace r509Default

// What the card or the pill shows.
enum class R509Picture { nothing, unlockPrompt, connecting, question, paired };

inline const char* r509Text(std::optional<bool> flag) { return !flag ? "nil" : *flag ? "true" : "false"; }

// All that is known of one attach of a stylus, and which steps have been taken for it. Lives on the agent's queue, and
// is replaced as a whole when the session ends.
class SDR509SetupAgentSessionState {
public:
    ~SDR509SetupAgentSessionState();

    // Writes the line the first time that this place in the code is reached in this session.
    void logOnce(std::string_view line, int place = __builtin_LINE(), const char* file = __builtin_FILE());

    void setSendsUIUpdates(bool sends);
    void setDidComplete();
    void stopSessionTimeout();
    void stopBatteryScanner();

    bool isStored(const bluetooth::Peripheral& peer) const;
    bool oobdHasSize(std::size_t size) const { return oobd && oobd->size() == size; }
    std::optional<std::string> formattedR509BTAddress() const;

    OnceManager om;
    const bool needsEducationUI = !r509Default::get(r509Default::hasEverShownEduUI).to<bool>().value_or(false);
    std::optional<PushableTimer> sessionTimeout;
    bool didComplete = false, didCleanup = false;

    // The attach.
    std::optional<bluetooth::Attachment> attachment;
    std::optional<std::string> babyHash;  // names the unit
    std::optional<Bytes> r509BTAddr, oobd;
    bool needsToSendBTAddress = true, needToStopBLEUpdates = false, needToResetFromBTAddrRotation = false;

    // The pairing.
    bluetooth::PeripheralRef storePeripheral, peerRequestingPairing;
    std::optional<bool> isPaired, pairedR509sIsEmpty, didPairingSucceed;
    bool ranHandleDiscover = false, ranEnsureConnected = false, ranEnsurePairingStarted = false;
    bool handledPairRequest = false, handledPairResult = false, startedUnpairProcess = false;
    std::map<Uuid, bluetooth::PeripheralRef> needingUnpair, needingDisconnect;

    // The battery.
    std::unique_ptr<SFDeviceDiscovery> btBatteryScanner;
    std::optional<SFBatteryInfo> discoveredBatteryInfo;
    double lastSentBatteryPercentage = 0;

    // Card and pill.
    bool sendsUIUpdates = true, pairConsented = false;
    R509Picture inCard = R509Picture::nothing;
    std::shared_ptr<PLSRemoteAlertHandle> plRemoteHandle;
    std::weak_ptr<kondu::Connection> viewServiceConnection;
    bool remoteHandleActivated = false, viewServiceKonduConnectionEstablished = false;
};

// The agent's place for the present session, which its parts refer to.
using R509Session = std::unique_ptr<SDR509SetupAgentSessionState>;
