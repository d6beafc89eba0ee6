#pragma once

#include <atomic>
#include <map>

#include "Daemon/auto-unlock-keys/AutoUnlockInterfaces.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXSession.h"
#include "Daemon/auto-unlock-keys/UnlockKeychain.h"
#include "platform/crypto/Ciphers.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

class KeyBagHold;
class PairingRecords;
class RemoteLTKList;
class SDStatusMonitor;
class SessionKeys;
struct Notification;

// Notifications inside the daemon. The first has those of the three booleans that the phone has sent.
inline constexpr std::string_view SDAutoUnlockVKXManagerWatchLTKsUpdatedNotification =
    "SDAutoUnlockVKXManagerWatchLTKsUpdatedNotification";
inline constexpr std::string_view SDAutoUnlockVKXManagerCompanionViewSyncing =
    "SDAutoUnlockVKXManagerCompanionViewSyncing";
inline constexpr std::string_view SDAutoUnlockVKXManagerCompanionNeedsUnlock =
    "SDAutoUnlockVKXManagerCompanionNeedsUnlock";
inline constexpr std::string_view SDAutoUnlockVKXManagerCompanionCurrentlySyncing =
    "SDAutoUnlockVKXManagerCompanionCurrentlySyncing";
inline constexpr std::string_view SDAutoUnlockVKXManagerCachedSessionsChangedNotification =
    "SDAutoUnlockVKXManagerCachedSessionsChangedNotification";

