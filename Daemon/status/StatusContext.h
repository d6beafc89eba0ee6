#pragma once

#include <mutex>

#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

class SDStatusMonitor;

// What all parts of the status monitor stand on: the device's facts, the notifications, and the monitor itself for what
// other parts know. What needs no memory is read from the facts at each call. It watches for as long as the monitor
// lives. For any queue of the program.
class StatusContext {
public:
    explicit StatusContext(SDStatusMonitor& monitor) : monitor(monitor) {}

    Task whileAlive(Task task) const;
    void keep(Subscription subscription);
    void watch(const FactInfo& fact, Task changed);  // on the main queue
    void announceChanges(const FactInfo& fact, std::string_view notification);
    std::optional<std::string> textFact(const Fact<std::string>& fact) const;  // nothing for an empty one

    SDStatusMonitor& monitor;
    Program& program = Program::current();
    const Facts facts;
    const std::shared_ptr<NotificationCenter> center = NotificationCenter::current();

private:
    std::mutex mutex_;
    std::vector<Subscription> subscriptions_;
};
