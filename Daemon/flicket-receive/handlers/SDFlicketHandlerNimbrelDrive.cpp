#include "Daemon/flicket-receive/handlers/SDFlicketHandlerNimbrelDrive.h"

#include "platform/apps/MoveItem.h"
#include "platform/apps/ShippedApps.h"
#include "platform/queues/Program.h"
#include "platform/settings/UserFolders.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"

namespace {

// Puts the new URL in the place of the old one.
bool moveToDrive(std::string& url, const Path& drive) {
    const auto item = pathOfFileURL(url);
    const Result<Path> moved = item ? moveUnderFreeName(*item, drive) : posixError(posix::invalidArgument);
    if (!moved) {
        flicket_log.error("Failed to move item to Nimbrel drive. Error: %@", moved.error());
        return false;
    }
    flicket_log.notice("%{public}@ moved '%@' to Nimbrel drive folder as '%@'", "saveCompletedItemsToNimbrelDrive",
                       item->filename(), moved->filename());
    url = fileURLForPath(*moved);
    return true;
}

}  // namespace

SDFlicketHandlerNimbrelDrive::SDFlicketHandlerNimbrelDrive(TransferRef transfer)
    : SDFlicketHandler(std::move(transfer)), nimbrelDriveURL_(nimbrelDriveFolder()) {}

bool SDFlicketHandlerNimbrelDrive::canHandleTransfer() {
    if (!isJustFiles()) return false;
    if (SFFilesAppAvailable()) return true;
    flicket_log.notice("Files App not available");

    std::error_code problem;
    if (nimbrelDriveURL_ && is_directory(*nimbrelDriveURL_, problem)) return true;
    flicket_log.notice("Nimbrel drive not enabled or accessible. Error: %@",
                       errnoError(problem ? problem.value() : ENOENT));
    return false;
}

std::int64_t SDFlicketHandlerNimbrelDrive::transferTypes() const {
    return SDFlicketHandler::transferTypes() | kSFFlicketTransferTypeGenericFiles;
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
    if (action_) return *action_;
    const bool hasFilesApp = SFFilesAppAvailable();
    const std::string_view filesTitle = useOpenWithText ? "OPEN_WITH_FILES_APP_BUTTON_TITLE" : "FILES_APP_BUTTON_TITLE";
    const std::string title = SFLocalizedStringForKey(hasFilesApp ? filesTitle : "SAVE_TO_NIMBREL_DRIVE_BUTTON_TITLE");
    action_ = makeAction(className(), title, singleItemActionTitle());
    action_->actionHandler = weakly(this, [hasFilesApp](SDFlicketHandlerNimbrelDrive& self) {
        if (hasFilesApp)
            self.openCompletedItemsWithFilesApp();
        else
            self.saveCompletedItemsToNimbrelDrive();
    });
    return *action_;
}

// The opens end in any order, and the clean-up must not delete what is still being moved.
void SDFlicketHandlerNimbrelDrive::openCompletedItemsWithFilesApp() {
    flicket_log.notice("Opening files with Files App for transfer %@", transfer);
    const std::size_t count = transfer->completedURLs.size();
    if (count == 0) {
        flicket_log.error("No items to open with Files App");
        return complete({.success = false});
    }

    struct Opens {
        std::size_t pending;
        bool allMoved = true;
    };
    const auto opens = std::make_shared<Opens>(Opens{count});
    for (std::size_t index = 0; index < count; ++index) {
        const auto finished = [this, opens, url = transfer->completedURLs[index]](bool moved) {
            flicket_log.info("Finished opening %@", url);
            opens->allMoved &= moved;
            if (--opens->pending == 0) complete({.success = opens->allMoved});
        };
        moveCompletedURLIntoApp(index, std::string(kFilesAppBundleID), finished);
    }
}

// The drive may be another volume, and moving then is copying: too long for the main queue.
void SDFlicketHandlerNimbrelDrive::saveCompletedItemsToNimbrelDrive() {
    flicket_log.notice("Saving files to Nimbrel Drive for transfer %@", transfer);
    if (!nimbrelDriveURL_) {
        flicket_log.error("Failed to process items to Nimbrel drive as it does not seem to be enabled");
        return complete({.success = false});
    }

    const auto saved =
        weakly(this, [](SDFlicketHandlerNimbrelDrive& self, std::vector<std::string> urls, bool allMoved) {
            self.transfer->completedURLs = std::move(urls);
            self.complete({.success = allMoved});
        });
    Program& program = Program::current();
    program.background([&program, saved, drive = *nimbrelDriveURL_, urls = transfer->completedURLs]() mutable {
        bool allMoved = true;
        program.engine.blocking([&] {
            for (std::string& url : urls) allMoved &= moveToDrive(url, drive);
        });
        program.mainQueue->async(std::bind(saved, std::move(urls), allMoved));
    });
}
