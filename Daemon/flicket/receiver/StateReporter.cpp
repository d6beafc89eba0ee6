#include "Daemon/flicket/receiver/StateReporter.h"

#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"

std::vector<Subscription> observeOnMainQueue(std::initializer_list<std::string_view> names, const Task& handler) {
    std::vector<Subscription> observers;
    for (const std::string_view name : names)
        observers.push_back(NotificationCenter::current()->observeOn(Program::current().mainQueue, name,
                                                                     [handler](const Notification&) { handler(); }));
    return observers;
}

void StateReporter::start(std::initializer_list<std::string_view> notifications) {
    if (!observers_.empty()) return;
    observers_ = observeOnMainQueue(notifications, [this] { publish(); });
    publish();
}

void StateReporter::stop() {
    observers_.clear();
    lifetime_.reset();
}

void StateReporter::publish() {
    Program::current().mainQueue->async(lifetime_.guard([report = report_, table = read_()] { report(table); }));
}
