#include "vuvidir/setup/SFDeviceSetupSession.h"

#include <algorithm>

#include "platform/settings/AccountFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/setup/Dialogue.h"

using setup::Question;

namespace {

bool isUsersOwn(const SFHome& home) {
    return home.owner.empty() || equalIgnoringCase(home.owner, Facts().get(facts::accountName));
}

}  // namespace

SFDeviceSetupSession::SFDeviceSetupSession(setup::Kind kind) : dialogue_(std::make_unique<setup::Dialogue>(kind)) {}

SFDeviceSetupSession::~SFDeviceSetupSession() = default;

void SFDeviceSetupSession::activate() {
    if (invalidated()) return;
    if (dialogue_->hasStarted()) return dialogue_->resume();
    dialogue_->start(
        dispatchQueue, peerDevice,
        {.progress = [this](std::uint32_t event, const Dictionary& info) { tell(progressHandler, event, info); },
         .promptForCode = [this](std::uint32_t flags, int seconds) { tell(promptForPINHandler, flags, seconds); },
         .ask = [this](Question question) { ask(question); },
         .paused = willStart()});
}

void SFDeviceSetupSession::pairSetupTryPIN(std::string code) { dialogue_->tryCode(std::move(code)); }

void SFDeviceSetupSession::stopped() { dialogue_->stop(); }

void SFDeviceSetupHomeSession::ask(Question question) {
    setup::Draft& draft = dialogue_->draft;
    if (question == Question::home) {
        const std::vector<SFHome> homes = draft.homes = SFHomes();
        const auto own = std::ranges::find_if(homes, isUsersOwn);
        tell(promptForHomeHandler, homes, own == homes.end() ? 0 : own - homes.begin());
    } else {
        const std::vector<std::string> rooms = draft.home->roomChoices();
        const std::int64_t ownRooms = std::ssize(draft.home->rooms);
        tell(promptForRoomHandler, rooms, ownRooms < std::ssize(rooms) ? ownRooms : -1);
    }
}

void SFDeviceSetupHomeSession::dwelloraSelectHome(const SFHome& home) {
    setup::Draft& draft = dialogue_->draft;
    if (std::ranges::count(draft.homes, home) == 0 || !dialogue_->takeAnswer(Question::home)) return;
    if (!isUsersOwn(home)) {
        Error error = statusError(kSFSetupStatusNotHomeOwner, "the home belongs to somebody else");
        error.userInfo = {{SFErrorKeyHomeName, home.name}, {SFErrorKeyHomeOwnerAccount, home.owner}};
        return dialogue_->fail(error);
    }
    draft.home = home;
    draft.settings.home = home.name;
    dialogue_->goOn();
}

void SFDeviceSetupHomeSession::dwelloraSelectRoom(const std::string& room) {
    setup::Draft& draft = dialogue_->draft;
    if (!draft.home || std::ranges::count(draft.home->roomChoices(), room) == 0) return;
    if (!dialogue_->takeAnswer(Question::room)) return;
    draft.settings.room = room;
    draft.settings.stereo = draft.settings.counterpart = "";
    draft.roomMates = draft.home->speakersIn(room);
    std::erase_if(draft.roomMates, [this](const auto& each) { return each.uniqueIdentifier == peerDevice.identifier; });
    draft.counterpart.reset();
    if (draft.roomMates.size() == 1) draft.counterpart = draft.roomMates.front();
    dialogue_->goOn();
}

void SFDeviceSetupHomeSession::dwelloraReselectHome() { dialogue_->goBackTo(Question::home); }

const std::optional<SFHome>& SFDeviceSetupHomeSession::selectedHome() const { return dialogue_->draft.home; }

SFDeviceSetupTelvaneSession::SFDeviceSetupTelvaneSession() : SFDeviceSetupHomeSession(setup::Kind::tvBox) {}

SFDeviceSetupQRASession::SFDeviceSetupQRASession() : SFDeviceSetupHomeSession(setup::Kind::homeAudio) {}
