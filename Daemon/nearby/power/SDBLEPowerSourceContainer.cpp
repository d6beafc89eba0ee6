#include "Daemon/nearby/power/SDBLEPowerSourceContainer.h"

#include "Daemon/nearby/power/SDPowerSourceManager.h"

SDBLEPowerSourceContainer::SDBLEPowerSourceContainer(SFPowerSource powerSource, std::shared_ptr<Queue> queue)
    : powerSource(std::move(powerSource)),
      manager_(SDPowerSourceManager::sharedPowerSourceManager()),
      idle_(std::move(queue), {.minDelay = idleTime}, [this] { invalidate(); }) {}

SDBLEPowerSourceContainer::~SDBLEPowerSourceContainer() { withdraw(); }

void SDBLEPowerSourceContainer::trigger() {
    if (!invalidated_) idle_.trigger();
}

int SDBLEPowerSourceContainer::publish() {
    if (invalidated_) return statusInvalidated;
    trigger();
    if (published_ && !published_->matches(powerSource)) withdraw();
    const int status = manager_->publishPowerSource(powerSource);
    if (status == 0) published_ = powerSource;
    return status;
}

void SDBLEPowerSourceContainer::invalidate() {
    invalidated_ = true;
    idle_.cancel();
    withdraw();
    if (const Task handler = std::exchange(invalidationHandler_, nullptr)) handler();
}

void SDBLEPowerSourceContainer::withdraw() {
    if (const auto source = std::exchange(published_, std::nullopt)) manager_->invalidatePowerSource(*source);
}

std::string SDBLEPowerSourceContainer::description() const {
    return "SDBLEPowerSourceContainer: " + powerSource.description();
}
