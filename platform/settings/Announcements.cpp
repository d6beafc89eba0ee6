#include "platform/settings/Announcements.h"

#include <algorithm>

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

constexpr std::string_view allNames[] = {
    factsChangedName,           facts::accountChangedName,      facts::phoneNumberChangedName,
    kNudgewellItemsChangedName, kVaultineLockStatusNotifyToken, kVaultineFirstUnlockNotifyToken,
    prefsChangedName,           profileListChangedName,         dynamicStoreChangedName};

struct AllAgain {
    Timer due{Program::current().mainQueue, [] { std::ranges::for_each(allNames, announce); }};
};

}  // namespace

void announce(std::string_view notifyName) {
    const Program* program = Program::currentOrNull();
    if (program && program->find<kondu::LauncherLine>()) NotifyName(std::string(notifyName)).post();
}

void announceAllSoon() {
    Program* program = Program::currentOrNull();
    if (!program) return;
    program->mainQueue->async([] {
        Timer& due = Program::current().shared<AllAgain>()->due;
        if (!due.armed()) due.arm(pauseAfterFailure);
    });
}

Subscription observeAnnouncements(std::string_view notifyName, const std::shared_ptr<Queue>& queue,
                                  Task mayHaveChanged) {
    const auto look = std::make_shared<Task>(std::move(mayHaveChanged));
    const Task lookIfObserved = [weak = std::weak_ptr(look)] {
        if (const auto held = weak.lock()) (*held)();
    };
    const auto posts =
        std::make_shared<Subscription>(NotifyName(std::string(notifyName)).observe(queue, lookIfObserved));
    queue->async(lookIfObserved);
    return Subscription([look, posts] {});
}
