/*
 * Runs the life of the contact hash store: it waits for the first unlock, brings the hashes up to
 * date with the contacts and later writes the staged changes to the file. Work on the store goes
 * through hashManagerQ_, and what comes from outside is dropped there until _activate has run.
 * numUnpersisted_, the dirty flag in the defaults and a single timer decide together when the file
 * is written. The flag outlives the process, so the next activation can make up for a write that
 * never happened.
 */
#include "Daemon/hashes/SDFlicketContactHashManager.h"

#include "Daemon/hashes/HashingLog.h"
#include "Daemon/hashes/SDFlicketHashStoreCDB.h"
#include "Daemon/hashes/SDFlicketHashStoreInMemory.h"
#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/notices/NotificationCenter.h"

namespace {

constexpr unsigned bucketSize = 100;
constexpr Duration tokenDuration = 1s;
constexpr std::size_t dupHistoryLength = 100;

// The file is written this long after the last change of a burst, but later changes put it off only so far.
constexpr Duration persistDelay = 1200s, persistPostponementMax = 7200s;

}  // namespace

std::shared_ptr<SDFlicketContactHashManager> SDFlicketContactHashManager::shared() {
    return Program::current().shared<SDFlicketContactHashManager>();
}

ContactKeys SDFlicketContactHashManager::GeneralContactKeysToFetch() { return allContactKeys; }

ContactKeys SDFlicketContactHashManager::ContactHashableKeysToFetch() { return hashableContactKeys; }

SDFlicketContactHashManager::SDFlicketContactHashManager()
    : hashManagerQ_(Program::current().makeQueue("com.velmar.sharing.SDFlicketContactHashManager.queue")),
      defaults_(daemonDefaultsDomain),
      bucket_(SFTokenBucket(hashManagerQ_->engine, bucketSize, tokenDuration), dupHistoryLength),
      hashDB_(std::make_unique<SDFlicketHashStoreCDB>(contactStore_)) {
    hashing_log("SDFlicketContactHashManager initial hash manager: %{public}@", hashDB_);
}

void SDFlicketContactHashManager::published() {
    const auto observer = std::make_shared<Subscription>(NotificationCenter::current()->observe(
        kStatusKeyBagLockStatusChanged, weakly(this, [](auto& self, const Notification&) { self.activate(); })));
    hashManagerQ_->async(whileAlive([this, observer] {
        // Activation may have run between observe() and this task. Its cancel() then found nothing
        // to cancel, so the subscription must not be kept any more.
        if (!activated_) lockObserver_ = std::move(*observer);
    }));
}

Task SDFlicketContactHashManager::whileAlive(Task task) {
    // The tasks capture a bare this, so they have to go through here before they are queued.
    return weakly(this, [task = std::move(task)](auto&) { task(); });
}

void SDFlicketContactHashManager::asyncIfActivated(const char* operation, Task task) {
    hashManagerQ_->async(whileAlive([this, operation, task = std::move(task)] {
        // The check is made when the task runs, not when it is queued. A call made right after
        // activate() therefore still gets through if that activation succeeds.
        if (!activated_) return hashing_log("Not activated in %{public}s. Bailing.", operation);
        task();
    }));
}

void SDFlicketContactHashManager::activate() {
    hashManagerQ_->async(whileAlive([this] { _activate(); }));
}

void SDFlicketContactHashManager::hashesNeedUpdating() {
    asyncIfActivated("hashesNeedUpdating", [this] { _hashesNeedUpdating(Force::no); });
}

void SDFlicketContactHashManager::updateMeCard(Contact card) {
    // The card is moved into the task, because the task runs after this call has returned.
    asyncIfActivated("updateMeCard", [this, card = std::move(card)] { _updateMeCard(card); });
}

void SDFlicketContactHashManager::forcePersistNow() {
    hashing_log("forcePersistNow() called");
    asyncIfActivated("forcePersistNow", [this] {
        if (const auto persisted = schedulePersist(Force::yes); !persisted)
            hashing_log("schedulePersist (force) failed in forcePersistNow(): %{public}@", persisted.error());
    });
}

bool SDFlicketContactHashManager::acquireTokenForIdentifier(std::uint64_t identifier) {
    return bucket_.acquireTokenForIdentifier(identifier);
}

