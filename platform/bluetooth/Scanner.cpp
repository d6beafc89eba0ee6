/*
 * Scans by a standing order that is said again after a loss of the neighbourhood, and hands on
 * only what was heard for the latest start.
 */
#include "platform/bluetooth/Scanner.h"

#include "platform/bluetooth/StandingOrder.h"

namespace bluetooth {

struct Scanner::Running : StandingOrder<ether::air::Scan> {
    using StandingOrder::StandingOrder;
};

Scanner::Scanner(std::shared_ptr<Queue> queue, Kind kind, Heard heard, Interruption interrupted)
    : queue_(std::move(queue)), kind_(kind), heard_(std::move(heard)), interrupted_(std::move(interrupted)) {}

Scanner::~Scanner() = default;

void Scanner::start(ScanFilter filter) {
    queue_->assertCurrent();
    if (!running_)
        running_ = std::make_unique<Running>(queue_, interrupted_, [this, handler = heard_](const ether::Frame& frame) {
            const auto heard = frame.as<ether::air::Heard>();
            // Each start raises the round by one, so a sighting still under way for an earlier
            // filter carries an older number and is dropped.
            if (heard && heard->round == running_->order().round) handler(heard->sighting);
        });
    running_->state({kind_, std::move(filter), running_->order().round + 1});
}

void Scanner::stop() {
    queue_->assertCurrent();
    running_.reset();
}

}  // namespace bluetooth
