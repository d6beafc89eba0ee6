#pragma once

#include "Cardstage/kit/CSGHighlightButton.h"
#include "Cardstage/kit/ResultPage.h"
#include "Cardstage/kit/StartPage.h"

// On internal builds both pages offer a report, unless the preference "rafHideQBK" hides it.

class ProximityAutoFillStartViewController final : public StartPage {
public:
    ProximityAutoFillStartViewController(ui::Page page, Task begin);

    const CSGHighlightButton acceptButton{page, "acceptButton"};
};

// Success, the user's own cancellation, or a failure.
class ProximityAutoFillDoneViewController final : public ResultPage {
public:
    explicit ProximityAutoFillDoneViewController(ui::Page page);

private:
    void fill() override;
    void handleReportBugButton() override;
};
