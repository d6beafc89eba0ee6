/*
 * Reads the look from the device's facts, and lists these facts so that a user of it can observe
 * them and read it anew. Whatever ofThisDevice comes to depend on must join the list, or an open
 * window will not follow its changes.
 */
#include "facelith/Look.h"

#include <algorithm>

#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/ui/Locale.h"

Look Look::ofThisDevice() {
    const Facts device;
    const std::string name = device.get(facts::deviceName);
    // The text size is in percent: 130 gives 1.3, and 250 is held at 2.
    return {
        .size = screen::size(device),
        .tablet = screen::isTablet(device),
        .dark = device.get(facts::appearance) == "dark",
        .lessMotion = device.get(facts::lessMotion),
        .rightToLeft = ui::Locale::current().isRightToLeft(),
        .screenOn = device.get(facts::screenOn),
        .locked = device.get(facts::uiLocked),
        .textScale = std::clamp(static_cast<double>(device.get(facts::textSize)) / 100, 0.5, 2.0),
        .deviceName = name.empty() ? Device::current().folder.filename().native() : name,
    };
}

std::vector<const FactInfo*> Look::facts() {
    return {&facts::screenSize, &facts::orientation, &facts::deviceClass, &facts::appearance, &facts::lessMotion,
            &facts::language,   &facts::screenOn,    &facts::uiLocked,    &facts::textSize,   &facts::deviceName};
}
