/*
 * Narrows the generic file handler to transfers in which every group is PDF. Several documents get
 * a description that counts them, while a single one keeps the generic wording.
 */
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerPDFs.h"

#include "platform/filetypes/Types.h"

bool SDFlicketHandlerPDFs::canHandleTransfer() {
    return everyGroup(SFIsPDF) && SDFlicketHandlerGenericFiles::canHandleTransfer();
}

std::int64_t SDFlicketHandlerPDFs::transferTypes() const {
    return SDFlicketHandlerGenericFiles::transferTypes() | kSFFlicketTransferTypePDFs;
}

std::string SDFlicketHandlerPDFs::suitableContentsDescription() const {
    if (totalSharedItemsCount() > 1) return countingAlertMessage("PDF");
    return SDFlicketHandlerGenericFiles::suitableContentsDescription();
}
