#include "Daemon/flicket-receive/handlers/SDFlicketHandlerFailed.h"

#include "Daemon/flicket/support/FlicketErrors.h"
#include "vuvidir/Localized.h"

// The next change of the state finds no actions, and so makes the cancel action anew.
void SDFlicketHandlerFailed::activate() {
    transfer->cancelAction.reset();
    transfer->setPossibleActions({});
    transfer->setSelectedAction({});
    SDFlicketHandler::activate();
}

std::string SDFlicketHandlerFailed::errorString() const {
    return SFLocalizedFormat(SFLocalizedStringForKey(alertMessageLocalizedKeyForTypeDicts({})), {senderName()});
}

std::string SDFlicketHandlerFailed::errorDetailedString() const {
    if (transfer->transferState != State::failed) return "";
    if (saysWhyItFailed(transfer->error)) return transfer->error.text;
    return transfer->error.code == kSFOperationErrorNotEnoughSpace ? SFLocalizedStringForKey("Not Enough Space") : "";
}

std::string SDFlicketHandlerFailedMixedTypes::errorDetailedString() const {
    return SFLocalizedStringForKey("TRANSFER_FROM_MIXED_TYPES_TEXT");
}
