/*
 * Gives the loggers two device facts through replaceable callbacks, with a mutex guarding the
 * swap.
 */
#include "Daemon/metrics/MetricsStatus.h"

#include "platform/queues/Program.h"

std::shared_ptr<MetricsStatus> MetricsStatus::shared() { return Program::current().shared<MetricsStatus>(); }

void MetricsStatus::setSources(Sources sources) {
    const std::lock_guard lock(mutex_);
    sources_ = std::move(sources);
}

bool MetricsStatus::disableZPLK() const { return sources().disableZPLK(); }

std::optional<Date> MetricsStatus::lastQuietWakeDate() const { return sources().lastQuietWakeDate(); }

// Returns a copy, so a callback runs after the mutex is released and may itself call setSources.
MetricsStatus::Sources MetricsStatus::sources() const {
    const std::lock_guard lock(mutex_);
    return sources_;
}
