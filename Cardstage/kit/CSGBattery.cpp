#include "Cardstage/kit/CSGBattery.h"

#include <algorithm>

#include "platform/plinthos/Scene.h"
#include "platform/ui/Locale.h"

namespace {

constexpr std::pair<double, const char*> batteryImagesBelow[] = {
    {0.15, "battery-10-Y613"}, {0.35, "battery-20-Y613"}, {0.45, "battery-40-Y613"},
    {0.55, "battery-50-Y613"}, {0.75, "battery-60-Y613"}, {0.95, "battery-80-Y613"},
};

ui::Image batteryImage(const char* name, ui::Color tint) {
    return ui::Image::named(name).flat(tint).flippedForRightToLeft();
}

}  // namespace

void CSGUpdateBatteryViews(const ui::ImageView& levelView, const ui::ImageView& shellView, const ui::Label& label,
                           const ui::ImageView& chargingView, bool charging, double level) {
    level = level > 0 ? std::min(level, 1.0) : 0;
    const bool hasReading = level > 0;
    const auto* step = std::ranges::find_if(batteryImagesBelow, [&](const auto& row) { return level < row.first; });
    const bool isFull = step == std::end(batteryImagesBelow);

    // A screen reader is told the gauge as a whole.
    shellView.whole().set(screen::keys::value, hasReading ? Value(level) : Value());
    shellView.whole().set(screen::keys::charging, hasReading && charging);
    levelView.setHidden(!hasReading || isFull);
    shellView.setHidden(!hasReading);
    label.setHidden(!hasReading);
    chargingView.setHidden(!hasReading || !charging);
    if (!hasReading) return;

    const ui::Color tint = level < 0.2 ? ui::Color::red : ui::Color::green;
    if (isFull) {
        shellView.setImage(batteryImage("battery-full-Y613", tint));
    } else {
        levelView.setImage(batteryImage(step->second, tint));
        shellView.setImage(batteryImage("battery-shell-Y613", ui::Color::quiet));
    }
    label.setText(ui::Locale::current().percent(level));
    if (charging && !chargingView.image()) chargingView.setImage(ui::Image::named("ChargingBadge"));
}
