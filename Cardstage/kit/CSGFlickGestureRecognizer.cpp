/*
 * Follows the first finger that comes down and judges it by its average velocity since then. Its
 * first move decides: a quick stroke in an allowed direction latches, anything else fails. Lifting
 * the finger reports a latched flick, or judges a finger that never moved. A timer fails whatever
 * is still undecided, and reset() must come before the next gesture.
 */
#include "Cardstage/kit/CSGFlickGestureRecognizer.h"

#include <algorithm>
#include <cmath>

#include "platform/queues/Program.h"

CSGFlickGestureRecognizer::CSGFlickGestureRecognizer(Task action)
    : action_(std::move(action)), timeoutTimer_(Program::current().mainQueue, [this] {
          // A latch leaves the state possible, so even a quick stroke fails if the finger stays
          // down past maximumFlickTime.
          if (state_ == State::possible) state_ = State::failed;
      }) {}

void CSGFlickGestureRecognizer::touchesBegan(const std::vector<Touch>& touches) {
    if (touch_ || touches.empty()) return;
    touch_ = touches.front();
    timeoutTimer_.arm(fromSeconds(maximumFlickTime));
}

void CSGFlickGestureRecognizer::touchesMoved(const std::vector<Touch>& touches) {
    const Touch* now = trackedAmong(touches);
    if (!now || latched_) return;
    latched_ = isFlick(*now);
    if (!latched_) state_ = State::failed;
}

void CSGFlickGestureRecognizer::touchesEnded(const std::vector<Touch>& touches) {
    const Touch* now = trackedAmong(touches);
    if (!now) return;
    state_ = latched_ || isFlick(*now) ? State::recognized : State::failed;
    if (state_ == State::recognized) action_();
}

void CSGFlickGestureRecognizer::reset() {
    state_ = State::possible;
    touch_.reset();
    timeoutTimer_.cancel();
    latched_ = false;
}

const CSGFlickGestureRecognizer::Touch* CSGFlickGestureRecognizer::trackedAmong(
    const std::vector<Touch>& touches) const {
    if (!touch_ || state_ != State::possible) return nullptr;
    const auto found = std::ranges::find(touches, touch_->finger, &Touch::finger);
    return found == touches.end() ? nullptr : &*found;
}

bool CSGFlickGestureRecognizer::isFlick(const Touch& now) const {
    // The difference of two timestamps such as 10 and 10.05 is a hair over 0.05, which would put a
    // stroke of exactly the minimum velocity just below it.
    constexpr double tolerance = 1e-6;
    const double elapsed = now.timestamp - touch_->timestamp;
    const double vx = (now.x - touch_->x) / elapsed, vy = (now.y - touch_->y) / elapsed;
    // The larger component wins, and a tie counts as vertical.
    const Direction direction = std::abs(vx) > std::abs(vy) ? (vx < 0 ? left : right) : (vy < 0 ? up : down);
    return std::hypot(vx, vy) + tolerance >= minimumFlickVelocity && (allowedFlickDirections & direction);
}
