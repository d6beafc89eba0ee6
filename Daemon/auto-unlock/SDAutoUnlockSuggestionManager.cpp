#include "Daemon/auto-unlock/SDAutoUnlockSuggestionManager.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock/AutoUnlockAdvertising.h"
#include "Daemon/auto-unlock/SuggestionRecords.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr char suggestionServiceClient[] = "com.velmar.sharing.auto-unlock-suggestion-manager";
constexpr Duration suggestionServiceTime = 30s;
constexpr std::uint32_t startAdvertisingVersion = 2;

}  // namespace

OfferedDevice::OfferedDevice(std::shared_ptr<Queue> queue, std::string_view name)
    : name_(name), timer_(std::move(queue), [this] {
          auto_unlock_log.notice("%{public}@ device timer fired", name_);
          clear();
      }) {}

void OfferedDevice::set(std::string deviceID, Duration lifetime) {
    deviceID_ = std::move(deviceID);
    timer_.arm(lifetime);
}

bool OfferedDevice::take(const std::string& deviceID) {
    if (deviceID_ != deviceID) return false;
    clear();
    return true;
}

void OfferedDevice::clear() {
    auto_unlock_log.notice("%{public}@ device ID cleared", name_);
    deviceID_.reset();
    timer_.cancel();
}

SDAutoUnlockSuggestionManager::SDAutoUnlockSuggestionManager(AutoUnlockContextRef context,
                                                             AutoUnlockAdvertising& advertising)
    : context_(std::move(context)),
      suggestionManagerQueue_(context_->queue->program.makeQueue(
          "com.velmar.conveyd.auto-unlock.suggestion-manager-queue", context_->queue)),
      advertising_(advertising),
      serviceTimer_(suggestionManagerQueue_, context_->whileAlive([this] { invalidateSuggestionService(); })) {}

void SDAutoUnlockSuggestionManager::start() {
    context_->transport->addClient(weak_from_this(), std::string(suggestionManagerSessionID));
}

// Suggesting

bool SDAutoUnlockSuggestionManager::suggestionsEnabled() {
    return booleanValueForPreference("AUSuggestionsEnabled", true);
}

bool SDAutoUnlockSuggestionManager::ignoreBackOff() {
    return booleanValueForPreference("AUSuggestionsIgnoreBackoff", false);
}

bool SDAutoUnlockSuggestionManager::shouldSendRequestsForDeviceID(const std::string& deviceID) const {
    const bool enabled = context_->keys->deviceEnabledAsKey(deviceID);
    auto_unlock_log.notice("Should send request (device: %@ enabled: %{public}@)", deviceID, flagText(enabled));
    return !enabled && canSuggestForDeviceID(deviceID);
}

void SDAutoUnlockSuggestionManager::sendStartAdvertisingToDeviceID(const std::string& deviceID) const {
    SDAutoUnlockStartAdvertising message;
    message.version = startAdvertisingVersion;
    context_->transport->sendPayloadWithErrorHandler(
        {.payload = message.data(),
         .toDevice = deviceID,
         .type = SDAutoUnlockMessageTypeStartAdvertising,
         .sessionID = Uuid::parse(suggestionManagerSessionID),
         .timeoutSeconds = toSeconds(SDAutoUnlockMessageTimeout)},
        [deviceID](const Error&) {
            auto_unlock_log.error("Error sending message to start advertising to %@", deviceID);
        });
}

void SDAutoUnlockSuggestionManager::startScanningForQDNDeviceIDs(const std::vector<std::string>& deviceIDs) {
    if (scan_) {
        auto_unlock_log.notice("Already scanning for suggestions");
        return scan_->prolong();
    }
    std::set<Uuid> bluetoothIDs;
    for (const SFAutoUnlockDevice& device : context_->directory->autoUnlockEligibleDevices())
        if (std::ranges::count(deviceIDs, device.uniqueID) > 0) bluetoothIDs.insert(device.bluetoothID.value());
    if (bluetoothIDs.empty()) return auto_unlock_log.notice("No devices to scan for, not starting suggetion scanner");

    scan_.emplace(context_, suggestionManagerQueue_, bluetoothIDs, [this](std::vector<SFAutoUnlockDevice> foundPeers) {
        if (!foundPeers.empty()) {
            auto_unlock_log.notice("Suggestion Found Peers %d, first %@", foundPeers.size(), foundPeers.front());
            postSuggestionNotification(foundPeers.front());
        }
        scan_.reset();
    });
}

