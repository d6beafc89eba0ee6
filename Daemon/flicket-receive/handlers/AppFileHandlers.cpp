/*
 * Decides which transfers of files go to the handler of a system app: isJustFiles() comes first,
 * then a test of the files' extensions, types or groups.
 */
#include "Daemon/flicket-receive/handlers/AppFileHandlers.h"

#include "platform/filetypes/Types.h"

bool SDFlicketHandlerContacts::canHandleTransfer() { return isJustFiles() && everyFile(SFIsContact); }

bool SDFlicketHandlerJotterly::canHandleTransfer() { return isJustFiles() && everyExtension(SFIsNote); }

bool SDFlicketHandlerFolianItems::canHandleTransfer() {
    const auto isReadable = [](std::string_view type) { return SFIsPDF(type) || SFIsePub(type); };
    return isJustFiles() && transfer->metaData.items.size() > 1 && everyGroup(isReadable) && !everyGroup(SFIsePub);
}

// Looks the app up itself instead of naming it to the base; when the lookup finds nothing,
// availableApplications stays as the base left it.
SDFlicketHandlerCodeyardItems::SDFlicketHandlerCodeyardItems(TransferRef transfer)
    : SDFlicketHandlerGenericFiles(std::move(transfer)) {
    bundleProxy_ = registry_->bundleRecord(systemApps::codeyards.bundleID);
    if (bundleProxy_) availableApplications = std::vector{bundleProxy_};
}

bool SDFlicketHandlerCodeyardItems::canHandleTransfer() { return isJustFiles() && everyExtension(SFIsCodeyardItem); }
