#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"

// Lets the user choose one of some names. "handleChooseButton" answers once for each prompt, and the page then waits
// with its spinner in the place of chooseButton.
class PickerPage : public CSGBaseViewController {
public:
    using Chosen = std::function<void(std::size_t row)>;

    PickerPage(ui::Page page, std::string logWord, std::string_view pickerOutlet = "pickerView");

    // A default that is no row leaves the first one chosen.
    void prompt(const std::vector<std::string>& rows, std::int64_t defaultRow, Chosen chosen);
    void slantRowsFrom(std::int64_t firstRow) const;  // to the last one; negative: none

protected:
    virtual void didSelectRow() {}  // also for the default
    void handleDismissButton() override;

    const ui::Picker pickerView;

private:
    void handleChooseButton();

    const ui::Button chooseButton_{page, "chooseButton"};
    Chosen chosen_;
};