void SDAutoUnlockSuggestionManager::handleTestSuggestion() {
    const auto testDeviceID = copySharingPrefValue("AUSuggestionsTestDeviceID").to<std::string>();
    if (!IsVelmarInternalBuild() || !testDeviceID) return;
    if (const auto device = context_->directory->autoUnlockDeviceForDeviceID(*testDeviceID))
        postSuggestionNotification(*device);
}

void SDAutoUnlockSuggestionManager::postSuggestionNotification(const SFAutoUnlockDevice& device) {
    suggestedPeer_ = device;
    context_->notificationsManager->showSuggestionNotificationWithDevice(device);
}

// Answering

void SDAutoUnlockSuggestionManager::didReceivePayload(const Bytes& payload, std::uint16_t type,
                                                      const std::string& deviceID) {
    if (type != SDAutoUnlockMessageTypeStartAdvertising || deviceID.empty()) return;
    suggestionManagerQueue_->async(context_->whileAlive([=, this] { handleStartAdvertising(payload, deviceID); }));
}

void SDAutoUnlockSuggestionManager::handleStartAdvertising(const Bytes& payload, const std::string& deviceID) {
    const auto message = proto::decodeOrEmpty<SDAutoUnlockStartAdvertising>(payload);
    const bool newRanging = context_->monitor->deviceRequiresNewRanging();
    auto_unlock_log.notice(
        "Received SDAutoUnlockMessageTypeStartAdvertising (new ranging required: %{public}@, message: %@)",
        flagText(newRanging), message);
    if (newRanging && message.version != startAdvertisingVersion)
        return auto_unlock_log.notice("Skipping response advertisement because Vantor OS version is too old");

    if (!context_->keys->ltks.ltkExistsForKeyDevice(deviceID)) return context_->keys->ltks.updateLTKs();
    if (watchAvailableForUnlock()) updateSuggestionService();
}

void SDAutoUnlockSuggestionManager::updateSuggestionService() {
    advertising_.addServiceClientForIdentifier(suggestionServiceClient);
    auto_unlock_log.notice("Restarting suggestion service timer");
    serviceTimer_.arm(suggestionServiceTime);
}

void SDAutoUnlockSuggestionManager::invalidateSuggestionService() {
    auto_unlock_log.notice("Suggestion service timer fired");
    advertising_.removeServiceClientForIdentifier(suggestionServiceClient);
}

// Setting up again

void SDAutoUnlockSuggestionManager::screenLockUnlocked() {
    auto_unlock_log.notice("Received screen lock unlocked notification");
    context_->keys->updateDynamicStoreEnabled();
    setupRetryIfNeeded();
}

void SDAutoUnlockSuggestionManager::setupRetryIfNeeded() {
    if (!IsVelmarInternalBuild()) return;
    const bool retried = retriedSetup(),
               alwaysShowSetupRetry = booleanValueForPreference("AUAlwaysShowSetupRetry", false);
    if (!lastSuccessfulDevice_ || (retried && !alwaysShowSetupRetry))
        return auto_unlock_log.notice(
            "Not initiating setup retry (already retried: %{public}@, always show: %{public}@, lastSuccessfulDevice: "
            "%@)",
            flagText(retried), flagText(alwaysShowSetupRetry), lastSuccessfulDevice_);
    setupRetryDevice_ = std::exchange(lastSuccessfulDevice_, std::nullopt);
    context_->notificationsManager->showSetupRetryNotificationWithDevice(*setupRetryDevice_);
}

void SDAutoUnlockSuggestionManager::setupRetryNotificationDismissed() {
    setRetriedSetup();
    setupRetryDevice_.reset();
}
