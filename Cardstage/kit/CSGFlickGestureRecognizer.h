#pragma once

#include <optional>
#include <vector>

#include "platform/queues/Timer.h"

// Tells a short, quick stroke of one finger. On the main queue.
class CSGFlickGestureRecognizer {
public:
    enum Direction : std::uint64_t { up = 1, left = 2, down = 4, right = 8 };
    enum class State { possible, recognized, failed };
    struct Touch {
        int finger = 0;
        double timestamp = 0;  // in seconds
        double x = 0, y = 0;
    };

    explicit CSGFlickGestureRecognizer(Task action);

    void touchesBegan(const std::vector<Touch>& touches);
    void touchesMoved(const std::vector<Touch>& touches);
    void touchesEnded(const std::vector<Touch>& touches);
    void reset();
    State state() const { return state_; }

    double maximumFlickTime = 0.1;
    double minimumFlickVelocity = 500.0;
    std::uint64_t allowedFlickDirections = up | left | down | right;

private:
    const Touch* trackedAmong(const std::vector<Touch>& touches) const;  // nullptr also once all is decided
    bool isFlick(const Touch& now) const;

    const Task action_;
    State state_ = State::possible;
    std::optional<Touch> touch_;  // as it came down
    bool latched_ = false;
    Timer timeoutTimer_;
};
