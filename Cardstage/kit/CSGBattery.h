#pragma once

#include "platform/ui/View.h"

// Fills the four parts of a gauge. The level runs from 0 to 1; at 0, or when it is not a number, there is no reading
// and nothing shows.
void CSGUpdateBatteryViews(const ui::ImageView& levelView, const ui::ImageView& shellView, const ui::Label& label,
                           const ui::ImageView& chargingView, bool charging, double level);
