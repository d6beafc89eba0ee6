#include "Cardstage/CuffinSetup/CuffinSetupViewControllerProxy.h"

#include "Cardstage/common/AppLaunchPage.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SetupRequests.h"

namespace {

constexpr Log watchLog{"CuffinSetupViewController"};

// conveyd opens the address once the card's alert has ended. The client lives until it has answered.
void askToOpenWatchApp() {
    const auto client = std::make_shared<SFClient>();
    client->setup().openSetupURL("watchsetup://?action=StartPairing", [client](const Error& error) {
        if (error) watchLog.error("### Open setup URL failed: %@", error);
    });
}

class CuffinSetupViewController final : public AppLaunchPage {
public:
    CuffinSetupViewController(ui::Page page, std::string advertisingName)
        : AppLaunchPage(std::move(page),
                        {.button = "pairButton",
                         .action = "handlePairButton",
                         .buttonLogText = "Pair button",
                         .whenSetupStartsElsewhere = CSGDismissReasonNone},
                        {"com.velmar.Zuzuza", "Watch"}),
          advertisingName_(std::move(advertisingName)) {}

    void viewWillAppear() override {
        AppLaunchPage::viewWillAppear();
        log().info("Configuring view for advertising name '%@'", advertisingName_);
        ui::Label(page, "nameLabel").setText(advertisingName_);
    }

private:
    void launchApp() override {
        log().info("Launching Watch app to start pairing");
        dismissWithType(CSGDismissReasonFinished, askToOpenWatchApp);
    }
    void willRestore() override { setInfo("WATCH_START_INFO", ui::Color::text); }
    void restoreFailed() override { setInfo("WATCH_PAIR_FAILED", ui::Color::red); }

    void setInfo(std::string_view key, ui::Color color) const {
        infoLabel_.setText(CSGLocalizedString(key));
        infoLabel_.setTextColor(color);
    }

    const std::string advertisingName_;
    const ui::Label infoLabel_{page, "infoLabel"};
};

class CuffinSetupViewControllerProxy final : public CSGBaseMainController {
public:
    CuffinSetupViewControllerProxy()
        : CSGBaseMainController({.log = watchLog, .logWord = "Proxy", .pagebook = "CuffinSetup"}) {}

private:
    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<CuffinSetupViewController>(ui::Pagebook::startPage, userInfo.get("advertisingName", ""));
    }
};

}  // namespace

ui::CardClasses watchSetupCards() {
    return {ui::CardClasses::row<CuffinSetupViewControllerProxy>("CuffinSetupViewControllerProxy")};
}
