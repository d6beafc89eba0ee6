#include "wardend/UnlockedBagKeeper.h"

#include "wardend/WardendLog.h"

UnlockedBagKeeper::UnlockedBagKeeper(Device& device) : lock_(device) { finishDeferredLock(); }

Result<void> UnlockedBagKeeper::hold(HoldID hold, const Dictionary&) {
    holds_.insert_or_assign(hold, TRY(lock_.holdUnlocked()));
    return {};
}

void UnlockedBagKeeper::release(HoldID hold) {
    holds_.erase(hold);
    finishDeferredLock();
}

void UnlockedBagKeeper::finishDeferredLock() {
    const Error error = lock_.finishDeferredLock().error();
    if (error) wardendLog.error("Cannot lock the key bag: %{public}s", error.description());
    lockAgain_.after(error);
}
