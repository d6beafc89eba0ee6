#include "Cardstage/common/setup/HomeSetupMainController.h"

#include "Cardstage/common/CodePage.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/kit/PickerPage.h"
#include "vuvidir/SetupNames.h"

void HomeSetupMainController::_sessionStart(std::unique_ptr<SFDeviceSetupHomeSession> session) {
    setupSession_ = std::move(session);
    setupSession_->peerDevice.identifier = deviceIdentifier.value_or(Uuid());
    setupSession_->peerDevice.osVersion = userInfo.get("osVersion", std::uint8_t{0});
    setupSession_->progressHandler =
        guard([this](std::uint32_t event, const Dictionary& info) { _sessionHandleProgress(event, info); });
    setupSession_->promptForPINHandler = guard([this](std::uint32_t flags, std::int32_t throttleSeconds) {
        flow.log.info("Prompt for PIN: 0x%X, %d throttle seconds", flags, throttleSeconds);
        showAuthUIWithFlags(flags, throttleSeconds);
    });
    setupSession_->promptForHomeHandler = guard([this](const std::vector<SFHome>& homes, std::int64_t defaultIndex) {
        flow.log.info("Prompt for home (%zu homes)", homes.size());
        std::vector<std::string> names;
        for (const SFHome& home : homes) names.push_back(home.name);
        showHomePickerUI(names, defaultIndex, [this, homes](std::size_t row) {
            if (setupSession_) setupSession_->dwelloraSelectHome(homes[row]);
        });
    });
    setupSession_->promptForRoomHandler = guard([this](const std::vector<std::string>& rooms, std::int64_t suggested) {
        flow.log.info("Prompt for room (%zu rooms)", rooms.size());
        showRoomPickerUI(rooms, suggested, [this, rooms](std::size_t row) {
            if (setupSession_) setupSession_->dwelloraSelectRoom(rooms[row]);
        });
    });
    setupSession_->activate();
    setIdleTimerDisabled(true);
}

void HomeSetupMainController::showAuthUIWithFlags(std::uint32_t flags, std::int32_t throttleSeconds) {
    flow.log.info("Show auth UI");
    promptForCode<CodePage>(values_.code, flags, throttleSeconds,
                            CodePageValues{
                                .instructions = values_.codeInstructions,
                                .hidesInfoWhileChecking = true,
                                .tryCode = guard([this](const std::string& code) {
                                    if (setupSession_) setupSession_->pairSetupTryPIN(code);
                                }),
                                .testCodeAccepted = guard([this] { testCodeAccepted(); }),
                                .codeWasWrong = guard([this] { ++badPINCount_; }),
                            });
}

void HomeSetupMainController::showProgressUI() {
    flow.log.info("Show progress UI");
    show(progressPage());
}

std::shared_ptr<ProgressPage> HomeSetupMainController::progressPage() {
    return pageNamed<ProgressPage>(values_.progress, values_.progressRows);
}

void HomeSetupMainController::showHomePickerUI(const std::vector<std::string>& names, std::int64_t defaultIndex,
                                               Chosen chosen) {
    flow.log.info("Show HomePicker UI");
    const auto picker = pageNamed<PickerPage>("HomePickerUI", "HomePicker", "homePickerView");
    picker->prompt(names, defaultIndex, guard(std::move(chosen)));
    show(picker);
}

void HomeSetupMainController::showRoomPickerUI(const std::vector<std::string>& names, std::int64_t firstSuggestedIndex,
                                               Chosen chosen) {
    flow.log.info("Show RoomPicker UI");
    const auto picker = pageNamed<PickerPage>("RoomPickerUI", "RoomPicker", "roomPickerView");
    picker->prompt(names, usualRoom(names, firstSuggestedIndex), guard(std::move(chosen)));
    if (values_.slantsSuggestedRooms) picker->slantRowsFrom(firstSuggestedIndex);
    show(picker);
}

void HomeSetupMainController::showTestHomes() {
    showHomePickerUI(testHomeNames(), 0, [this](std::size_t) {
        afterTestDelay(*this, 1s, [this] {
            showRoomPickerUI(SFSuggestedRoomNames(), 1,
                             [this](std::size_t) { afterTestDelay(*this, 1s, [this] { testRoomChosen(); }); });
        });
    });
}
