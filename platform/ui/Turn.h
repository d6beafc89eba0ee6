#pragma once

#include <map>

#include "platform/plinthos/Scene.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

namespace ui {

// What the pages of one program share: the numbers of their elements, the animation under which they are being
// written, and the end of the turn, at which the windows send what has changed. Belongs to the main queue.
class Turn : public std::enable_shared_from_this<Turn> {
public:
    Turn();
    static std::shared_ptr<Turn> current();

    screen::ElementId newElementId() { return ++lastElement_; }
    void somethingChanged();
    Subscription atEachEnd(Task send);

    const std::shared_ptr<Queue> queue;
    std::optional<screen::Animation> animation;

private:
    void end();

    std::map<int, Task> senders_;
    int lastSender_ = 0;
    screen::ElementId lastElement_ = 0;
    bool endIsDue_ = false;
};

}  // namespace ui
