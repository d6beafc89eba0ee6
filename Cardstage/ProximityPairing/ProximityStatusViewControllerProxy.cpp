/*
 * Chooses what the card of paired earbuds opens with. If the accessory's subtype says that the two
 * buds do not match, a page names the generation of each; otherwise the card opens with the status
 * page that fits the levels in the request. Test words are passed on to a status page only, so
 * they have no effect while the mismatch page is up.
 */
#include "Cardstage/ProximityPairing/ProximityStatusViewControllerProxy.h"

#include "Cardstage/ProximityPairing/ProximityLogs.h"
#include "Cardstage/ProximityPairing/ProximityStatusViewController.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "vuvidir/HeadphoneProducts.h"

namespace {

// Says of which generation each bud is.
class BudletMismatchViewController final : public ProximityPage {
public:
    BudletMismatchViewController(ui::Page page, const AccessoryCardUserInfo& userInfo)
        : ProximityPage(std::move(page), "BudletMismatch") {
        // A product number of 0 means unknown, and the missing one is taken to be the other
        // generation. With `pid` 0 and `pid2` the first generation, `first` becomes the second
        // generation. With both 0, `first` becomes the first generation and `second` the second.
        const std::uint32_t first = userInfo.pid ? userInfo.pid : otherThan(userInfo.pid2);
        const std::uint32_t second = userInfo.pid2 ? userInfo.pid2 : otherThan(first);
        // The top bit of the status says which side `pid` describes: with 0x85 it is the left bud,
        // with 0x05 the right.
        const bool firstIsLeft = userInfo.headsetStatus & 0x80;
        describe("left", firstIsLeft ? first : second);
        describe("right", firstIsLeft ? second : first);
    }

private:
    static std::uint32_t otherThan(std::uint32_t product) {
        return product == headphones::firstEarbuds ? headphones::secondEarbuds : headphones::firstEarbuds;
    }

    // Whatever is not the first generation is labelled as the second.
    void describe(const std::string& side, std::uint32_t product) const {
        ui::Label(page, side + "MinorLabel")
            .setText(CSGLocalizedString(product == headphones::firstEarbuds ? "1ST_GENERATION" : "2ND_GENERATION"));
        page.outlet(side + "PointerImageView").setTintColor(ui::Color::quiet);
    }

    void handleDismissButton() override {
        log().info("BudletMismatch Dismiss button");
        dismissWithType(CSGDismissReasonUserClosed);
    }

    void handleTapOutsideView() override {
        log().info("BudletMismatch Dismissing on tap outside view");
        dismissWithType(CSGDismissReasonTapOutside);
    }
};

}  // namespace

ProximityStatusViewControllerProxy::ProximityStatusViewControllerProxy()
    : ProximityCommonViewControllerProxy(
          {.log = gLogCategory_ProxStatusUI, .logWord = "Proxy", .orientations = CardFlow::Orientations::current}) {}

std::shared_ptr<ui::ViewController> ProximityStatusViewControllerProxy::firstPage() {
    if (accessory.subType != headphones::mismatchSubType) return takeOver(statusPageFor(accessory.levels));
    return takeOver(std::make_shared<BudletMismatchViewController>(
        ui::Pagebook("ProximityStatus-Mismatch-Y657").load("BudletMismatch"), accessory));
}

void ProximityStatusViewControllerProxy::_handleHomeButtonPressed() {
    flow.log.info("Dismiss on home button");
    dismiss(CSGDismissReasonHomeButton);
}

void ProximityStatusViewControllerProxy::_testHandler(const Dictionary& words) {
    flow.log.warning("Status Test Handler: %@", words);
    if (const auto status = statusViewController()) status->_testHandler(words);
}
