/*
 * Draws what the accessory pages have in common: battery gauges, bud indicators and product
 * pictures. Outlets are found by joining a place or side to a fixed ending, so a page's outlet
 * names must keep to that pattern. The status bar flag and the asset bundle live in the main
 * controller, so the helpers that use them need a page that is still attached.
 */
#include "Cardstage/ProximityPairing/ProximityPage.h"

#include <cmath>

#include "Cardstage/ProximityPairing/ProximityCommonViewControllerProxy.h"
#include "Cardstage/kit/CSGBattery.h"
#include "platform/plinthos/Display.h"

ProximityPage::ProximityPage(ui::Page page, std::string logWord)
    : CSGBaseViewController(std::move(page), std::move(logWord)) {
    containerView.setSwipeDismissible(true);
}

void ProximityPage::logAppearanceAndHideStatusBar() const {
    const auto main = mainController<ProximityCommonViewControllerProxy>();
    // The exchange inside the log arguments is also what sets statusBarHidden, so this line can't
    // be dropped as mere logging. The logged value is the one from before.
    log().info("%{public}s ViewWillAppear (orientation %ld, statusBarHidden %{public}s)", logWord,
               static_cast<int>(screen::orientation()), std::exchange(main->statusBarHidden, true) ? "yes" : "no");
    main->_remoteViewControllerProxy->setStatusBarHidden(true, {});
}

void ProximityPage::updateGauge(const std::string& place, double level) const {
    const std::string battery = place + "Battery";
    // Sign and size of the level travel apart: 0.8 passes true and 0.8, -0.8 passes false and 0.8.
    CSGUpdateBatteryViews({page, battery + "LevelImageView"}, {page, battery + "ShellImageView"},
                          {page, battery + "Label"}, {page, battery + "ChargeImageView"}, level > 0, std::abs(level));
}

void ProximityPage::updateIndicator(const std::string& side, bool isAmiss) const {
    const ui::Color color = isAmiss ? ui::Color::red : ui::Color::quiet;
    ui::ImageView(page, side + "IndicatorImageView")
        .setImage(ui::Image::named(side == "left" ? "L-Y613.png" : "R-Y613.png").flat(color));
    const ui::ImageView mark(page, side + "ExclamationPointImageView");
    mark.setImage(ui::Image::named("ExclamationPoint.png"));
    mark.setHidden(!isAmiss);
}

void ProximityPage::showPicturesOfBundle(const ui::ImageView& caseView) const {
    const auto& bundle = mainController<ProximityCommonViewControllerProxy>()->assetBundle;
    const std::pair<ui::ImageView, const char*> pictures[] = {{{page, "leftImageView"}, "ProxCard_L.png"},
                                                              {{page, "rightImageView"}, "ProxCard_R.png"},
                                                              {caseView, "ProxCard_case-closed-charged.png"}};
    // Without a bundle, or without the file in it, a view keeps the picture it has.
    for (const auto& [view, name] : pictures)
        if (const auto file = bundle ? bundle->pathForResource(name) : std::nullopt)
            view.setImage(ui::Image::named(*file));
}
