#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"
#include "Cardstage/kit/Opening.h"

// What a result page shows for some statuses: what happened, and what to do next. The texts are keys, in which "%@" is
// the status; what is left empty stays as the page's file has it.
struct ResultRow {
    std::vector<std::int64_t> statuses;  // none: every other failure
    std::string_view page = "Done";      // its identifier, for a card with several result pages
    std::string_view title, info, button;
    ui::Image image;
    // What "handleActionButton" does: it dismisses, and then opens the address if there is one.
    CSGDismissReason reason = CSGDismissReasonUserClosed;
    std::string_view opens;
    bool swipeDismissible = true;
    bool showsInternals = false;  // as the row for every other failure does
};

// The row of a status.
const ResultRow& resultRowFor(std::int64_t status, const std::vector<ResultRow>& rows);

// The last page of a card. Its outlets are titleLabel, infoLabel, imageView, doneButton, and on an internal build, for
// a failure that has no row of its own, internalErrorLabel and reportBugButton.
class ResultPage : public CSGBaseViewController {
public:
    static ui::Image successSign() { return ui::Image::named("DoneCheck.png").flat(ui::Color::accent); }
    static ui::Image failureSign() { return ui::Image::named("AlertCircle.png").flat(ui::Color::red); }

    // The report's title gets the error behind it. Without a title none is offered.
    ResultPage(ui::Page page, std::vector<ResultRow> rows, ProblemReport report = {}, std::string logWord = "Done");

    std::int64_t status() const { return error_.code; }  // 0 is success
    const Error& error() const { return error_; }
    // The texts change at once: a page that comes while its card leaves never hears that it appears.
    void setStatus(std::int64_t status);
    void setError(Error error);

    void viewWillAppear() override;

protected:
    const ResultRow& row() const { return resultRowFor(status(), rows_); }
    virtual void fill();
    virtual void handleActionButton();
    virtual void handleReportBugButton();

    const ui::Label titleLabel{page, "titleLabel"}, infoLabel{page, "infoLabel"};
    const ui::ImageView imageView{page, "imageView"};
    const ui::Button doneButton{page, "doneButton"};

private:
    const std::vector<ResultRow> rows_;
    const ProblemReport report_;
    // As the page's file has them.
    const std::string title_ = titleLabel.text(), info_ = infoLabel.text(), button_ = doneButton.title();
    const ui::Image image_ = imageView.image();
    Error error_;
};
