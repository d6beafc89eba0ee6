#include "Daemon/auto-unlock-keys/LTKExchange.h"

#include "Daemon/auto-unlock-keys/LongTermKeys.h"
#include "Daemon/auto-unlock-keys/TravellingLTKs.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/followup/FollowUps.h"
#include "platform/keychain/Loopkeep.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFAutoUnlockDevice.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr std::uint32_t exchangeVersion = 2;
constexpr double ltkRequestTimeoutSeconds = 45;

void postStateRepairFollowUp() {
    auto_unlock_log.notice("Posting follow up");
    QDPFollowUpContext context = QDPFollowUpContext::contextForStateRepair();
    context.shouldNotify = context.force = true;
    if (const auto posted = QDPFollowUpController().postFollowUpWithContext(context); !posted)
        auto_unlock_log.error("Error posting follow up %@", posted.error());
}

Dictionary flagsOf(const SDAutoUnlockLTKResponse& response) {
    Dictionary flags;
    for (const auto& [key, flag] : {std::pair{SDAutoUnlockVKXManagerCompanionViewSyncing, &response.viewState},
                                    {SDAutoUnlockVKXManagerCompanionNeedsUnlock, &response.needsUnlock},
                                    {SDAutoUnlockVKXManagerCompanionCurrentlySyncing, &response.currentlySyncing}})
        if (flag->has()) flags[key] = flag->value();
    return flags;
}

}  // namespace

LTKExchange::LTKExchange(std::shared_ptr<SDAutoUnlockTransport> transport, LongTermKeys& ltks)
    : transport_(std::move(transport)), ltks_(ltks), monitor_(SDStatusMonitor::sharedMonitor()) {}

void LTKExchange::didReceivePayload(const Bytes& payload, std::uint16_t type, const DeviceID& deviceID) {
    switch (type) {
        case SDAutoUnlockMessageTypeLTKRequest: return handleLTKRequest(payload, deviceID);
        case SDAutoUnlockMessageTypeLTKResponse: return handleLTKResponse(payload, deviceID);
        case SDAutoUnlockMessageTypeDeviceFirstUnlocked: return;
        default: auto_unlock_log.error("VKX Manager received unknown type");
    }
}

void LTKExchange::sendToPairedDevice(SDAutoUnlockOutgoingMessage message, std::string_view failureFormat) {
    message.toDevice = QDNDefaultPairedDevice;
    message.sessionID = Uuid::parse(SDAutoUnlockTransport::keysSessionID);
    transport_->sendPayloadWithErrorHandler(
        message, [failureFormat](const Error& error) { auto_unlock_log.error(failureFormat, error); });
}

void LTKExchange::sendDeviceFirstUnlocked() {
    SDAutoUnlockDeviceFirstUnlocked record;
    record.version = 1;
    sendToPairedDevice({.payload = record.data(), .type = SDAutoUnlockMessageTypeDeviceFirstUnlocked},
                       "Failed to send first unlocked message (error: %@)");
}

// The phone's side

void LTKExchange::handleLTKRequest(ByteView payload, const DeviceID& senderID) {
    // A watch learns keys from its phone alone, and a computer from the keychain.
    if (role_ != AutoUnlockRole::companion)
        return auto_unlock_log.error("LTK request of %@ to a device that serves no watch", senderID);
    const auto request = proto::decodeOrEmpty<SDAutoUnlockLTKRequest>(payload);
    SDAutoUnlockLTKResponse response;
    if (!monitor_->deviceWasUnlockedOnce()) {
        if (!request.checkViewState) return auto_unlock_log.notice("Companion not first unlocked, not sending LTKs");
        auto_unlock_log.notice("Companion not first unlocked, responding with state");
        response.needsUnlock = true;
        return sendLTKResponse(response);
    }

    const Bytes watchLTK = request.ltk.value();
    if (!request.localID.has() || watchLTK.empty())
        return auto_unlock_log.error("LTK request missing info (local ID %{public}@, ltk %{public}@)",
                                     flagText(request.localID.has()), flagText(!watchLTK.empty()));
    if (request.localID.value() != senderID)
        return auto_unlock_log.error("LTK request of %@ is about another device", senderID);

    const Dictionary ltks = ltksForRequest(request, ltks_.localDeviceID());
    std::vector<DeviceID> devices;
    for (const Entry& entry : ltks) devices.push_back(entry.key);
    auto_unlock_log.notice("Sending LTKs for devices to Watch: %@", SFCompactStringFromCollection(devices));
    addViewState(request, response);
    if (const Result<Bytes> data = plist::write(ltks)) {
        response.ltkData = *data;
        sendLTKResponse(response);
    }

    const std::string name = transport_->activeDevice().value_or(QDNDevice()).name;
    const auto info = unlockKeychain::newLTKInfo(watchLTK, request.ltkID.get());
    const bool stored = ltks_.storeLongTermKey(info, senderID, name);
    auto_unlock_log.notice("Stored Watch LTK %{public}@", flagText(stored));
    if (!stored) return auto_unlock_log.error("Failed to store Watch LTK");
    ltks_.updateRemoteLTKs();
}

