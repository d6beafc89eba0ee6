/*
 * Gives an operation's event code a readable name and tells which events end the operation. Both
 * functions take a plain integer and not the enum, so a code need not be checked before it is
 * passed in: an unknown one, such as 16, is named "?" and does not count as an end.
 */
#include "vuvidir/OperationKeys.h"

std::string_view SFOperationEventToString(std::int64_t event) {
    switch (event) {
        case kSFOperationEventNewOperation: return "NewOperation";
        case kSFOperationEventAskUser: return "AskUser";
        case kSFOperationEventWaitForAnswer: return "WaitForAnswer";
        case kSFOperationEventCancelled: return "Cancelled";
        case kSFOperationEventStarted: return "Started";
        case kSFOperationEventPreprocess: return "Preprocess";
        case kSFOperationEventProgress: return "Progress";
        case kSFOperationEventPostprocess: return "Postprocess";
        case kSFOperationEventFinished: return "Finished";
        case kSFOperationEventErrorOccurred: return "ErrorOccured";
        case kSFOperationEventConnecting: return "Connecting";
        case kSFOperationEventInformation: return "Information";
        case kSFOperationEventConflict: return "Conflict";
        case kSFOperationEventBlocked: return "Blocked";
        case kSFOperationEventConverting: return "Converting";
        default: return "?";
    }
}

bool SFOperationEventIsTerminal(std::int64_t event) {
    // Conflict and Blocked do not count as ends. A new event that ends an operation must be added
    // here, as the compiler does not warn of its absence.
    return event == kSFOperationEventCancelled || event == kSFOperationEventFinished ||
           event == kSFOperationEventErrorOccurred;
}