void SDFlicketContactHashManager::_activate() {
    hashing_log("SDFlicketContactHashManager _activate called");
    const auto monitor = SDStatusMonitor::sharedMonitor();
    // Returning before activated_ is set leaves the lock observer in place, so the next change of
    // the lock status tries again.
    if (!monitor->deviceWasUnlockedOnce())
        return hashing_log("Device has not been unlocked. Don't activate hash manager.");
    // Only the first run after the unlock gets past this line, however many notifications had
    // queued one.
    if (std::exchange(activated_, true)) return;
    lockObserver_.cancel();
    if (!monitor->enableNewHashing())
        return hashing_log("enableNewHashing = false, don't activate SDFlicketContactHashManager");

    removeOldCDBFiles();
    // This must come before the dirty flag is read: it stages the changes and counts them in
    // numUnpersisted_. Without that count schedulePersist would find nothing to write.
    followContacts();

    // If followContacts applied changes, the flag now tells whether there were any. They are
    // written at once instead of after the usual delay.
    if (flag(hashesDirtyKey)) {
        hashing_log("Possibly recovering from crash, so persist immediately");
        if (const auto persisted = schedulePersist(Force::yes); !persisted) {
            hashing_log(logLevel::error, "Unable to persist after recovering from crash (%{public}@). Forcing rebuild.",
                        persisted.error());
            // A rebuild reads all contacts afresh, so it does not depend on the staged changes
            // that could not be written.
            _hashesNeedUpdating(Force::yes);
        }
    }
    forcePersistObserver_ = DistributedCenter::current()->observe(
        {.name = std::string(forceFlicketHashPersistName), .queue = hashManagerQ_},
        weakly(this, [](auto& self, const DistributedNotification&) { self.forcePersistNow(); }));
    hashing_log("SDFlicketContactHashManager activated.");
}

void SDFlicketContactHashManager::replaceStore(StoreKind kind) {
    // rebuildStore passes this kind back in, so after a fall back to memory each later rebuild
    // stays in memory too. The new store starts without the old one's staged entries, and the
    // caller has to load it.
    storeKind_ = kind;
    if (kind == StoreKind::file)
        hashDB_ = std::make_unique<SDFlicketHashStoreCDB>(contactStore_);
    else
        hashDB_ = std::make_unique<SDFlicketHashStoreInMemory>();
    hashing_log("SDFlicketContactHashManager didSet hashDB: %{public}@", hashDB_);
}

Result<void> SDFlicketContactHashManager::schedulePersist(Force force) {
    if (numUnpersisted_ == 0) {
        hashing_log("schedulePersist - Nothing to persist.");
        return {};
    }
    if (force == Force::yes) {
        hashing_log("Force persisting...");
        // On failure TRY leaves here, so the count, the dirty flag and a running timer all stay as
        // they are, and a later attempt still knows that there is something to write.
        TRY(hashDB_->persistNowIfNeeded());
        numUnpersisted_ = 0;
        setDefault(hashesDirtyKey, false);
        updateTimer_.reset();
        return {};
    }

    hashing_log("No force. Scheduling persist.");
    // The first change at second 0 sets the deadline to 1200 and the limit to 8400. A change at
    // second 1000 moves the deadline to 2200, but the limit stays as it was set when the timer was
    // made.
    const Instant deadline = hashManagerQ_->engine.now() + persistDelay;
    if (updateTimer_) {
        hashing_log("Reusing timer.");
        updateTimer_->reschedule(deadline);
    } else {
        hashing_log("Creating new timer.");
        updateTimer_.emplace(deadline, deadline + persistPostponementMax, hashManagerQ_,
                             whileAlive([this] { persistTimerFired(); }));
        updateTimer_->resume();
    }
    return {};
}

void SDFlicketContactHashManager::persistTimerFired() {
    hashing_log("Persist timer fired.");
    // The timer has done its work, so the next change must make a new one with a new limit. If the
    // write below fails, no timer is left, and the changes wait for the next call of
    // schedulePersist.
    updateTimer_.reset();
    if (const auto persisted = schedulePersist(Force::yes); !persisted)
        hashing_log(logLevel::error, "Failed to persist in timer handler: %{public}@", persisted.error());
}

// A key that was never stored reads as false. On a first start the hashes thus count as not
// correct, which leads to a rebuild, and nothing counts as dirty.
bool SDFlicketContactHashManager::flag(std::string_view key) const { return defaults_.boolean(key).value_or(false); }

void SDFlicketContactHashManager::setDefault(std::string_view key, const Value& value) const {
    // A failure is only logged, and the caller goes on with its values in memory.
    if (const auto stored = defaults_.set(key, value); !stored)
        hashing_log(logLevel::error, "Failed to store %{public}s: %@", key, stored.error());
}
