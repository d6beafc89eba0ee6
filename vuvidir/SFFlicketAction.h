#pragma once

#include <functional>

#include "platform/values/Value.h"

enum class SFFlicketTransferState : std::uint64_t {
    none = 0,
    waitingForAnswer = 1,
    receiving = 2,
    cancelled = 3,
    received = 4,
    actionRunning = 5,
    completedAndKept = 6,  // the items stay in the transfer's folder, and Open is offered
    completed = 7,
    failed = 8,
};
std::string_view SFFlicketTransferStateToString(SFFlicketTransferState state);

// Something that the user can choose to do with a received transfer. Copies of it are equal, also those that come
// back from an observer, which have lost the handler.
struct SFFlicketAction {
    std::string transferIdentifier, actionIdentifier;
    std::string localizedTitle;            // in a list of several actions
    std::string singleItemLocalizedTitle;  // where it stands alone

    // Chosen earlier, it waits; chosen later, it is dropped.
    SFFlicketTransferState minRequiredTransferState = SFFlicketTransferState::received;
    SFFlicketTransferState maxTransferState = SFFlicketTransferState::actionRunning;
    bool requiresUnlockedUI = true;
    bool shouldUpdateUserResponse = true;  // choosing it accepts the transfer
    std::function<void()> actionHandler;

    bool operator==(const SFFlicketAction& other) const;
    std::string description() const { return actionIdentifier; }

    static constexpr std::string_view className = "SFFlicketAction";
    static void fields(auto& action, auto field) {
        field("transferIdentifier", action.transferIdentifier);
        field("actionIdentifier", action.actionIdentifier);
        field("localizedTitle", action.localizedTitle);
        field("singleItemLocalizedTitle", action.singleItemLocalizedTitle);
        field("minRequiredTransferState", action.minRequiredTransferState);
        field("maxTransferState", action.maxTransferState);
        field("requiresUnlockedUI", action.requiresUnlockedUI);
        field("shouldUpdateUserResponse", action.shouldUpdateUserResponse);
    }
    Dictionary encode() const;
    static std::optional<SFFlicketAction> decode(const Dictionary& fields);
};

// The action that puts the items into the Files app, or without that app into the cloud drive.
inline constexpr std::string_view kSFFlicketActionNimbrelDrive = "SDFlicketHandlerNimbrelDrive";
// The action that accepts links and opens none: whoever has chosen it shows them.
inline constexpr std::string_view kSFFlicketActionKeepLinks = "SDKeepLinksActionIdentifier";
