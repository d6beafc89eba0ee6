#pragma once

#include "platform/queues/Timer.h"

// The physics of a card under a finger: one number, which rests at the view's height and is 0 when the card has left
// the screen. Owned by its container; on the main queue.
class CSGCardContainerScrollView {
public:
    struct Delegate {
        virtual ~Delegate() = default;
        // Inside an animation when the offset is on its way, and once more when it has arrived.
        virtual void scrollViewDidScroll() = 0;
        virtual void scrollViewDidEndScrollingAnimation() = 0;
    };

    CSGCardContainerScrollView(Delegate& delegate, double height);

    double height() const { return height_; }
    void setHeight(double height);  // counts only at rest
    double contentOffset() const { return offset_; }
    bool isDragging() const { return finger_ == Finger::dragging; }
    bool isSettling() const { return settling_.armed(); }

    // Else it only gives way, and always comes back.
    void setMayReachZero(bool may);

    void fingerMoved(double distance);
    void fingerLifted(double pointsPerSecond);
    // Ends a drag. Only a finger that comes down after the card has arrived counts again.
    void returnToRest();

private:
    enum class Finger { up, dragging, ignored };

    void settleAt(double offset);

    Delegate& delegate_;
    double height_, offset_;
    bool mayReachZero_ = false;
    bool mayBeCaught_ = true;  // by a new finger, while it settles
    Finger finger_ = Finger::up;
    Timer settling_;
};
