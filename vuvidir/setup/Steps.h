#pragma once

#include "platform/queues/Time.h"
#include "vuvidir/setup/DialogueMessages.h"
#include "vuvidir/setup/Homes.h"

namespace setup {

enum class Question {
    none,
    storeAccount,
    homeCloud,
    location,
    voiceAssistant,
    homeApp,
    home,
    room,
    stereoCounterpart,
    stereoRole,
    language,
    personalRequests,
    terms,
    shareSettings,
    musicOffer,
};

inline constexpr const char* homeAppIdentifier = "com.velmar.Home";

// What a dialogue has learnt of its peer, and what the user has chosen so far.
struct Draft {
    Report peer;
    std::vector<SFHome> homes;  // those that were offered
    std::optional<SFHome> home;
    std::vector<SFHomeAccessory> roomMates;  // the other speakers of the chosen room
    std::optional<SFHomeAccessory> counterpart;
    Settings settings;  // without account and network, which are read when they travel
};

// One row of a dialogue, which both its ends know.
struct Step {
    enum class Act {
        tell,        // reports the event, and has the peer take that step
        follow,      // the same again and again, with the peer's progress, until that is complete
        check,       // fails unless this device has what the peer is to get
        pause,       // if the owner has asked for it
        proveCode,   // all that follows is encrypted
        proveOwner,  // the same without a code, between two devices of one account
        ask,         // waits for the user's answer
        finish,      // hands over the settings, and waits until the peer has kept them
        report,      // the event alone
    };

    Act act;
    std::uint32_t event = 0;
    Duration lasts{};  // at least, so that a person can read its page
    Question question = Question::none;
    bool (*applies)(const Draft&) = nullptr;  // without it: always
    Dictionary (*info)(const Draft&) = nullptr;
};

std::span<const Step> stepsOf(Kind kind);

// Where an event stands among the steps of a kind.
enum class Phase { none, beforeProof, proven, finished };
Phase phaseOf(Kind kind, std::uint32_t event);

}  // namespace setup
