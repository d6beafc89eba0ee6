#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/common/setup/ProgressPage.h"

// Shows the speaker, and what its session is doing.
class R417SetupProgressViewController final : public R417SetupPage<ProgressPage> {
public:
    // With `detail` its texts name each step.
    R417SetupProgressViewController(ui::Page page, bool detail);

    void viewWillAppear() override;
    void handleProgressEvent(std::uint32_t event) override;
};
