#include "platform/settings/Announcements.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DynamicStore.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"

namespace {

constexpr Duration pauseAfterFailure = 3s;

constexpr std::string_view namesOfSettings[] = {
    factsChangedName,           facts::accountChangedName,      facts::phoneNumberChangedName,
    kNudgewellItemsChangedName, kVaultineLockStatusNotifyToken, kVaultineFirstUnlockNotifyToken,
    prefsChangedName,           profileListChangedName,         dynamicStoreChangedName};

// Announces on the main queue.
class AllNames {
public:
    AllNames() {
        for (const std::string_view name : namesOfSettings) add(name);
    }

    void add(std::string_view name) {
        const std::lock_guard lock(mutex_);
        names_.emplace(name);
    }

    void announceSoon() {
        if (!due_.armed()) due_.arm(pauseAfterFailure);
    }

private:
    void announceAll() {
        std::unique_lock lock(mutex_);
        const std::set<std::string> names = names_;
        lock.unlock();
        std::ranges::for_each(names, announce);
    }

    std::mutex mutex_;
    std::set<std::string> names_;
    Timer due_{Program::current().mainQueue, [this] { announceAll(); }};
};

}  // namespace

void announce(std::string_view notifyName) {
    const Program* program = Program::currentOrNull();
    if (program && program->find<kondu::LauncherLine>()) NotifyName(std::string(notifyName)).post();
}

void announceAllSoon(std::string_view furtherName) {
    Program* program = Program::currentOrNull();
    if (!program) return;
    if (!furtherName.empty()) program->shared<AllNames>()->add(furtherName);
    program->mainQueue->async([] { Program::current().shared<AllNames>()->announceSoon(); });
}

Subscription observeAnnouncements(std::string_view notifyName, const std::shared_ptr<Queue>& queue,
                                  Task mayHaveChanged) {
    Program::current().shared<AllNames>()->add(notifyName);
    const auto look = std::make_shared<Task>(std::move(mayHaveChanged));
    const Task lookIfObserved = [weak = std::weak_ptr(look)] {
        if (const auto held = weak.lock()) (*held)();
    };
    const auto posts =
        std::make_shared<Subscription>(NotifyName(std::string(notifyName)).observe(queue, lookIfObserved));
    queue->async(lookIfObserved);
    return Subscription([look, posts] {});
}
