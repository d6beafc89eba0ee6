#pragma once

#include "Daemon/status/DiscoverableMode.h"
#include "Daemon/status/FileServers.h"
#include "Daemon/status/KnownPeers.h"
#include "Daemon/status/LanguageExit.h"
#include "Daemon/status/LockWatch.h"
#include "Daemon/status/OwnAccount.h"
#include "Daemon/status/SDStatusMonitor.h"

// The inside of the status monitor, for its own source files: the parts that remember something, each with a lock of
// its own, which is held while nothing else is called.
struct SDStatusMonitor::State : StatusContext {
    using StatusContext::StatusContext;

    void watchComputer();  // StatusComputer.cpp
    bool isComputer() const;
    std::string switchesDescription() const;  // StatusPreferences.cpp
    void watchRadios();                       // StatusRadio.cpp
    void setPower(const Fact<bool>& radio, bool enabled) const;
    void watchNames();  // StatusNetwork.cpp

    const AccountStore accounts;
    std::atomic<bool> activationBegun = false;
    LanguageExit languageExit{*this};
    OwnAccount account{*this, [this] {
                           contacts.rebuildMeCard();
                           mode.updateDiscoverableMode();
                       }};
    ContactLookup contacts{*this, [this] { return account.ownContactInfo(); }};
    DiscoverableMode mode{*this, contacts};
    LockWatch lock{*this, contacts};
    KnownPeers knownPeers;
    FileServers fileServers{*this};

    // Beaming's own reports (StatusBeaming.cpp)
    std::atomic<bool> flicketPublished = false;
    std::mutex mutex;  // of the two below
    int transactions = 0;
    std::weak_ptr<void> filewellServer;
};
