#include "vuvidir/SFFlicketAction.h"

std::string_view SFFlicketTransferStateToString(SFFlicketTransferState state) {
    switch (state) {
        using enum SFFlicketTransferState;
        case none: return "None";
        case waitingForAnswer: return "WaitingForAnswer";
        case receiving: return "Receiving";
        case cancelled: return "Cancelled";
        case received: return "Received";
        case actionRunning: return "ActionRunning";
        case completedAndKept: return "CompletedAndKept";
        case completed: return "Completed";
        case failed: return "Failed";
    }
    return "?";
}

bool SFFlicketAction::operator==(const SFFlicketAction& other) const {
    return transferIdentifier == other.transferIdentifier && actionIdentifier == other.actionIdentifier;
}

Dictionary SFFlicketAction::encode() const {
    return {{"transferIdentifier", transferIdentifier},
            {"actionIdentifier", actionIdentifier},
            {"localizedTitle", localizedTitle},
            {"singleItemLocalizedTitle", singleItemLocalizedTitle},
            {"minRequiredTransferState", static_cast<std::uint64_t>(minRequiredTransferState)},
            {"maxTransferState", static_cast<std::uint64_t>(maxTransferState)},
            {"requiresUnlockedUI", requiresUnlockedUI},
            {"shouldUpdateUserResponse", shouldUpdateUserResponse}};
}

std::optional<SFFlicketAction> SFFlicketAction::decode(const Dictionary& fields) {
    if (!fields.find<std::string>("actionIdentifier")) return {};
    return SFFlicketAction{
        .transferIdentifier = fields.get("transferIdentifier", ""),
        .actionIdentifier = fields.get("actionIdentifier", ""),
        .localizedTitle = fields.get("localizedTitle", ""),
        .singleItemLocalizedTitle = fields.get("singleItemLocalizedTitle", ""),
        .minRequiredTransferState = SFFlicketTransferState{fields.get("minRequiredTransferState", 0u)},
        .maxTransferState = SFFlicketTransferState{fields.get("maxTransferState", 0u)},
        .requiresUnlockedUI = fields.get("requiresUnlockedUI", true),
        .shouldUpdateUserResponse = fields.get("shouldUpdateUserResponse", true)};
}
