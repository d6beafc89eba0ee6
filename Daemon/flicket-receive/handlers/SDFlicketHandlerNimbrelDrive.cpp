/*
 * Gives a transfer of files one action, which opens them in the Files app or, where that is
 * missing, copies them into the drive folder. canHandleTransfer tells whether one of the two ways
 * is open, and action fixes the way when it builds the offer. Both ways walk the items through
 * forEachItem and end in complete, which reports success only if each item succeeded.
 */
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerNimbrelDrive.h"

#include "platform/apps/MoveItem.h"
#include "platform/apps/ShippedApps.h"
#include "platform/settings/UserFolders.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"

namespace {

bool copyToDrive(const std::string& url, const Path& drive) {
    const auto item = pathOfFileURL(url);
    // A URL without a path becomes an error like a failed copy, so one check covers both, and item
    // surely has a value in the notice below.
    const Result<Path> copy = item ? copyUnderFreeName(*item, drive) : posixError(posix::invalidArgument);
    if (!copy) {
        flicket_log.error("Failed to move item to Nimbrel drive. Error: %@", copy.error());
        return false;
    }
    flicket_log.notice("%{public}@ moved '%@' to Nimbrel drive folder as '%@'", "saveCompletedItemsToNimbrelDrive",
                       item->filename(), copy->filename());
    return true;
}

}  // namespace

bool SDFlicketHandlerNimbrelDrive::canHandleTransfer() const {
    if (!isJustFiles()) return false;
    // The Files app is enough by itself; the drive folder matters only without it.
    if (SFFilesAppAvailable()) return true;
    flicket_log.notice("Files App not available");

    std::error_code problem;
    if (const auto drive = nimbrelDriveFolder(); drive && is_directory(*drive, problem)) return true;
    // If there is no drive folder at all, problem was never set, and ENOENT is logged in its
    // place.
    flicket_log.notice("Nimbrel drive not enabled or accessible. Error: %@",
                       errnoError(problem ? problem.value() : ENOENT));
    return false;
}

std::string SDFlicketHandlerNimbrelDrive::suitableContentsDescription() const {
    return SFLocalizedStringForKey("TRANSFER_FROM_IMPORT_FAILED_TEXT");
}

std::string SDFlicketHandlerNimbrelDrive::cancelActionTitleToAccompanyActions(
    const std::vector<SFFlicketAction>&) const {
    return SFLocalizedStringForKey("CANCEL_BUTTON_TITLE");
}

void SDFlicketHandlerNimbrelDrive::updatePossibleActions() {
    SDFlicketHandler::updatePossibleActions();
    transfer->setPossibleActions({action()});
}

const SFFlicketAction& SDFlicketHandlerNimbrelDrive::action() {
    // Built once, so useOpenWithText has to be set before the first call; a later change does not
    // reach the title.
    if (action_) return *action_;
    const bool hasFilesApp = SFFilesAppAvailable();
    const std::string_view filesTitle = useOpenWithText ? "OPEN_WITH_FILES_APP_BUTTON_TITLE" : "FILES_APP_BUTTON_TITLE";
    const std::string title = SFLocalizedStringForKey(hasFilesApp ? filesTitle : "SAVE_TO_NIMBREL_DRIVE_BUTTON_TITLE");
    action_ = makeAction(kind_.className, title, singleItemActionTitle());
    // The choice is captured together with the title, so the action does what its button says even
    // if the Files app has come or gone since.
    action_->actionHandler = weakly(this, [hasFilesApp](SDFlicketHandlerNimbrelDrive& self) {
        if (hasFilesApp)
            self.openCompletedItemsWithFilesApp();
        else
            self.saveCompletedItemsToNimbrelDrive();
    });
    return *action_;
}

void SDFlicketHandlerNimbrelDrive::openCompletedItemsWithFilesApp() {
    flicket_log.notice("Opening files with Files App for transfer %@", transfer);
    // This only logs. forEachItem reports false for an empty list, and so the transfer completes
    // as failed.
    if (transfer->receivedItems.empty()) flicket_log.error("No items to open with Files App");
    // The next document is not opened until done has been called for this one.
    const auto open = [this](const std::string& url, const Succeeded& done) {
        openDocument(url, std::string(kFilesAppBundleID), [url, done](bool opened) {
            flicket_log.info("Finished opening %@", url);
            done(opened);
        });
    };
    forEachItem(open, [this](bool allOpened) { complete({.success = allOpened}); });
}

void SDFlicketHandlerNimbrelDrive::saveCompletedItemsToNimbrelDrive() {
    flicket_log.notice("Saving files to Nimbrel Drive for transfer %@", transfer);
    // Looked up anew, since the drive may have been turned off after the action was offered. The
    // one result then serves all items.
    const std::optional<Path> drive = nimbrelDriveFolder();
    if (!drive) {
        flicket_log.error("Failed to process items to Nimbrel drive as it does not seem to be enabled");
        return complete({.success = false});
    }
    const auto save = [this, drive](const std::string& url, Succeeded done) {
        // URL and folder are captured by value because the copy runs in the background, after this
        // call has returned.
        inBackground([url, drive] { return copyToDrive(url, *drive); }, std::move(done));
    };
    forEachItem(save, [this](bool allSaved) { complete({.success = allSaved}); });
}
