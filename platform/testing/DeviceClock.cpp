#include "platform/testing/DeviceClock.h"

DeviceClock::DeviceClock(VirtualEngine& world)
    : world_(world), worldWasSet_(world.observeWallClock([this] { tellObservers(); })) {}

void DeviceClock::setAhead(double seconds) {
    ahead_ = seconds;
    tellObservers();
}

Subscription DeviceClock::observeWallClock(Task wasSet) {
    const auto observer = std::make_shared<Task>(std::move(wasSet));
    std::erase_if(observers_, [](const auto& weak) { return weak.expired(); });
    observers_.push_back(observer);
    return Subscription([observer] {});
}

void DeviceClock::tellObservers() {
    for (const auto& weak : std::vector(observers_))
        if (const auto observer = weak.lock()) (*observer)();
}
