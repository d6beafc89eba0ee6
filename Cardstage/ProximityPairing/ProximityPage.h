#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"

// What the pages of the accessory cards share: a swipe or a tap beside the card closes it. On the main queue.
class ProximityPage : public CSGBaseViewController {
public:
    ProximityPage(ui::Page page, std::string logWord);

    // Another page has taken its place, or the card has gone: from now on it acts on nothing.
    virtual void detach() { setMainController(nullptr); }

protected:
    bool shouldReceiveTouch() const override { return true; }

    void logAppearanceAndHideStatusBar() const;
    // `place` is how the gauge's outlets begin, such as "left". The level is one of BatteryLevels.
    void updateGauge(const std::string& place, double level) const;
    // `side` is "left" or "right". A bud that is amiss has its letter in red, and an exclamation mark.
    void updateIndicator(const std::string& side, bool isAmiss) const;
    // For the product whose buds and case have pictures of their own in its asset bundle.
    void showPicturesOfBundle(const ui::ImageView& caseView) const;
};
