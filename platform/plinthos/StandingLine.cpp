/*
 * Follows the home process from life to life with at most one current connection. A start
 * notification or a caller leads to starting(), which connects and runs opened_; a loss leads to
 * lose(), which clears the way for the next.
 */
#include "platform/plinthos/StandingLine.h"

#include "platform/plinthos/HomeProcess.h"

namespace plinthos {

StandingLine::StandingLine(std::string service, std::shared_ptr<Queue> queue,
                           std::function<void(kondu::Connection&)> opened, Task lost)
    : service_(std::move(service)),
      queue_(std::move(queue)),
      opened_(std::move(opened)),
      lost_(std::move(lost)),
      started_(startedName) {
    const Task join = lifetime_.guard([this] { ifRunning(); });
    starts_ = started_.observe(queue_, join);
    // Observing alone would miss a home process that already runs, so one check is queued as well.
    queue_->async(join);
}

StandingLine::~StandingLine() {
    if (connection_) connection_->invalidate();
}

std::shared_ptr<kondu::Connection> StandingLine::ifRunning() {
    return connection_ || isRunning() ? starting() : nullptr;
}

std::shared_ptr<kondu::Connection> StandingLine::starting() {
    queue_->assertCurrent();
    if (connection_) return connection_;
    // If none runs, connecting will start the next life: a count of 3 gives 3 when running,
    // otherwise 4.
    life_ = started_.state() + (isRunning() ? 0 : 1);
    connection_ = connectOnce(service_, queue_);
    connection_->interrupted = connection_->invalidated = lifetime_.guard([this, lostOne = std::weak_ptr(connection_)] {
        // A late call from an earlier connection must not drop its successor.
        if (connection_ && connection_ == lostOne.lock()) lose();
    });
    opened_(*connection_);
    return connection_;
}

void StandingLine::lose() {
    std::exchange(connection_, nullptr)->invalidate();
    // A higher count means that a new life was announced while the old connection still stood, so
    // no further notification would bring us to it.
    if (started_.state() > life_) queue_->async(lifetime_.guard([this] { ifRunning(); }));
    const Task lost = lost_;  // it may destroy the line
    lost();
}

}  // namespace plinthos
