#include "Cardstage/R417Setup/PageShortcuts.h"

#include "Cardstage/R417Setup/R417SetupMainController.h"

namespace r417 {

namespace {

using Shortcut = void (*)(R417SetupMainController& main);

template <std::int64_t status>
void done(R417SetupMainController& main) {
    main.showDoneUI(status);
}

void homePicker(R417SetupMainController& main) { main.showHomePickerUI({}, -1); }

struct ModeRow {
    int mode;
    Shortcut shortcut;
};
constexpr ModeRow modeRows[] = {
    {R417TestMode::fails, done<-6722>},
    {R417TestMode::noWiFi, done<301000>},
    {R417TestMode::badWiFi, done<301004>},
    {R417TestMode::noAccount, done<301005>},
    {R417TestMode::noTwoFactors, done<301006>},
    {R417TestMode::noStoreAccount, done<301007>},
    {R417TestMode::noHome, done<301010>},
    {R417TestMode::noKeychain, done<301011>},
    {R417TestMode::enterpriseWiFi, done<301034>},
    {R417TestMode::audioPasscode, [](auto& main) { main.showAudioPasscodeUI(0, -1); }},
    {R417TestMode::spokenPasscode, [](auto& main) { main.showVexaPasscodeUI(0, -1); }},
    {R417TestMode::musicOffer,
     [](auto& main) { main.showMelodryUI("0123456789abcdef0123456789abcdef01234567", "SPKR0417"); }},
};

// The first row whose flags are all set counts.
struct FlagRow {
    std::uint64_t flags;
    Shortcut shortcut;  // none: the setup starts
};
constexpr FlagRow flagRows[] = {
    {0x1000000, nullptr},
    {0x2000,
     [](auto& main) {
         main.selectedRoomName = "Living Room";
         main.showStereoPairEnableUI();
     }},
    {0x4000, [](auto& main) { main.showStereoPairPickerUI(); }},
    {0x10000000, [](auto& main) { main.showStereoMultiplePickerUI({}); }},
    {0x240, done<301017>},
    {0x200, done<301006>},
    {0x8000,
     [](auto& main) {
         Error error = statusError(kSFSetupStatusNotHomeOwner);
         error.userInfo = {{SFErrorKeyHomeName, "Beach House"}, {SFErrorKeyHomeOwnerAccount, "lee@example.com"}};
         main.showDoneUI(error, R417SetupMainController::Final::no);
     }},
    {0x10000, done<301019>},
    {0x20000000, done<301024>},
    {0x20000, [](auto& main) { main.showPersonalRequestsUI(); }},
    {0x40000, [](auto& main) { main.showTermsUI(); }},
    {0x100000, [](auto& main) { main.showVexaWelcomeUI(); }},
    {0x80000, [](auto& main) { main.showVexaAskMeUI(); }},
    {0x200000, [](auto& main) { main.showShareSettingsUI("ada@example.com", "ada@example.com"); }},
    {0x400, [](auto& main) { main.showShareSettingsUI("ada@example.com", "ada.music@example.com"); }},
    {0x4000000, done<301022>},
    {0x8000000, done<301023>},
    {0x2000000, done<301021>},
    {0x40000000, done<301028>},
    {0x80000000, done<0>},
};

}  // namespace

bool takeShortcut(R417SetupMainController& main) {
    const auto play = [&](Shortcut shortcut) {
        if (shortcut) shortcut(main);
        return shortcut != nullptr;
    };
    for (const ModeRow& row : modeRows)
        if (row.mode == main.testMode.number) return play(row.shortcut);
    if (main.isInTestMode() && main.testMode.flags <= 1) return play(homePicker);
    for (const FlagRow& row : flagRows)
        if ((main.testMode.flags & row.flags) == row.flags) return play(row.shortcut);
    return false;
}

}  // namespace r417
