#pragma once

#include "Cardstage/kit/ResultPage.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/queues/Timer.h"

// Who asks for what, as the first page words it. A text that is not known is empty.
struct PasswordRequest {
    std::string requestSSID, peerDisplayName;
    bool displayNameIsDevice = false, hotspot = false;
    bool autoGrant = false;  // the page presses Allow by itself
    int testMode = 0;
};

// Asks whether to share. It takes no Allow in its first second, so that a tap meant for what was on the screen before
// gives no password away.
class PasswordSharingStartViewController final : public StartPage {
public:
    PasswordSharingStartViewController(ui::Page page, PasswordRequest request, Task allowed);

    void activateTouchDelayTimer() { touchDelayTimer_.arm(1s); }

    void viewWillAppear() override;
    void viewDidAppear() override;

private:
    void configureUIElementsDefault();
    void configureUIElementsForHotspot();
    std::string detailOfNetwork() const;
    void handleAllowButtonPressed();

    const PasswordRequest request_;
    const ui::Label titleLabel_{page, "titleLabel"}, detailLabel_{page, "detailLabel"},
        activityLabel_{page, "activityLabel"};
    const ui::Button acceptButton_{page, "acceptButton"};
    bool touchDelayActive_ = true;
    Timer touchDelayTimer_;
};

// The outcome of a share.
class PasswordConveyDoneViewController final : public ResultPage {
public:
    PasswordConveyDoneViewController(ui::Page page, bool hotspot, Task close);

    double duration = -1;  // in seconds; internal builds show one above 0

private:
    void fill() override;
    void handleDismissButton() override { close_(); }

    const bool hotspot_;
    const Task close_;
};
