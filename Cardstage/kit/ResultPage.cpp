#include "Cardstage/kit/ResultPage.h"

#include <algorithm>

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/settings/DeviceFacts.h"

const ResultRow& resultRowFor(std::int64_t status, const std::vector<ResultRow>& rows) {
    static const ResultRow asInTheFile;
    const ResultRow* other = &asInTheFile;
    for (const ResultRow& row : rows) {
        if (std::ranges::count(row.statuses, status)) return row;
        if (row.statuses.empty() && status != 0) other = &row;
    }
    return *other;
}

ResultPage::ResultPage(ui::Page page, std::vector<ResultRow> rows, ProblemReport report, std::string logWord)
    : CSGBaseViewController(std::move(page), std::move(logWord)), rows_(std::move(rows)), report_(std::move(report)) {
    this->page.on("handleActionButton", [this] { handleActionButton(); });
    this->page.on("handleReportBugButton", [this] { handleReportBugButton(); });
}

void ResultPage::setStatus(std::int64_t status) { setError(status ? statusError(status) : Error()); }

void ResultPage::setError(Error error) {
    error_ = std::move(error);
    fill();
}

void ResultPage::viewWillAppear() {
    CSGBaseViewController::viewWillAppear();
    fill();
}

void ResultPage::fill() {
    const ResultRow& shown = row();
    const auto text = [&](std::string_view key, const std::string& inTheFile) {
        return key.empty() ? inTheFile : CSGLocalizedStringWithFormat(key, status());
    };
    titleLabel.setText(text(shown.title, title_));
    infoLabel.setText(text(shown.info, info_));
    doneButton.setTitle(text(shown.button, button_));
    imageView.setImage(shown.image ? shown.image : image_);
    containerView.setSwipeDismissible(shown.swipeDismissible);

    const bool showsInternals =
        error_ && (shown.statuses.empty() || shown.showsInternals) && Facts().get(facts::internalBuild);
    const ui::Label internalErrorLabel{page, "internalErrorLabel"};
    internalErrorLabel.setText(showsInternals ? formatText("Internal: %@", error_) : "");
    internalErrorLabel.setHidden(!showsInternals);
    page.outlet("reportBugButton").setHidden(!showsInternals || report_.title.empty());
}

void ResultPage::handleActionButton() {
    log().info("Action button");
    if (row().opens.empty())
        dismissWithType(row().reason);
    else
        dismissAndOpen(row().reason, std::string(row().opens));
}

void ResultPage::handleReportBugButton() {
    ProblemReport report = report_;
    report.title = formatText("%s: %@", report.title, error_);
    report.open(log());
}
