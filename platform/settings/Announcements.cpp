#include "platform/settings/Announcements.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"

void announce(std::string_view notifyName) {
    const Program* program = Program::currentOrNull();
    if (program && program->find<kondu::LauncherLine>()) NotifyName(std::string(notifyName)).post();
}

Subscription observeAnnounced(std::string_view notifyName, std::shared_ptr<Queue> queue, std::function<Value()> read,
                              Task changed) {
    const auto last = std::make_shared<Value>(read());
    const auto look = std::make_shared<Task>([read = std::move(read), last, changed = std::move(changed)] {
        if (Value now = read(); std::exchange(*last, now) != now) changed();
    });
    const Task lookIfObserved = [weak = std::weak_ptr(look)] {
        if (const auto held = weak.lock()) (*held)();
    };
    const auto posts =
        std::make_shared<Subscription>(NotifyName(std::string(notifyName)).observe(queue, lookIfObserved));
    queue->async(lookIfObserved);  // for a change between the first reading and the registration
    return Subscription([look, posts] {});
}