// The one owner of auto-unlock's keys. For any queue of the daemon; it lives as long as that. Its state is guarded by a
// queue of its own, from which it waits only for keychain and key store. A call that changes keys may afterwards wait
// for the transport queue. Its code lies in one file for each of the sections below.
class SDAutoUnlockVKXManager final : public AutoUnlockKeys,
                                     public std::enable_shared_from_this<SDAutoUnlockVKXManager> {
public:
    using DeviceID = std::string;
    using Session =
        std::shared_ptr<SDAutoUnlockVKXSession>;  // null: keys are missing. One that is there may be invalid

    static std::shared_ptr<SDAutoUnlockVKXManager> sharedManager();
    SDAutoUnlockVKXManager();  // with the shared transport
    explicit SDAutoUnlockVKXManager(std::shared_ptr<AutoUnlockPeers> transport);
    ~SDAutoUnlockVKXManager() override;
    void published();

    // Its life (SDAutoUnlockVKXManager.cpp)
    void start();
    void updateLTKs();
    void updateLocalLTK();
    void updateDynamicStoreEnabled();
    void handleKeyBagLockStateChanged();  // at each change
    void screenLockUnlocked();
    void transportDidChangeDevices() override;
    void consoleUserChanged();
    void handleManagementChanged(const Notification& notification);
    std::optional<DeviceID> localDeviceID();
    bool deviceIsLocalDevice(const DeviceID& deviceID) { return deviceID == localDeviceID(); }
    bool viewSyncing() const;
    bool autoUnlockDisabledDueToManagement() const { return autoUnlockDisabledDueToManagement_; }
    std::string state();

    // Key-store sessions and messages (VKXManagerSessions.cpp). Errors are SDAutoUnlockKeyErrors.
    Result<Session> vkxPairingSessionForDeviceID(const DeviceID& deviceID, bool originator);
    Session vkxAuthSessionForDeviceID(const DeviceID& deviceID, bool originator, bool usingEscrow = false);
    Session vkxAuthorizationSessionForDeviceID(const DeviceID& deviceID, bool originator,
                                               const std::optional<Bytes>& externalVCMContext = {});
    bool canCreateTokenSessionForDeviceID(const DeviceID& deviceID);

    static bool cachedVKXSessionsEnabled();
    void reloadVKXCaches();
    void createCacheForDeviceID(const DeviceID& deviceID);
    void resetCachedSessionForDeviceID(const DeviceID& deviceID);
    void clearAllVKXCaches();
    std::shared_ptr<SDAutoUnlockVKXCache> vkxCacheForDeviceID(const DeviceID& deviceID);
    void removeVKXCacheForDeviceID(const DeviceID& deviceID);
    std::optional<Bytes> serializedExchangeRequests();
    static std::map<DeviceID, SDAutoUnlockKeyDataCache> exchangeRequestsForData(ByteView data);

    enum class CachedDevices { no, yes };
    std::optional<ciphers::Sealed> encryptMessageData(ByteView message, const DeviceID& deviceID);
    Result<SecureBytes> decryptMessage(const ciphers::Sealed& sealed, const Uuid& bluetoothID,
                                       CachedDevices cachedDevices);

    // Long-term keys (VKXManagerLTKs.cpp)
    std::optional<Bytes> localLTK();
    std::optional<Bytes> ltkHashForLocalLTK();
    bool loadLocalLTK();  // false: it was loaded before, or the device has no identifier
    void generateLocalLTK();
    void checkLocalLTK();
    void updateLocalLTKForSignout();

    void updateRemoteLTKs();
    void checkRemoteLTKForDeviceID(const DeviceID& deviceID);  // signs its key again if that has changed
    void resignRemoteLTKForDeviceID(const DeviceID& deviceID);
    void removeAllRemoteLTKsOnSignOut();
    int keyClassForDeviceID(const DeviceID& deviceID) const;              // 0 unknown, 2 a computer, else 1
    std::optional<Bytes> remoteLTKForDeviceID(const DeviceID& deviceID);  // signed
    std::vector<Bytes> allRemoteLTKData();
    bool ltkExistsForKeyDevice(const DeviceID& deviceID) override { return remoteLTKForDeviceID(deviceID).has_value(); }
    bool hashMatchesAnyRemoteLTKForDeviceID(const DeviceID& deviceID, ByteView ltkHash, bool* isPreferred = nullptr);
    // 3 in step, 2 different, 1 a hash is missing, 0 there is no key.
    std::int32_t ltkSyncStatusForDeviceID(const DeviceID& deviceID, const std::optional<Bytes>& hash, LTKView view);

    // Their way between a watch and its phone (VKXManagerExchange.cpp)
    struct LTKFetch {
        std::optional<DeviceID> deviceID;  // only this computer's key
        bool needsLTK = false, remoteNeedsLTK = false, checkViewState = false;
    };
    void fetchLTKsFromCompanion() { fetchLTKsFromCompanionForDeviceID(LTKFetch{{}, false, false, false}); }
    void fetchLTKsFromCompanionForDeviceID(const LTKFetch& fetch);  // on a watch only
    void didReceivePayload(const Bytes& payload, std::uint16_t type, const DeviceID& deviceID) override;

    // Escrow secrets, ranging keys and session keys (VKXManagerSecrets.cpp)
    bool storeEscrowSecret(ByteView secret, const std::string& pairingID, const DeviceID& deviceID);
    std::optional<SecureBytes> escrowSecretForDevice(const DeviceID& deviceID);
    std::optional<std::string> keyPairingIDForDeviceID(const DeviceID& deviceID);
    bool escrowSecretExistsForDevice(const DeviceID& deviceID);  // also while it cannot be read
    std::optional<Date> escrowSecretCreationDateForDeviceID(const DeviceID& deviceID) override;
    void deleteEscrowSecretForDeviceID(const DeviceID& deviceID);
    void deleteAllEscrowSecrets();

    bool storeRangingKey(ByteView key, const DeviceID& deviceID);
    std::optional<SecureBytes> rangingKeyForDeviceID(const DeviceID& deviceID);
    void deleteRangingKeyForDeviceID(const DeviceID& deviceID);
    void deleteAllRangingKeys();
    void updateRangingKeysIfNeccesary();
    std::optional<SecureBytes> sessionKeyForDeviceID(const DeviceID& deviceID);
    bool sessionKeyExistsForDeviceID(const DeviceID& deviceID) override;

    std::vector<DeviceID> deviceIDsMissingSessionKey() override;
    void addDeviceIDMissingSessionKey(const DeviceID& deviceID);
    void removeDeviceIDMissingSessionKey(const DeviceID& deviceID);
    void clearAllDeviceIDsMissingSessionKeys();

    bool deviceEnabledAsKey(const DeviceID& deviceID) override;  // it can unlock this device
    bool localDeviceEnabledAsKey();                              // this device can unlock another
    bool deviceEnabledAsKeyForAnyDevice();
    bool deviceEnabledAsKeyForAnyQDNDevice();
    bool disablePairingWithKeyDevice(const DeviceID& watchID);
    void disablePairingForAllKeyDevices();
    void deleteEscrowSecretForAllDevices();

    // A lock's records of its watches (VKXManagerPairings.cpp). Other devices keep none.
    void reloadPairingRecordsIfNeeded();
    void loadWatchIDsToPairingRecords();
    std::vector<DeviceID> allPairedWatchDeviceIDs();
    std::optional<DeviceID> companionIDForWatchID(const DeviceID& watchID) override;
    bool setCompanionID(const DeviceID& companionID, const DeviceID& watchID);  // false: it could not be saved
    void removeCompanionIDForWatchID(const DeviceID& watchID);
    std::optional<std::string> pairingIDForWatchID(const DeviceID& watchID);
    bool setPairingID(const std::string& pairingID, const DeviceID& watchID);  // likewise
    void removePairingIDForWatchID(const DeviceID& watchID);
    void removePairingRecordForWatchID(const DeviceID& watchID);

private:
    // What a look at the local key has come to.
    enum class LocalLTKChange { none, loaded, generated };

    // Runs the function on the guarding queue. May be nested.
    template <class Function>
    auto locked(Function function) {
        if (queue_->isCurrent()) return function();
        if constexpr (std::is_void_v<decltype(function())>)
            queue_->sync(std::ref(function));
        else
            return queue_->syncValue(std::ref(function));
    }

    void addObservers();
    void loadLocalUniqueIDIfNeeded();
    void velmarAccountSignedOut();
    void deviceFirstUnlocked();
    void enabledDevicesMayHaveChanged();
    std::shared_ptr<AutoUnlockSessions> sessionManager() const;
    void sendToPairedDevice(SDAutoUnlockOutgoingMessage message, std::string_view failureFormat);

    SDAutoUnlockVKXSession::Parameters sessionParameters(const DeviceID& deviceID, SDAutoUnlockVKXSessionType type,
                                                         bool originator);
    std::int64_t checkSessionKeys(const SDAutoUnlockVKXSession::Parameters& parameters) const;
    Session openWithEscrowSecret(SDAutoUnlockVKXSession::Parameters parameters);
    std::optional<SecureBytes> decryptWithKeyOfAny(const ciphers::Sealed& sealed, std::vector<DeviceID> candidates);

    LocalLTKChange loadLocalLTKLocked();
    LocalLTKChange generateLocalLTKLocked();
    LocalLTKChange checkLocalLTKLocked();
    bool isListOfFormerKeyLocked();
    LocalLTKChange keepLocalLTKLocked(const SDAutoUnlockLTKInfo& info);
    bool storeLocalLTKLocked(const SDAutoUnlockLTKInfo& info);
    void followLocalLTK(LocalLTKChange change);
    std::set<DeviceID> trimRemoteLTKsLocked();
    bool signLTKsForDeviceID(const DeviceID& deviceID);
    bool signLTKsLocked(const DeviceID& deviceID, int keyClass);
    bool removeEscrowRecordLocked(const DeviceID& watchID);

    void handleLTKRequest(ByteView payload, const DeviceID& senderID);
    void handleLTKResponse(ByteView payload, const DeviceID& senderID);
    void addViewState(const SDAutoUnlockLTKRequest& request, SDAutoUnlockLTKResponse& response);
    void sendLTKResponse(SDAutoUnlockLTKResponse response);

    bool escrowSecretExistsForAnyOf(const std::vector<DeviceID>& deviceIDs);
    bool changeSessionKeys(const std::function<bool()>& change);

    template <class Change>
    bool changePairingRecords(Change change);

    static constexpr int ltkKeyClass = 2;

    Program& program_;
    const std::shared_ptr<AutoUnlockPeers> transport_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const std::unique_ptr<KeyBagHold> keyBagHold_;
    const AutoUnlockRole role_ = SDAutoUnlockLocalRole();
    const bool k440Machine_ = SDAutoUnlockLocalDeviceHasK440();
    std::atomic<bool> autoUnlockDisabledDueToManagement_ = false;
    std::vector<Subscription> observers_;

    const std::shared_ptr<Queue> queue_;  // guards all below it
    std::optional<DeviceID> localDeviceID_;
    std::optional<Bytes> localLTK_;
    bool checkedListSigner_ = false;
    const std::unique_ptr<RemoteLTKList> remoteLTKs_;
    const std::unique_ptr<PairingRecords> pairingRecords_;
    const std::unique_ptr<SessionKeys> sessionKeys_;
    std::map<DeviceID, std::shared_ptr<SDAutoUnlockVKXCache>> cachedSessions_;
};
