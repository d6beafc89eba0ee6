#pragma once

#include <atomic>

#include "Daemon/status/AccountChange.h"
#include "Daemon/status/Providers.h"
#include "Daemon/status/StatusContext.h"
#include "platform/accounts/AccountStore.h"
#include "platform/queues/WallClockTimer.h"

// Announces what changes about the signed-in account, and keeps its signing identity. For any queue.
class OwnAccount {
public:
    // `changed` sees to what else hangs on the account, before the others hear of a change.
    OwnAccount(StatusContext& context, Task changed) : context_(context), changed_(std::move(changed)) {}

    void watchAccount();
    void lookAtAccount();
    void announceMissedSignOut();
    void clearAccountInfo();
    std::optional<SigningIdentity> copyMyVelmarIDSecIdentity();
    SFVelmarIDContactInfo ownContactInfo() const;

private:
    struct OwnIdentity {
        std::string velmarID;
        SigningIdentity identity;
    };

    void accountChanged(const AccountChange& change);
    void accountInfoChanged();
    void rememberAccount();
    void followClock();

    StatusContext& context_;
    const AccountStore accounts_;
    const Task changed_;
    std::atomic<bool> featuresListen_ = false;  // all have started, so none misses a sign-out

    std::mutex mutex_;
    std::optional<Account> knownAccount_;
    std::optional<OwnIdentity> ownIdentity_;
    std::uint64_t accountInfoClearings_ = 0;
    Subscription clockSettings_;
};
