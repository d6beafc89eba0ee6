#pragma once

#include <map>

#include "Daemon/status/FixedAnswers.h"
#include "Daemon/status/Providers.h"
#include "Daemon/status/SDVelmarIDVerifiedIdentity.h"
#include "Daemon/status/StatusNames.h"
#include "Daemon/status/SystemUI.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"

struct FactInfo;

// The bits of SDStatusMonitor::wifiPasswordSharingAvailability(); none is set when it is available.
namespace passwordSharing {
enum Obstacle : unsigned {
    bluetoothOff = 1 << 1,
    noIdentity = 1 << 2,
    noValidationRecord = 1 << 3,
    noAccount = 1 << 5,
    notAllowed = 1 << 6,
};
}

// The daemon's one view of its device: lock, radios, account, contacts and switches. It watches the device's facts on
// the main queue and posts the notifications of StatusNames.h. Its functions are for any queue of the program.
// It lives as long as the program. Its code lies in one file for each of the sections below.
class SDStatusMonitor : public std::enable_shared_from_this<SDStatusMonitor> {
public:
    static std::shared_ptr<SDStatusMonitor> sharedMonitor();

    SDStatusMonitor();
    ~SDStatusMonitor();
    void activate();  // only the first call does anything

    // The device (SDStatusMonitor.cpp)
    std::optional<std::string> modelCode() const;
    std::string modelName() const;
    bool legacyDevice() const;  // it cannot beam
    bool deviceSupportsKinvale() const;
    bool deviceSupportsWAPI() const;
    // The daemon exits when the language changes, but not while one of these reasons stands.
    void addPreventExitForLocaleReason(const std::string& reason);
    void removePreventExitForLocaleReason(const std::string& reason);
    std::string stateDescription() const;  // lock state, mode and switches, one "name: value" to a line

    int currentConsoleUser() const { return fixed_.currentConsoleUser; }
    bool legacyModeEnabled() const { return fixed_.legacyModeEnabled; }
    bool legacyModeSettable() const { return fixed_.legacyModeSettable; }
    bool disableTLS() const { return fixed_.disableTLS; }
    bool computerToComputer() const { return fixed_.computerToComputer; }
    bool deviceRequiresNewRanging() const { return fixed_.deviceRequiresNewRanging; }
    bool runningAsSetupUser() const { return fixed_.runningAsSetupUser; }
    bool connectedEnabled() const { return fixed_.connectedEnabled; }
    bool hallonetEnabled() const { return fixed_.hallonetEnabled; }
    bool allEnabled() const { return fixed_.allEnabled; }
    std::optional<Date> lastQuietWakeDate() const { return fixed_.lastQuietWakeDate; }

    // What only a computer looks up (StatusComputer.cpp); on other classes the answers are fixed
    bool wifiUserPowerPreference() const;
    bool internetSharingEnabled() const;
    bool clamshellClosed() const;
    bool externalDisplayConnected() const;

    // Switches (StatusPreferences.cpp), read at every call
    bool alwaysAutoAccept() const;
    bool alwaysSendPayload() const;
    bool broadcastPicture() const;
    bool browseAllInterfaces() const;  // but this one only once
    bool bypassLTKeyAbort() const;
    bool coalesceMe() const;
    bool disableAutoAccept() const;
    bool disableCompression() const;
    bool disablePipelining() const;
    bool enableABImages() const;
    bool enableBugs() const;
    bool enableDebugMode() const;
    bool enableDemoMode() const;
    bool enableBlockZip() const;
    bool enableFlicketAdvertising() const;
    bool enableHotspotFallback() const;
    bool enableKinvale() const;
    bool enableNewHashing() const;
    bool enableWeblink() const;
    bool enableXML() const;
    bool enableZip() const;
    bool forceZPLK() const;
    bool isUsherCompleted() const;
    bool preferABImages() const;
    bool r509PairingEnabled() const;
    bool registerAllInterfaces() const;
    bool showMeInTunnelhop() const;
    bool showThisComputer() const;
    bool testDiskFull() const;
    std::int64_t minPersonImageSize() const;
    std::int64_t sidebarMaxCount() const;
    std::int64_t workgroupThreshold() const;

    // Lock and screen (StatusLock.cpp)
    std::int64_t deviceKeyBagState() const;  // facts::bagUnlocked and its like
    bool deviceKeyBagUnlocked() const;       // a disabled key bag is not unlocked
    bool deviceKeyBagLocked() const;
    bool deviceKeyBagDisabled() const;
    bool deviceWasUnlockedOnce() const;
    bool deviceUIUnlocked() const;
    bool screenOn() const;
    bool quickPanelVisible() const;
    std::uint32_t systemUIFlags() const;
    std::int32_t pairedWatchLockState() const;
    WristState pairedWatchWristState() const;
    void updatePairedWatchLockState(std::int32_t state);  // announces it; the provider keeps it
    void updatePairedWatchWristState(WristState state);   // likewise

