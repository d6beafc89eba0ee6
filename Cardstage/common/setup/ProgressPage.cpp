#include "Cardstage/common/setup/ProgressPage.h"

#include <algorithm>

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/queues/Program.h"

ProgressPage::ProgressPage(ui::Page page, std::vector<ProgressRow> rows, std::string logWord,
                           std::string_view labelOutlet)
    : CSGBaseViewController(std::move(page), std::move(logWord)),
      rows_(std::move(rows)),
      label_(this->page, labelOutlet),
      progressTextTimer_(Program::current().mainQueue, [this] { label_.setText(std::move(progressTextPending_)); }) {}

void ProgressPage::viewDidDisappear() {
    CSGBaseViewController::viewDidDisappear();
    progressTextTimer_.cancel();
}

void ProgressPage::handleProgressEvent(std::uint32_t event) {
    for (const ProgressRow& row : rows_)
        if (std::ranges::count(row.events, event)) return _updateProgressText(CSGLocalizedString(row.key), row.delay);
}

void ProgressPage::_updateProgressText(std::string text, Duration afterDelay) {
    progressTextTimer_.cancel();
    if (afterDelay <= 0s) return label_.setText(std::move(text));
    progressTextPending_ = std::move(text);
    progressTextTimer_.arm(afterDelay);
}

void ProgressPage::showDoneMark() const {
    page.outlet("progressView").setHidden(true);
    page.outlet("progressDoneImage").setHidden(false);
}
