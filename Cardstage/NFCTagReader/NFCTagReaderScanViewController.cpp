/*
 * Shows reads on the card's page and closes it. viewWillAppear takes the mode and the purpose from
 * the card; nfcTagScanned then shows the success sign, and readWasShown, called by the timer,
 * either closes the card or returns the glyph to waiting. The card's dismissing flag, set here at
 * the first read in the once mode, makes later reads fall away.
 */
#include "Cardstage/NFCTagReader/NFCTagReaderScanViewController.h"

#include "Cardstage/NFCTagReader/NFCTagReaderMainController.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/nfc/TagReaderProtocols.h"
#include "platform/queues/Program.h"
#include "platform/ui/Feedback.h"

namespace {

constexpr Duration readShownTime = 2500ms;

}  // namespace

NFCTagReaderScanViewController::NFCTagReaderScanViewController(ui::Page page, Variant variant)
    : CSGBaseViewController(std::move(page), "Scan"),
      variant_(variant),
      timer_(Program::current().mainQueue, [this] { readWasShown(); }) {
    const auto close = [this](const char* button) {
        log().info("%s button", button);
        dismissWithType(CSGDismissReasonFinished);
    };
    // The parameter page was moved from above; this->page is the base's own.
    this->page.on("handleMainButton", [close] { close("Main"); });
    this->page.on("handleNotNowButton", [close] { close("Not Now"); });
}

void NFCTagReaderScanViewController::viewWillAppear() {
    CSGBaseViewController::viewWillAppear();
    if (const auto main = mainController<NFCTagReaderMainController>()) {
        closesAfterRead_ = main->userInfo.get("mode", 0) == kSFNFCTagReaderModeOnce;
        updatePurpose(main->purpose());
    }
    mainButton_.setTitle(CSGLocalizedString(variant_ == Variant::idle ? "RESUME" : "CANCEL"));
    if (variant_ == Variant::idle)
        nfcAnimationView_.setState(TagGlyph::State::customImage, TagGlyph::ColorMode::quiet, ui::Animated::no);
    else
        nfcAnimationView_.setState(TagGlyph::State::waiting, TagGlyph::ColorMode::normal, ui::Animated::no);
}

void NFCTagReaderScanViewController::viewDidAppear() {
    log().info("Scan ViewDidAppear");
    CSGBaseViewController::viewDidAppear();
    if (const auto main = mainController<NFCTagReaderMainController>()) main->pageDidAppear(*this);
}

void NFCTagReaderScanViewController::viewDidDisappear() {
    CSGBaseViewController::viewDidDisappear();
    timer_.cancel();
}

void NFCTagReaderScanViewController::nfcTagScanned() {
    const auto main = mainController<NFCTagReaderMainController>();
    if (!main) return;
    log().info("nfcTagScanned, dismissing: %d", main->dismissing);
    if (main->dismissing) return;

    // Begin and end must balance: the end is bound to the card, not to this page, so it does not
    // depend on the page still being there.
    main->uiOperationBegin();
    log().info("Playing nfc sound");
    ui::playSound("confirmation", weakly(main.get(), [](NFCTagReaderMainController& card) {
                      card.flow.log.info("Finished playing nfc sound");
                      card.uiOperationEnd();
                  }));

    if (closesAfterRead_) {
        titleLabel_.setAlpha(0);  // they keep their room, and the glyph its place
        mainButton_.setAlpha(0);
        main->dismissing = true;
        // In this mode the time runs from the read itself, without waiting for the fade.
        timer_.arm(readShownTime);
    } else {
        mainButton_.setTitle(CSGLocalizedString("DONE"));
        // A read at 2000 ms stops the timer that would fire at 2900 ms for a read at 0; it is
        // armed again at 2400 ms and fires at 4900 ms.
        timer_.cancel();
    }
    nfcAnimationView_.setState(TagGlyph::State::success, TagGlyph::ColorMode::success, ui::Animated::yes, guard([this] {
                                   // The page may have left during the fade, after
                                   // viewDidDisappear cancelled the timer; arming it then would
                                   // bring readWasShown to a page no longer shown.
                                   if (!closesAfterRead_ && isInWindow()) timer_.arm(readShownTime);
                               }));
}

void NFCTagReaderScanViewController::readWasShown() {
    if (closesAfterRead_) return dismissWithType(CSGDismissReasonFinished);
    nfcAnimationView_.setState(TagGlyph::State::waiting, TagGlyph::ColorMode::normal, ui::Animated::yes);
}
