#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"

// Shows what the user may ask the speaker: an example for each event, at most four for each card.
class R417SetupVexaAskMeViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupVexaAskMeViewController(ui::Page page);

    void viewWillAppear() override;
    void viewDidDisappear() override;

    void handleProgressEvent(std::uint32_t event, const Dictionary& info);

private:
    // Empty slots keep their room, so that the card does not grow under the user's finger.
    struct Slot {
        ui::View view;
        ui::ImageView icon;
        ui::Label majorText, minorText;
    };

    void showNextViewForEvent(std::uint32_t event, const Dictionary& info = {});
    void _testHandler(const Dictionary& userInfo);
    static void fill(const Slot& slot, std::uint32_t event, const std::string& words = {});

    std::vector<Slot> slots_;
    const ui::Button doneButton_{page, "doneButton"};
    std::size_t viewCount_ = 0;
    Subscription testNotification_;
};
