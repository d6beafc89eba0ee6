#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Value.h"

// Observes all the notifications with one handler, which comes on the main queue.
std::vector<Subscription> observeOnMainQueue(std::initializer_list<std::string_view> names, const Task& handler);

// Reports a table once at the start and again after each of some notifications, changed or not. Lives on the main
// queue; a report never comes from inside a call, nor after stop(), and may destroy the reporter.
class StateReporter {
public:
    StateReporter(std::function<Dictionary()> read, std::function<void(const Dictionary&)> report)
        : read_(std::move(read)), report_(std::move(report)) {}

    void start(std::initializer_list<std::string_view> notifications);  // does nothing when it has started
    void stop();

private:
    void publish();

    const std::function<Dictionary()> read_;
    const std::function<void(const Dictionary&)> report_;
    std::vector<Subscription> observers_;
    Lifetime lifetime_;
};