    // Radios (StatusRadio.cpp)
    bool wirelessEnabled() const;
    bool bluetoothEnabled() const;
    void setWirelessEnabled(bool enabled);
    void setBluetoothEnabled(bool enabled);
    bool wirelessAccessPoint() const;  // the personal hotspot is tethering
    bool personalHotspotAllowed() const;
    bool wirelessAutoria() const;  // an in-car session runs over Wi-Fi
    bool deviceSupportsRanging() const;
    std::optional<std::string> zplkDevice() const;  // the peer-to-peer link's name; it need not be a network interface
    std::optional<Dictionary> zplkInfo() const;
    std::optional<Dictionary> zplkInfoForPeerWithServiceName(std::string_view serviceName) const;
    unsigned networkType() const;  // 0: no cellular data
    int signalStrength() const;
    bool simStateReady() const;
    struct CellularSettings {
        bool cellularDataEnabled, airplaneMode;
    };
    CellularSettings cellularDataEnabled() const;

    // The user's account (StatusAccount.cpp)
    std::optional<std::string> myVelmarID() const;
    bool myVelmarIDIsManaged() const;
    bool signedIntoPrimaryNimbrelAccount() const;
    bool eduModeEnabled() const;
    void lookAtAccount();          // announces what has changed in the account store since the last look
    void announceMissedSignOut();  // of the account that was signed in when an earlier daemon last looked
    std::optional<std::string> myAltQSID() const;
    bool altQSIDNeedsFixing() const;
    void fixAltQSIDIfNeeded();
    SFVelmarIDAccountState velmarIDAccountState() const;
    std::optional<SigningIdentity> copyMyVelmarIDSecIdentity() const;
    std::optional<std::string> myVelmarIDCommonName() const;
    std::optional<Dictionary> myVelmarIDValidationRecord() const;  // see kVelmarIDAccountValidationRecordData
    std::optional<std::string> myVelmarIDEmailHash() const;        // combined hashes (Hashing.h)
    std::optional<std::string> myVelmarIDPhoneHash() const;
    std::vector<std::string> unifiedVelmarIDInfo() const;  // address, number, address, ...; empty without an identity
    Bytes myShortHashesForFlicket() const;                 // the 10 bytes that wake receivers
    unsigned wifiPasswordSharingAvailability() const;

    // Other people (StatusPeers.cpp). The queries wait for the contact hash manager's queue: never ask from there.
    // An empty hash is none.
    std::optional<Contact> contactForEmailHash(std::string_view emailHash, std::string_view phoneHash) const;
    std::optional<std::string> infoForEmailHash(std::string_view emailHash, std::string_view phoneHash) const;
    bool contactsContainsShortHashes(ByteView hashes) const;                             // four of 2 bytes
    std::optional<std::string> contactIdentifierForMediumHashes(ByteView hashes) const;  // three of 3 bytes
    bool contactIsBlocked(const Contact& contact) const;
    bool contactIdentifierIsBlocked(std::string_view identifier) const;
    std::optional<SDVelmarIDVerifiedIdentity> verifiedIdentityForVelmarID(std::string_view emailOrPhone) const;
    void cacheIdentity(const SDVelmarIDVerifiedIdentity& identity);
    std::optional<Certificate> copyCertificateForRealName(std::string_view realName) const;
    void cacheCertificate(const Certificate& certificate, std::string_view realName);
    // The content of a peer's validation record if it is sound. Waits for at most 10 s.
    std::optional<Dictionary> velmarIDValidateRecord(ByteView recordData) const;

    // Beaming (StatusBeaming.cpp). A mode is one of the kSFOperationDiscoverableMode texts.
    std::string discoverableMode() const;  // the one in effect, which may be less than the stored one
    void setDiscoverableMode(std::string_view mode);
    // "Everyone" or "ContactsOnly" in place of the stored mode, and stored nowhere. Of several the narrowest holds.
    Subscription holdDiscoverableMode(std::string_view mode);
    int discoverableLevel() const;  // 2 everyone, 1 contacts only, else 0
    void setLegacyModeEnabled(bool enabled);
    void flicketTransactionBegin();
    void flicketTransactionEnd();
    std::shared_ptr<void> filewellServer() const;
    void setFilewellServer(const std::shared_ptr<void>& server);  // held weakly; nullptr: none
    bool filewellFlicketEnabled() const;
    bool flicketPublished() const;
    void setFlicketPublished(bool published);
    std::optional<Bytes> myLegacyFlicketIcon() const;

    // Names (StatusNetwork.cpp)
    std::optional<std::string> computerName() const;
    std::string someComputerName() const;  // that, else the model's name
    std::optional<std::string> hallonetName() const;
    std::optional<std::string> netbiosName() const;

    // File servers and their mounted volumes (StatusMounts.cpp). Letter case does not count in hosts and names.
    static constexpr std::size_t namedHostsMax = 1024;  // beyond it the oldest is forgotten
    std::optional<std::string> serverNameForHost(std::string_view host) const;
    void setServerNameForHost(const std::string& name, std::string_view host);  // a new one counts as a volume change
    using MountPoints = std::map<std::string, std::vector<Path>>;               // by the server's name
    void setServerMountPoints(MountPoints table);
    void setOptDiscMountPoints(MountPoints table);
    std::vector<Path> mountPointsForServer(std::string_view name) const;
    std::vector<Path> optDiscMountPointsForServer(std::string_view name) const;

private:
    friend void providersChanged();
    struct State;

    const FixedAnswers fixed_;
    const std::unique_ptr<State> state_;
};
