#include "Cardstage/DwelloraDeviceDetected/DwelloraDeviceDetectedMainController.h"

#include "Cardstage/common/AppLaunchPage.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/apps/Workspace.h"
#include "platform/plinthos/PlinthosServices.h"

namespace {

constexpr Log accessoryLog{"DwelloraDeviceDetectedViewController"};
constexpr const char* homeApp = "com.velmar.Home";

class DwelloraDeviceDetectedStartViewController final : public AppLaunchPage {
public:
    explicit DwelloraDeviceDetectedStartViewController(ui::Page page, std::string url)
        : AppLaunchPage(std::move(page),
                        {.button = "setupButton", .action = "handleSetupButton", .buttonLogText = "Setup button"},
                        {homeApp, "Home"}),
          url_(std::move(url)) {}

private:
    void launchApp() override { _launchHomeApp(); }

    void _launchHomeApp() {
        log().info("Launch Home app (%@)", url_);
        if (url_.empty()) return launchWithoutURL({});
        Workspace::current()->openURL(url_, Workspace::Sensitive::yes, guard([this](const Error& error) {
                                          error ? launchWithoutURL(error) : launched();
                                      }));
    }

    void launchWithoutURL(const Error& urlError) {
        PLSLaunchApplicationWithIdentifier(homeApp, LaunchInto::foreground, guard([this, urlError](const Error& error) {
                                               if (!error) return launched();
                                               log().fault("### Launch Home app failed (%@), %@", url_,
                                                           urlError ? urlError : error);
                                               offerAgain();
                                           }));
    }

    void launched() {
        log().info("Launched Home app (%@)", url_);
        dismissWithType(CSGDismissReasonFinished);
    }

    const std::string url_;
};

class DwelloraDeviceDetectedMainController final : public CSGBaseMainController {
public:
    DwelloraDeviceDetectedMainController()
        : CSGBaseMainController({.log = accessoryLog, .pagebook = "DwelloraDeviceDetected"}) {}

private:
    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<DwelloraDeviceDetectedStartViewController>(ui::Pagebook::startPage, userInfo.get("urlStr", ""));
    }
};

}  // namespace

ui::CardClasses homeAccessoryCards() {
    return {ui::CardClasses::row<DwelloraDeviceDetectedMainController>("DwelloraDeviceDetectedMainController")};
}
