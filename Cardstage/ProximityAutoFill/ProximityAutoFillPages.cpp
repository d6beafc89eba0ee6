/*
 * Supplies the first and last page of a card with their texts, signs and report button, and leaves
 * the flow itself to StartPage and ResultPage. Each page passes through offerReport to settle
 * whether the report button shows, and through fileBugloft to open a report. The last page chooses
 * a row of its table by status, and fill() then adjusts what the row cannot express.
 */
#include "Cardstage/ProximityAutoFill/ProximityAutoFillPages.h"

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFUtilities.h"

namespace {

void offerReport(const ui::Page& page) {
    // An unset preference reads as 0 and hides nothing, while any other number hides the button on
    // internal builds too.
    const bool prefHideQBK = Prefs_GetInt64(sharingPreferencesDomain, "rafHideQBK").value_or(0) != 0;
    page.outlet("reportBugButton").setHidden(!IsVelmarInternalBuild() || prefHideQBK);
}

void fileBugloft(const Log& log, const Error& error) {
    // The start page has no error to pass, so its report is titled "AutoFill: Share Failed".
    ProblemReport{.title = formatText("AutoFill: %@", error ? error.text : "Share Failed"),
                  .componentName = "Proximity AutoFill"}
        .open(log);
}

}  // namespace

ProximityAutoFillStartViewController::ProximityAutoFillStartViewController(ui::Page page, Task begin)
    : StartPage(std::move(page), {.button = "acceptButton",
                                  .action = "handleMainButtonPressed",
                                  .buttonLogText = "Start button pressed",
                                  .started = std::move(begin),
                                  .staysClosable = StartPageValues::StaysClosable::byTapOutside}) {
    this->page.on("handleReportBugButton", [this] { fileBugloft(log(), {}); });
    offerReport(this->page);
}

ProximityAutoFillDoneViewController::ProximityAutoFillDoneViewController(ui::Page page)
    : ResultPage(std::move(page), {{.statuses = {0}, .image = successSign(), .swipeDismissible = false},
                                   {.statuses = {kSFStatusCancelled},
                                    .title = "PROX_AUTOFILL_CANCELED_TITLE",
                                    .info = "PROX_AUTOFILL_CANCELED_DESCRIPTION",
                                    .swipeDismissible = false},
                                   {.title = "PROX_AUTOFILL_FAILED_TITLE",
                                    .info = "PROX_AUTOFILL_FAILED_DESCRIPTION",
                                    .image = failureSign(),
                                    .swipeDismissible = false}}) {}

void ProximityAutoFillDoneViewController::fill() {
    // The base goes first, so that the changes below have the last word over what the table gave.
    ResultPage::fill();
    const bool canceled = status() == kSFStatusCancelled;
    imageView.setHidden(canceled);
    offerReport(page);
    // An error whose text is empty still gets a readable sentence, with "Unknown error" in its
    // place.
    if (error() && !canceled && IsVelmarInternalBuild())
        infoLabel.setText(CSGLocalizedStringWithFormat("PROX_AUTOFILL_FAILED_DESCRIPTION_FORMAT",
                                                       error().text.empty() ? "Unknown error" : error().text));
}

void ProximityAutoFillDoneViewController::handleReportBugButton() { fileBugloft(log(), error()); }
