#pragma once

#include "platform/settings/Facts.h"

// The screen's shape, from the facts.
namespace screen {

enum class Orientation { portrait = 1, upsideDown = 2, landscapeRight = 3, landscapeLeft = 4 };

struct Size {
    double width = 0, height = 0;
    bool operator==(const Size&) const = default;
};

Orientation orientation(const Facts& facts = Facts());
bool isLandscape(Orientation orientation);
bool isTablet(const Facts& facts = Facts());
Size size(const Facts& facts = Facts());  // in points, as it is held

// The handler comes on the queue with each new orientation.
Subscription observeOrientation(std::shared_ptr<Queue> queue, std::function<void(Orientation)> turned);

}  // namespace screen
