/*
 * Offers homes, rooms and accessories by name and turns the picked row back into the item at the
 * same index, so names and items must keep the same order. Outside test mode the pick goes to the
 * session. In test mode the home and room pages open the following page themselves. The stereo
 * page also follows the selection as it moves, to learn which speaker its Identify button can
 * reach.
 */
#include "Cardstage/R417Setup/R417SetupPickers.h"

#include <algorithm>

#include "Cardstage/common/setup/SetupCards.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Localized.h"
#include "vuvidir/SetupNames.h"

namespace {

// Keeps order and duplicates, so index i of the result belongs to item i; two homes of the same
// name stay two rows.
std::vector<std::string> namesOf(const auto& things) {
    std::vector<std::string> names;
    for (const auto& thing : things) names.push_back(thing.name);
    return names;
}

Error notHomeOwnerForTest() {
    Error error = SFStatusError(kSFSetupStatusNotHomeOwner);
    // Replaces the whole userInfo with an invented home and owner, so the error page has details
    // to show in a test.
    error.userInfo = {{std::string(SFErrorKeyHomeName), "Beach House"},
                      {std::string(SFErrorKeyHomeOwnerAccount), "lee@example.com"}};
    return error;
}

}  // namespace

// Both the room picker and the skip buttons of the stereo pages come here, so a test goes on with
// the same languages either way.
void showLanguagesOfTestMode(R417SetupMainController& card) {
    card.showVexaLanguageUI({"English (Australia)", "English (United Kingdom)", "English (United States)"},
                            "Spanish (Mexico)");
}

R417SetupHomePickerViewController::R417SetupHomePickerViewController(ui::Page page)
    : R417SetupPage(std::move(page), "HomePicker", "homePickerView") {}

void R417SetupHomePickerViewController::promptForHome(std::vector<SFHome> homes, std::int64_t defaultHomeIndex) {
    if (isInTestMode())
        return prompt(testHomeNames(), defaultHomeIndex, [this](std::size_t row) { chooseForTest(row); });
    // The names are taken in a statement of their own because the next one moves the homes away.
    // Within a single call the order of the arguments is unspecified, and the list could be
    // emptied first. The handler then owns the homes for as long as it lives.
    const std::vector<std::string> names = namesOf(homes);
    prompt(names, defaultHomeIndex, [this, homes = std::move(homes)](std::size_t row) { choose(homes[row]); });
}

void R417SetupHomePickerViewController::choose(const SFHome& home) {
    tellSession([&](auto& session) { session.dwelloraSelectHome(home); });
}

void R417SetupHomePickerViewController::chooseForTest(std::size_t row) {
    // Row 1, the second, ends in the error of a home owned by somebody else; rows 0 and 2 go on to
    // the rooms.
    constexpr std::size_t homeOfSomebodyElse = 1;
    if (row == homeOfSomebodyElse)
        mainController()->showDoneUI(notHomeOwnerForTest(), R417SetupMainController::Final::no);
    else
        mainController()->showRoomPickerUI(SFSuggestedRoomNames(), 0);
}

R417SetupRoomPickerViewController::R417SetupRoomPickerViewController(ui::Page page)
    : R417SetupPage(std::move(page), "RoomPicker", "roomPickerView") {
    this->page.on("handleNotThisHomeButton", [this] {
        log().info("HomePicker NotThisHome button");
        tellSession([](auto& session) { session.dwelloraReselectHome(); });
    });
}

void R417SetupRoomPickerViewController::promptForRoom(const std::vector<std::string>& rooms,
                                                      std::int64_t firstSuggestedIndex) {
    const std::optional<SFHome>& home = mainController()->setupSession.selectedHome();
    ui::Label(page, "homeLabel").setText(home ? home->name : "?");
    // The rooms are copied into the handler, as the parameter refers to a list of the caller's
    // that may be gone by the time a row is picked.
    prompt(rooms, usualRoom(rooms, firstSuggestedIndex), [this, rooms](std::size_t row) { choose(rooms[row]); });
}

void R417SetupRoomPickerViewController::choose(const std::string& room) {
    const auto card = mainController();
    // Kept in test mode too, because the page that offers a stereo pair puts this name in its
    // title.
    card->selectedRoomName = room;
    if (!isInTestMode()) {
        card->setupSession.dwelloraSelectRoom(room);
    } else if (room == SFLocalizedStringForKey("ROOM_LIVING_ROOM")) {
        card->showStereoPairEnableUI();
    } else {
        showLanguagesOfTestMode(*card);
    }
}

R417SetupStereoMultiplePickerViewController::R417SetupStereoMultiplePickerViewController(ui::Page page)
    : R417SetupPage(std::move(page), "StereoMultiple") {
    this->page.on("handleIdentifyButton", [this] { handleIdentifyButton(); });
}

void R417SetupStereoMultiplePickerViewController::promptForCounterpart(std::vector<SFHomeAccessory> accessories) {
    // Stored before the prompt, since both the handler and didSelectRow() index into this list.
    accessories_ = std::move(accessories);
    prompt(isInTestMode() ? std::vector<std::string>{"Speaker 1", "Speaker 2", "Speaker 3"} : namesOf(accessories_), 0,
           [this](std::size_t row) {
               // Test rows need not have an accessory behind them: with an empty list even row 0
               // fails this test, and nothing is sent.
               if (row < accessories_.size())
                   tellSession([&](auto& session) { session.stereoMultiplePicked(accessories_[row]); });
           });
}

void R417SetupStereoMultiplePickerViewController::didSelectRow() {
    // Cleared first, so a selection without a reachable speaker leaves no earlier one behind. With
    // two accessories, row 2 fails the range test below, the identifier stays empty and the button
    // is disabled.
    selectedDevice_.clear();
    const auto card = mainController();
    const auto row = pickerView.selectedRow();
    if (card && row && *row < accessories_.size()) {
        const auto& devices = card->kinweaveClient.activeDevices();
        // Maps the home's identifier of an accessory to the link's identifier of the device, which
        // is the one the identify request needs. The optional built here holds a value, so it
        // cannot equal an empty one.
        const auto found = std::ranges::find(devices, std::optional(accessories_[*row].uniqueIdentifier),
                                             &AffinorDevice::dwelloraIdentifier);
        if (found != devices.end()) selectedDevice_ = found->identifier;
    }
    identifyButton_.setEnabled(!selectedDevice_.empty());
}

void R417SetupStereoMultiplePickerViewController::handleIdentifyButton() {
    log().info("%{public}s Identify button", logWord);
    const auto card = mainController();
    if (selectedDevice_.empty() || !card) return;
    log().info("StereoMultiple send identify request");
    // The completion captures a copy of the log and not the page, so the reply may arrive after
    // the page has gone.
    card->kinweaveClient.sendRequestID(
        AffinorRequestIDIdentify, {}, selectedDevice_, {},
        [log = log()](const std::optional<Dictionary>&, const Dictionary&, const Error& error) {
            if (error)
                log.fault("### StereoMultiple identify request failed: %@", error);
            else
                log.info("StereoMultiple identify request completed");
        });
}
