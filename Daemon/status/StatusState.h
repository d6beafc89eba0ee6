#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <set>

#include "Daemon/status/AccountChange.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/accounts/AccountStore.h"
#include "platform/contacts/ContactStore.h"
#include "platform/notices/NotificationCenter.h"

struct ContactHashTables;

// The inside of the status monitor, for its own source files. What needs no memory is read from the facts at each call.
// The mutex guards all that is neither constant nor atomic; nothing else is called while it is held.
struct SDStatusMonitor::State {
    explicit State(SDStatusMonitor& monitor);

    SDStatusMonitor& monitor;
    Program& program = Program::current();
    const Facts facts;
    const AccountStore accounts;
    const std::shared_ptr<NotificationCenter> center = NotificationCenter::current();
    std::mutex mutex;

    // SDStatusMonitor.cpp
    Task whileAlive(Task task);
    void keep(Subscription subscription);
    void watch(const FactInfo& fact, Task changed);  // on the main queue
    void announceChanges(const FactInfo& fact, std::string_view notification);
    std::optional<std::string> textFact(const Fact<std::string>& fact) const;  // nothing for an empty one
    void languageChanged();

    std::atomic<bool> activationBegun = false;
    std::vector<Subscription> subscriptions;
    std::set<std::string> preventExitReasons;
    bool exitPending = false;

    // StatusComputer.cpp
    void watchComputer();
    bool isComputer() const;

    // StatusPreferences.cpp
    std::string switchesDescription() const;

    // StatusLock.cpp
    void watchLock();
    void keyBagChanged();
    void displayLayoutChanged();
    std::uint32_t flagsOfDisplayLayout() const;

    std::atomic<std::int64_t> keyBagState;
    std::atomic<bool> wasUnlockedOnce;
    std::atomic<std::uint32_t> systemUIFlags;

    // StatusRadio.cpp
    void watchRadios();
    void setPower(const Fact<bool>& radio, bool enabled) const;

    // StatusAccount.cpp
    void watchAccount();
    void accountChanged(const AccountChange& change);
    void accountInfoChanged();
    void clearAccountInfo();
    SFVelmarIDContactInfo ownContactInfo() const;

    struct OwnIdentity {
        std::string velmarID;
        SigningIdentity identity;
    };
    std::optional<OwnIdentity> ownIdentity;
    std::uint64_t accountInfoClearings = 0;
    std::optional<Account> knownAccount;
    std::atomic<bool> featuresListen = false;  // all have started, so none misses a sign-out

    // StatusPeers.cpp
    void installContactsMonitor();
    void activateContactHashes();
    void contactsChanged();
    void rebuildMeCard(Task done = {});
    void clearContactHashTables();
    Contact makeMeCard();
    bool usesNewHashing() const;
    std::shared_ptr<ContactHashes> contactHashes() const;
    std::shared_ptr<ContactHashes> hashesInUse();
    std::shared_ptr<const ContactHashTables> ownHashTables();
    std::optional<Contact> contactForHash(std::string_view combinedHash);
    std::optional<std::string> infoForHash(std::string_view combinedHash);

    ContactStore contactStore;
    const std::shared_ptr<Queue> contactsQueue = program.makeQueue("com.velmar.conveyd.contacts");
    std::atomic<bool> contactsMonitorInstalled = false, newHashingWasOff = false;
    std::shared_ptr<ContactHashes> activatedHashes;
    std::shared_ptr<const ContactHashTables> hashTables;
    std::uint64_t hashTableClearings = 0;
    std::map<std::string, SDVelmarIDVerifiedIdentity> verifiedIdentities;
    std::map<std::string, Certificate> certificates;

    // StatusBeaming.cpp
    void watchBeaming();
    std::string_view effectiveDiscoverableMode() const;
    void updateDiscoverableMode();

    std::optional<std::string_view> discoverableMode;
    std::atomic<int> everyoneHolds = 0, contactsOnlyHolds = 0;
    std::uint64_t modeUpdatesBegun = 0, modeUpdateStored = 0;
    int transactions = 0;
    std::weak_ptr<void> filewellServer;
    std::atomic<bool> flicketPublished = false;

    // StatusMounts.cpp
    void setMountPoints(MountPoints& stored, MountPoints table, std::string_view notification);
    std::vector<Path> mountPointsIn(const MountPoints& stored, std::string_view name);

    struct NamedHost {
        std::string host, name;
    };
    std::vector<NamedHost> namedHosts;  // the oldest first
    MountPoints serverMountPoints, optDiscMountPoints;

    // StatusNetwork.cpp
    void watchNames();
};
