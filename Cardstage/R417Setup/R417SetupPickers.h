#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/kit/PickerPage.h"
#include "vuvidir/setup/Homes.h"

// Each prompt of the session fills and arms these pages. In a test mode they offer rows of their own.

void showLanguagesOfTestMode(R417SetupMainController& card);  // the page after these

class R417SetupHomePickerViewController final : public R417SetupPage<PickerPage> {
public:
    explicit R417SetupHomePickerViewController(ui::Page page);

    void promptForHome(std::vector<SFHome> homes, std::int64_t defaultHomeIndex);

private:
    void choose(const SFHome& home);
    void chooseForTest(std::size_t row);
};

class R417SetupRoomPickerViewController final : public R417SetupPage<PickerPage> {
public:
    explicit R417SetupRoomPickerViewController(ui::Page page);

    void promptForRoom(const std::vector<std::string>& rooms, std::int64_t firstSuggestedIndex);

private:
    void choose(const std::string& room);
};

// Which of the room's speakers becomes the other one of a stereo pair.
class R417SetupStereoMultiplePickerViewController final : public R417SetupPage<PickerPage> {
public:
    explicit R417SetupStereoMultiplePickerViewController(ui::Page page);

    void promptForCounterpart(std::vector<SFHomeAccessory> accessories);

private:
    void didSelectRow() override;
    void handleIdentifyButton();

    const ui::Button identifyButton_{page, "identifyButton"};
    std::vector<SFHomeAccessory> accessories_;
    std::string selectedDevice_;  // on the link to the user's devices; empty: it is not there
};
