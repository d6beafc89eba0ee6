#include "platform/plinthos/Display.h"

#include <algorithm>
#include <cstdio>

#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/DeviceFacts.h"

namespace screen {

Orientation orientation(const Facts& facts) {
    const std::string name = facts.get(facts::orientation);
    if (name == "upside-down") return Orientation::upsideDown;
    if (name == "landscape-right") return Orientation::landscapeRight;
    return name == "landscape-left" ? Orientation::landscapeLeft : Orientation::portrait;
}

bool isLandscape(Orientation orientation) {
    return orientation == Orientation::landscapeLeft || orientation == Orientation::landscapeRight;
}

bool isTablet(const Facts& facts) { return facts.get(facts::deviceClass) == "tablet"; }

Size size(const Facts& facts) {
    Size upright = isTablet(facts) ? Size{800, 1100} : Size{400, 820};
    int width = 0, height = 0;
    if (std::sscanf(facts.get(facts::screenSize).c_str(), "%4dx%4d", &width, &height) == 2 &&
        std::min(width, height) >= 100 && std::max(width, height) <= 2000)
        upright = {static_cast<double>(width), static_cast<double>(height)};
    return isLandscape(orientation(facts)) ? Size{upright.height, upright.width} : upright;
}

Subscription observeOrientation(std::shared_ptr<Queue> queue, std::function<void(Orientation)> turned) {
    return Facts().observe(facts::orientation, std::move(queue),
                           [turned = std::move(turned)] { turned(orientation()); });
}

}  // namespace screen
