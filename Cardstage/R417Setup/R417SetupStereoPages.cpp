/*
 * Offers to make the speaker half of a stereo pair and then asks which side it takes. Agreeing on
 * the first page opens the second; skipping on either ends in the same helper. A chosen side is
 * marked on its button, noted on the card and passed to the session as a role.
 */
#include "Cardstage/R417Setup/R417SetupStereoPages.h"

#include "Cardstage/R417Setup/R417SetupPickers.h"
#include "Cardstage/R417Setup/SpeakerPicture.h"
#include "Cardstage/kit/CSGLocalized.h"

namespace {

void skipStereoPair(R417SetupMainController& card) {
    // In test mode neither the card nor the session is changed.
    if (card.isInTestMode()) return showLanguagesOfTestMode(card);
    card.stereoEnabled = false;
    card.setupSession.stereoRolePicked(SFStereoRoleNone);
}

}  // namespace

R417SetupStereoPairEnableViewController::R417SetupStereoPairEnableViewController(ui::Page page)
    : R417SetupPage(std::move(page), "StereoPairEnable") {
    this->page.on("handleAgreeButton", [this] {
        log().info("%{public}s Agree button", logWord);
        if (const auto card = mainController()) card->showStereoPairPickerUI();
    });
    this->page.on("handleSkipButton", [this] {
        log().info("%{public}s Skip button", logWord);
        if (const auto card = mainController()) skipStereoPair(*card);
    });
}

void R417SetupStereoPairEnableViewController::viewWillAppear() {
    R417SetupPage::viewWillAppear();
    const auto card = mainController();
    if (!card) return;
    // The room picker stores this name on the card, so a room has to be chosen before this page
    // appears.
    ui::Label(page, "titleLabel").setText(CSGLocalizedStringWithFormat("ROOM_SPEAKERS_FORMAT", card->selectedRoomName));
    ui::ImageView(page, "imageView").setImage(speakerPairPicture(*card, card->setupSession.stereoCounterpartColor()));
}

R417SetupStereoPairPickerViewController::R417SetupStereoPairPickerViewController(ui::Page page)
    : R417SetupPage(std::move(page), "StereoPairPicker") {
    this->page.on("handleLeftButton", [this] {
        log().info("%{public}s left button", logWord);
        choose(SFStereoRoleLeft);
    });
    this->page.on("handleRightButton", [this] {
        log().info("%{public}s right button", logWord);
        choose(SFStereoRoleRight);
    });
    this->page.on("handleSkipButton", [this] {
        log().info("%{public}s Skip button", logWord);
        choose(SFStereoRoleNone);
    });
}

void R417SetupStereoPairPickerViewController::viewWillAppear() {
    R417SetupPage::viewWillAppear();
    // Clears the mark of an earlier choice in case the page is shown again.
    leftButton_.setHighlighted(false);
    rightButton_.setHighlighted(false);
}

void R417SetupStereoPairPickerViewController::choose(int role) {
    const auto card = mainController();
    if (!card) return;
    // Exactly one button is lit for a side; the role for none clears both.
    leftButton_.setHighlighted(role == SFStereoRoleLeft);
    rightButton_.setHighlighted(role == SFStereoRoleRight);
    // Comes before the test mode check, because a skipped pair goes on to the languages in a test,
    // while a chosen side ends on the done page.
    if (role == SFStereoRoleNone) return skipStereoPair(*card);
    if (isInTestMode()) return card->showDoneUI(0);
    // Set before the session hears the role, so whatever it does in response already finds the
    // card up to date.
    card->stereoEnabled = true;
    card->setupSession.stereoRolePicked(role);
}
