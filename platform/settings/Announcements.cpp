#include "platform/settings/Announcements.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"

void announce(std::string_view notifyName) {
    const Program* program = Program::currentOrNull();
    if (program && program->find<kondu::LauncherLine>()) NotifyName(std::string(notifyName)).post();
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
