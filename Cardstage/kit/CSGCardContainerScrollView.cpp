#include "Cardstage/kit/CSGCardContainerScrollView.h"

#include "platform/queues/Program.h"
#include "platform/ui/Animation.h"

namespace {

constexpr double leavingPointsPerSecond = 500;
constexpr double resistance = 3;  // where it cannot go, it follows the finger by a third

}  // namespace

CSGCardContainerScrollView::CSGCardContainerScrollView(Delegate& delegate, double height)
    : delegate_(delegate), height_(height), offset_(height), settling_(Program::current().mainQueue, [this] {
          delegate_.scrollViewDidScroll();
          delegate_.scrollViewDidEndScrollingAnimation();
      }) {}

void CSGCardContainerScrollView::setHeight(double height) {
    if (offset_ == height_) offset_ = height_ = height;
}

void CSGCardContainerScrollView::setMayReachZero(bool may) {
    mayReachZero_ = may;
    if (!may && isSettling() && offset_ == 0) settleAt(height_);
}

void CSGCardContainerScrollView::fingerMoved(double distance) {
    if (finger_ == Finger::up) finger_ = isSettling() && !mayBeCaught_ ? Finger::ignored : Finger::dragging;
    if (finger_ == Finger::ignored) return;
    settling_.cancel();
    offset_ = height_ - (mayReachZero_ && distance > 0 ? distance : distance / resistance);
    delegate_.scrollViewDidScroll();
}

void CSGCardContainerScrollView::fingerLifted(double pointsPerSecond) {
    if (std::exchange(finger_, Finger::up) != Finger::dragging) return;
    const bool leaves = mayReachZero_ && (offset_ < height_ / 2 || pointsPerSecond > leavingPointsPerSecond);
    mayBeCaught_ = !leaves;
    settleAt(leaves ? 0 : height_);
}

void CSGCardContainerScrollView::returnToRest() {
    if (!isDragging() && offset_ == height_) return;
    if (isDragging()) finger_ = Finger::ignored;
    mayBeCaught_ = false;
    settleAt(height_);
}

void CSGCardContainerScrollView::settleAt(double offset) {
    offset_ = offset;
    settling_.arm(ui::cardMotion.duration);
    ui::animate(ui::cardMotion, [&] { delegate_.scrollViewDidScroll(); });
}
