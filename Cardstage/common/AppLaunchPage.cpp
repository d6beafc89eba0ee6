#include "Cardstage/common/AppLaunchPage.h"

#include <algorithm>

#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/apps/AppInstalls.h"
#include "platform/queues/Program.h"

namespace {

StartPageValues alwaysDismissible(StartPageValues values) {
    values.staysClosable = StartPageValues::StaysClosable::byTapOutsideOrSwipe;
    return values;
}

}  // namespace

AppLaunchPage::AppLaunchPage(ui::Page page, StartPageValues values, App app)
    : StartPage(std::move(page), alwaysDismissible(values)), app_(std::move(app)), button_(this->page, values.button) {}

void AppLaunchPage::viewDidDisappear() {
    StartPage::viewDidDisappear();
    installs_.cancel();
}

void AppLaunchPage::start() {
    button_.setEnabled(false);
    if (!AppRegistry::current()->bundleRecord(app_.bundleIdentifier)) return restoreApp();
    hideProgressInPlaceOf(button_);
    launchApp();
}

void AppLaunchPage::offerAgain() {
    installs_.cancel();
    button_.setEnabled(true);
    armAgain();
}

void AppLaunchPage::restoreApp() {
    log().info("Restoring %{public}s app", app_.logWord);
    willRestore();
    installs_ = observeApplicationInstalls(Program::current().mainQueue, [this](const std::vector<AppRef>& apps) {
        const auto isAwaited = [&](const AppRef& app) { return app->bundleIdentifier == app_.bundleIdentifier; };
        if (std::ranges::any_of(apps, isAwaited)) applicationDidInstall();
    });
    restoreSystemApp(app_.bundleIdentifier, guard([this](const Error& error) {
                         if (!error) return log().info("Restored %{public}s app", app_.logWord);
                         log().fault("### Restore %{public}s app failed: %@", app_.logWord, error);
                         offerAgain();
                         restoreFailed();
                     }));
}

void AppLaunchPage::applicationDidInstall() {
    log().info("%{public}s app installed", app_.logWord);
    installs_.cancel();
    // A card that is on its way out has been called off.
    if (const auto main = mainController(); main && !main->dismissed()) launchApp();
}
