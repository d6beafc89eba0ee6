/*
 * Fills the warning page with a picture for the kind of device and the name of the current
 * network, as the page is about to appear. Its two buttons are bound in the constructor: one opens
 * an article, the other goes to the dismissal of the base class.
 */
#include "Cardstage/R417Setup/R417SetupNoP2PViewController.h"

#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/apps/Workspace.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

constexpr const char* peerToPeerArticle = "https://support.velmar.com/speaker/peer-to-peer";

}  // namespace

R417SetupNoP2PViewController::R417SetupNoP2PViewController(ui::Page page) : R417SetupPage(std::move(page), "NoP2P") {
    this->page.on("handleLearnMoreButton", [this] { handleLearnMoreButton(); });
    this->page.on("handleDoneButton", [this] { handleDismissButton(); });
}

void R417SetupNoP2PViewController::viewWillAppear() {
    R417SetupPage::viewWillAppear();
    containerView.setSwipeDismissible(true);
    // Any class other than a tablet gets the second picture.
    ui::ImageView(page, "imageView")
        .setImage(ui::Image::named(SFDeviceClassCodeGet() == SFDeviceClassTablet
                                       ? "network_incompatible_tabrin_roomel"
                                       : "network_incompatible_pellix_roomel"));
    ui::Label(page, "infoLabel").setText(CSGLocalizedStringWithFormat("WIFI_NO_P2P_INFO_FORMAT", currentNetworkName()));
}

// The card stays up.
void R417SetupNoP2PViewController::handleLearnMoreButton() {
    log().info("%{public}s LearnMore button", logWord);
    // The log is captured by value, so the answer can still be logged if the page has gone by
    // then.
    Workspace::current()->openURL(peerToPeerArticle, Workspace::Sensitive::yes, [log = log()](const Error& error) {
        if (error) log.fault("### Open LearnMore failed (%@), %@", peerToPeerArticle, error);
    });
}
