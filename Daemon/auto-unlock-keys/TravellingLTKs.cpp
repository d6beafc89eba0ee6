#include "Daemon/auto-unlock-keys/TravellingLTKs.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/auto-unlock-keys/UnlockKeychain.h"
#include "platform/keychain/Loopkeep.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {

// As the keychain has them: not signed.
struct TravellingLTKs {
    std::optional<Bytes> legacy, modern;
    std::optional<Date> legacyModified, modernModified;
    std::optional<std::string> ltkID;

    static void fields(auto& keys, auto field) {
        field("LTK Data", keys.legacy);
        field("LTK Mod Date", keys.legacyModified);
        field("Modern LTK Data", keys.modern);
        field("Modern LTK Mod Date", keys.modernModified);
        field("LTK ID", keys.ltkID);
    }
};

TravellingLTKs travellingLTKsOf(const std::string& deviceID) {
    const std::optional<Uuid> ltkID = unlockKeychain::longTermKeyIDForDeviceID(deviceID);
    return {unlockKeychain::anyLongTermKeyForDeviceID(deviceID),
            unlockKeychain::longTermKeyForDevice(deviceID, LTKView::modern),
            unlockKeychain::modificationDataForDeviceID(deviceID, LTKView::legacy),
            unlockKeychain::modificationDataForDeviceID(deviceID, LTKView::modern),
            ltkID ? std::optional(ltkID->text()) : std::nullopt};
}

bool isPending(const Result<bool>& answer, std::string_view failureFormat) {
    if (!answer) auto_unlock_log.error(failureFormat, answer.error());
    return answer.valueOr(false);
}

bool pendingSendForPeer(const LoopkeepPeerInfo& peer) {
    return isPending(LoopkeepCCSendToPeerIsPending(peer), "LoopkeepCCSendToPeerIsPending error: %@");
}

bool pendingReceiveForPeer(const LoopkeepPeerInfo& peer) {
    return isPending(LoopkeepCCMessageFromPeerIsPending(peer), "LoopkeepCCMessageFromPeerIsPending error: %@");
}

std::optional<LoopkeepPeerInfo> keychainPeerFor(const std::string& deviceID) {
    std::optional<LoopkeepPeerInfo> found;
    std::vector<std::string> all;
    for (const LoopkeepPeerInfo& peer : LoopkeepCCCopyPeerPeerInfo().valueOr({})) {
        all.push_back(LoopkeepPeerInfoCopyDeviceID(peer));
        if (all.back() == deviceID) found = peer;
    }
    auto_unlock_log.notice("Keychain peers %@", SFCompactStringFromCollection(all));
    if (!found) auto_unlock_log.error("Unable to find keychain peer (QDN device ID: %@)", deviceID);
    return found;
}

}  // namespace

Dictionary ltksForRequest(const SDAutoUnlockLTKRequest& request, const std::optional<std::string>& localDeviceID) {
    std::set<std::string> devices{request.remoteDeviceID.value()};
    if (!request.remoteDeviceID.has())
        devices = unlockKeychain::keychainDevices(LTKView::legacy, localDeviceID).valueOr({});
    devices.erase(request.localID.value());

    Dictionary ltks;
    for (const std::string& deviceID : devices) {
        const TravellingLTKs keys = travellingLTKsOf(deviceID);
        if (!keys.legacy && !keys.modern)
            auto_unlock_log.error("Missing ltk for deviceID: %@", deviceID);
        else
            ltks[deviceID] = keys.legacy && request.version == 1 ? Value(*keys.legacy) : recordFields::encode(keys);
    }
    return ltks;
}

bool storeReceivedLTKs(const Value& received, const std::string& deviceID, std::string_view name) {
    const Dictionary* fields = received.as<Dictionary>();
    const auto keys = fields ? recordFields::decode<TravellingLTKs>(*fields) : TravellingLTKs{received.to<Bytes>()};
    const std::optional<Uuid> ltkID = Uuid::parse(keys.ltkID.value_or(""));

    bool storedAny = false;
    for (const LTKView& view : bothLTKViews) {
        const std::optional<Bytes>& key = view == LTKView::legacy ? keys.legacy : keys.modern;
        if (!key || key->empty()) continue;
        const auto info =
            unlockKeychain::newLTKInfo(*key, ltkID ? std::optional(SDAutoUnlockDataFromUUID(*ltkID)) : std::nullopt);
        storedAny |= unlockKeychain::storeLongTermKey(info, deviceID, name, {&view, 1});
    }
    return storedAny;
}

bool keychainNeedsSyncingForRequest(const SDAutoUnlockLTKRequest& request) {
    if (!request.remoteDeviceID.has() || (!request.needsLTK && !request.remoteNeedsLTK)) return false;
    const std::optional<LoopkeepPeerInfo> peer = keychainPeerFor(request.remoteDeviceID.value());
    if (!peer) return false;

    const bool awaitsKey = request.needsLTK && pendingReceiveForPeer(*peer);
    if (awaitsKey) auto_unlock_log.notice("LTK waiting to be received");
    if (!request.remoteNeedsLTK) return awaitsKey;
    auto_unlock_log.notice("LTK needs to be sent");
    if (!pendingSendForPeer(*peer)) auto_unlock_log.error("Nothing queued to be sent, re-added LTK");
    return true;
}
