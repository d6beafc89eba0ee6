/*
 * Turns a table of setup steps into the rows of a progress page and shows the chosen speaker above
 * them. Session events go to the base page, except success, which is handled here. In test mode a
 * delay of one second leads on to the next page.
 */
#include "Cardstage/R417Setup/R417SetupProgressViewController.h"

#include "Cardstage/R417Setup/SpeakerPicture.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "vuvidir/Errors.h"

namespace {

// Used for the steps whose plain text is "STARTING"; the others have no delay.
constexpr Duration untilStepIsNamed = 3s;

struct SpeakerStep {
    std::uint32_t event;
    const char *detailKey, *plainKey;
    Duration delay{};
};
constexpr SpeakerStep speakerSteps[] = {
    {SFSetupEventPreAuthStart, "CONNECTING", "SETTING_UP"},
    {SFSetupEventSecurityStart, "CONNECTING", "SETTING_UP"},
    {SFSetupEventCheckingNimbrel, "CHECKING_NIMBREL", "STARTING", untilStepIsNamed},
    {SFSetupEventCheckingMelodry, "CHECKING_MELODRY", "STARTING", untilStepIsNamed},
    {SFSetupEventCheckingAccount, "CHECKING_NIMBREL", "CHECKING_NIMBREL"},
    {SFSetupEventWiFiStart, "SETTING_UP_WIFI", "SETTING_UP"},
    {SFSetupEventActivationStart, "ACTIVATING", "SETTING_UP"},
    {SFSetupEventNimbrelStart, "SETTING_UP_NIMBREL", "SETTING_UP"},
    {SFSetupEventDwelloraStart, "WAITING_FOR_DWELLORA", "STARTING", untilStepIsNamed},
    {SFSetupEventDwelloraSetupStart, "SETTING_UP_DWELLORA", "SETTING_UP"},
};

// The flag changes the text only. The Wi-Fi step reads SETTING_UP_WIFI with detail and SETTING_UP
// without, while its event and delay stay the same.
std::vector<ProgressRow> speakerProgressRows(bool detail) {
    std::vector<ProgressRow> rows;
    for (const SpeakerStep& step : speakerSteps)
        rows.push_back({{step.event}, detail ? step.detailKey : step.plainKey, step.delay});
    return rows;
}

}  // namespace

R417SetupProgressViewController::R417SetupProgressViewController(ui::Page page, bool detail)
    : R417SetupPage(std::move(page), speakerProgressRows(detail)) {}

void R417SetupProgressViewController::viewWillAppear() {
    R417SetupPage::viewWillAppear();
    const auto card = mainController();
    if (!card) return;
    // A colour of 0 does not overwrite the one the card already has. This comes before the
    // picture, which is chosen from the card.
    if (const std::uint8_t color = card->setupSession.stereoCounterpartColor()) card->stereoCounterpartColor = color;
    ui::ImageView(page, "imageView").setImage(chosenSpeakerPicture(*card));

    if (!isInTestMode()) return;
    afterTestDelay(*card, 1s, [card = card.get()] {
        // The plain test passes no homes, as the home picker offers test names of its own; the
        // other test modes end with a timeout.
        if (card->testMode.number == R417TestMode::plain)
            card->showHomePickerUI({}, -1);
        else
            card->showDoneUI(kSFStatusTimeout);
    });
}

void R417SetupProgressViewController::handleProgressEvent(std::uint32_t event) {
    // No row of the table has this event, so it is answered before the base page sees it.
    if (event == SFSetupEventReportSuccess) return showDoneMark();
    R417SetupPage::handleProgressEvent(event);
}
