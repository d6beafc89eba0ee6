#pragma once

#include "Cardstage/common/setup/ProgressPage.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "vuvidir/setup/SFDeviceSetupSession.h"

// The pages of one such card, by their identifiers. The pickers are "HomePickerUI" and "RoomPickerUI".
struct HomeSetupPages {
    std::string_view code, progress;
    std::string codeInstructions = "AUTH_INSTRUCTIONS_TELVANE";  // a key
    std::vector<ProgressRow> progressRows;
    bool slantsSuggestedRooms = false;
};

// A card that sets up a device which stands in a home: its session asks for the code, the home and the room, and
// reports progress between them. In a test mode there is no session, and each answer of the user has its effect a
// second later.
class HomeSetupMainController : public CSGBaseMainController {
protected:
    HomeSetupMainController(const CardFlow& flow, HomeSetupPages pages)
        : CSGBaseMainController(flow), values_(std::move(pages)) {}

    void stop() override { setupSession_ = nullptr; }

    // Keeps the screen awake from here on.
    void _sessionStart(std::unique_ptr<SFDeviceSetupHomeSession> session);
    virtual void _sessionHandleProgress(std::uint32_t event, const Dictionary& info) = 0;

    void showAuthUIWithFlags(std::uint32_t flags, std::int32_t throttleSeconds);
    void showProgressUI();
    std::shared_ptr<ProgressPage> progressPage();

    void showTestHomes();
    virtual void testCodeAccepted() = 0;
    virtual void testRoomChosen() = 0;

    std::unique_ptr<SFDeviceSetupHomeSession> setupSession_;
    std::uint32_t badPINCount_ = 0;

private:
    using Chosen = std::function<void(std::size_t row)>;

    void showHomePickerUI(const std::vector<std::string>& names, std::int64_t defaultIndex, Chosen chosen);
    void showRoomPickerUI(const std::vector<std::string>& names, std::int64_t firstSuggestedIndex, Chosen chosen);

    const HomeSetupPages values_;
};
