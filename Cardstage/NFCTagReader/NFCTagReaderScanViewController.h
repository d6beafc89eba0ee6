#pragma once

#include "Cardstage/NFCTagReader/TagGlyph.h"
#include "Cardstage/kit/CSGBaseViewController.h"
#include "platform/queues/Timer.h"

// The tag reader's page: the glyph, the client's purpose and a button that closes the card.
class NFCTagReaderScanViewController final : public CSGBaseViewController {
public:
    enum class Variant { scanning, idle };

    NFCTagReaderScanViewController(ui::Page page, Variant variant);

    void viewWillAppear() override;
    void viewDidAppear() override;
    void viewDidDisappear() override;

    void nfcTagScanned();  // shows one read
    void updatePurpose(std::string text) const { info1Label_.setText(std::move(text)); }

private:
    void readWasShown();

    const Variant variant_;
    const ui::Label titleLabel_{page, "titleLabel"}, info1Label_{page, "info1Label"};
    const ui::Button mainButton_{page, "mainButton"};
    const TagGlyph nfcAnimationView_{{page, "imageView"}, ui::Image::named("Payment_Failure")};
    bool closesAfterRead_ = false;
    Timer timer_;
};
