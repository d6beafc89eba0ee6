/*
 * Names the transfer states, compares actions, and turns an action into a dictionary and back by
 * the field list in the header.
 */
#include "vuvidir/SFFlicketAction.h"

#include "platform/values/RecordFields.h"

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
    // Only a number outside the enum gets here.
    return "?";
}

// Titles, state limits and flags do not count, so two actions that differ only in these are equal.
bool SFFlicketAction::operator==(const SFFlicketAction& other) const {
    return transferIdentifier == other.transferIdentifier && actionIdentifier == other.actionIdentifier;
}

Dictionary SFFlicketAction::encode() const { return recordFields::encode(*this); }

std::optional<SFFlicketAction> SFFlicketAction::decode(const Dictionary& fields) {
    // The identifier has to be there as a string, though an empty one passes this test.
    if (!fields.find<std::string>("actionIdentifier")) return {};
    return recordFields::decode<SFFlicketAction>(fields);
}
