#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"
#include "platform/queues/Timer.h"

// The text for some progress events. One with a delay shows only if its step takes that long.
struct ProgressRow {
    std::vector<std::uint32_t> events;
    std::string key;
    Duration delay{};
};

// Shows while a session works, with a text that follows its events. It takes them before it has appeared, too. The
// spinner and the optional progressDoneImage are as the page's file has them until showDoneMark().
class ProgressPage : public CSGBaseViewController {
public:
    ProgressPage(ui::Page page, std::vector<ProgressRow> rows, std::string logWord = "Progress",
                 std::string_view labelOutlet = "progressLabel");

    void viewDidDisappear() override;

    virtual void handleProgressEvent(std::uint32_t event);  // one without a row changes nothing
    void showDoneMark() const;                              // in the spinner's place

private:
    void _updateProgressText(std::string text, Duration afterDelay);

    const std::vector<ProgressRow> rows_;
    const ui::Label label_;
    std::string progressTextPending_;
    Timer progressTextTimer_;
};
