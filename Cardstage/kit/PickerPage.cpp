/*
 * Runs a picker with a choose button. prompt() stores a callback and readies the rows; the button
 * takes the callback, locks the picker and hands over the selected row.
 */
#include "Cardstage/kit/PickerPage.h"

#include "Cardstage/kit/CSGLocalized.h"

PickerPage::PickerPage(ui::Page page, std::string logWord, std::string_view pickerOutlet)
    : CSGBaseViewController(std::move(page), std::move(logWord)), pickerView(this->page, pickerOutlet) {
    this->page.on("handleChooseButton", [this] { handleChooseButton(); });
    pickerView.onSelect([this] { didSelectRow(); });
}

void PickerPage::prompt(const std::vector<std::string>& rows, std::int64_t defaultRow, Chosen chosen) {
    chosen_ = std::move(chosen);
    pickerView.setRows(rows);
    pickerView.setUsesDynamicRowHeight(CSGLanguageNeedsDynamicRowHeight());
    // Row 0 goes first, so that a default the picker doesn't accept still leaves a selection.
    pickerView.selectRow(0);
    pickerView.selectRow(defaultRow);
    pickerView.setEnabled(true);
    // An earlier choice may have left the spinner in the button's place.
    hideProgressInPlaceOf(chooseButton_);
    didSelectRow();
}

void PickerPage::slantRowsFrom(std::int64_t firstRow) const {
    pickerView.set("slantedFrom", firstRow < 0 ? Value() : Value(firstRow));
}

void PickerPage::handleChooseButton() {
    log().info("%{public}s Choose button", logWord);
    // Emptied before the call: a second press finds nothing to answer, and the callback may
    // prompt() again without its new callback being lost.
    const Chosen chosen = std::exchange(chosen_, nullptr);
    if (!chosen) return;
    pickerView.setEnabled(false);
    showProgressInPlaceOf(chooseButton_);
    if (const auto row = pickerView.selectedRow()) chosen(*row);
}

void PickerPage::handleDismissButton() {
    log().info("%{public}s Dismiss button", logWord);
    dismissWithType(CSGDismissReasonUserClosed);
}