void LTKExchange::addViewState(const SDAutoUnlockLTKRequest& request, SDAutoUnlockLTKResponse& response) {
    if (!request.checkViewState) return auto_unlock_log.notice("View sync state not requested");
    response.viewState = LoopkeepCCIsKinvaleUnlockSyncing();
    response.needsUnlock = false;
    response.currentlySyncing = false;
    if (!response.viewState) return postStateRepairFollowUp();

    auto_unlock_log.notice("View syncing");
    if (!keychainNeedsSyncingForRequest(request)) return;
    response.currentlySyncing = keyBagHold_.holdNowOrAtUnlock();
    response.needsUnlock = !response.currentlySyncing;
}

void LTKExchange::sendLTKResponse(SDAutoUnlockLTKResponse response) {
    response.version = exchangeVersion;
    auto_unlock_log.notice("Sending LTK Response %{public}@", response);
    sendToPairedDevice({.payload = response.data(),
                        .type = SDAutoUnlockMessageTypeLTKResponse,
                        .queueOneID = "com.velmar.sharing.auto-unlock.watch-ltk-response"},
                       "Failed to send LTK response");
}

// The watch's side

void LTKExchange::fetchLTKsFromCompanionForDeviceID(const LTKFetch& fetch) {
    if (role_ != AutoUnlockRole::key) return;
    SDAutoUnlockLTKRequest request;
    request.version = exchangeVersion;
    request.localID = ltks_.localDeviceID();
    request.ltk = ltks_.localLTK();
    if (!request.ltk.has()) return auto_unlock_log.notice("Not asking for LTKs without a local LTK");
    if (const auto ltkID = unlockKeychain::longTermKeyIDForDeviceID(request.localID.value()))
        request.ltkID = SDAutoUnlockDataFromUUID(*ltkID);

    request.remoteDeviceID = fetch.deviceID;
    if (fetch.checkViewState) request.checkViewState = true;
    if (fetch.needsLTK) request.needsLTK = true;
    if (fetch.remoteNeedsLTK) request.remoteNeedsLTK = true;
    sendToPairedDevice({.payload = request.data(),
                        .type = SDAutoUnlockMessageTypeLTKRequest,
                        .timeoutSeconds = ltkRequestTimeoutSeconds},
                       "Failed to send LTK request (error: %@)");
}

void LTKExchange::handleLTKResponse(ByteView payload, const DeviceID& senderID) {
    if (role_ != AutoUnlockRole::key) return;
    if (senderID != transport_->pairedDeviceID())
        return auto_unlock_log.error("LTK response from %@, which is not the paired device", senderID);
    const auto response = proto::decode<SDAutoUnlockLTKResponse>(payload);
    if (!response) return auto_unlock_log.error("LTK response cannot be read");

    std::vector<DeviceID> stored;
    for (const Entry& entry : plist::readDictionary(response->ltkData.value()).valueOr({})) {
        // A device that is not listed yet may still turn out to be a computer.
        const QDNDevice device = transport_->qdnDeviceForUniqueID(entry.key).value_or(QDNDevice());
        if (SFAutoUnlockDeviceTypeForModel(device.modelIdentifier) != SFAutoUnlockDeviceType::computer) continue;
        if (ltks_.storeReceivedLTKs(entry.value, entry.key, device.name)) stored.push_back(entry.key);
    }
    ltks_.updateRemoteLTKs();
    for (const DeviceID& deviceID : stored) ltks_.checkRemoteLTKForDeviceID(deviceID);
    NotificationCenter::current()->post(SDAutoUnlockVKXManagerWatchLTKsUpdatedNotification, nullptr,
                                        flagsOf(*response));
}
