#include "Cardstage/RoomelUpdate/RoomelUpdateMainController.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "Cardstage/kit/StartPage.h"

namespace {

constexpr Log updateLog{"RoomelUpdateViewController"};
constexpr const char* softwareUpdateSettings = "settings:page=General&path=SOFTWARE_UPDATE_LINK";

class RoomelUpdateViewController final : public StartPage {
public:
    RoomelUpdateViewController(ui::Page page, std::uint8_t colorCode)
        : StartPage(std::move(page), {.logWord = "Update"}) {
        using namespace CSGBluetoothDeviceInfoFlags;
        this->page.on("handleCheckForUpdateButton", [this] {
            log().info("Update CheckForUpdate button");
            dismissAndOpen(CSGDismissReasonUserClosed, softwareUpdateSettings);
        });
        ui::ImageView(this->page, "imageView")
            .setImage(CSGBluetoothDeviceInfoToUIInfoEx(0, colorCode == 1 ? 1 : 2, Pairing | Movies | Roomel | Lockup)
                          .image());
    }
};

class RoomelUpdateMainController final : public CSGBaseMainController {
public:
    RoomelUpdateMainController()
        : CSGBaseMainController({.log = updateLog, .pagebook = "RoomelUpdate", .animatesSwipedAway = true}) {}

private:
    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<RoomelUpdateViewController>(ui::Pagebook::startPage, userInfo.get("colorCode", std::uint8_t{0}));
    }
};

}  // namespace

ui::CardClasses speakerUpdateCards() {
    return {ui::CardClasses::row<RoomelUpdateMainController>("RoomelUpdateMainController")};
}
