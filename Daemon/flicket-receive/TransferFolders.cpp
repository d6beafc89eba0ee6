#include "Daemon/flicket-receive/TransferFolders.h"

#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "vuvidir/Logs.h"

namespace fs = std::filesystem;

namespace {

void cleanUpURL(const Path& path) {
    flicket_log.info("Cleaning up path %@", path);
    const Error error = removeObjectAtURL(path).error();
    if (error && !error.is(posix::domain, posix::noSuchFile))
        flicket_log.error("%{public}@: error cleaning up transfer folder at %@: %@", "cleanUpURL:", path, error);
}

void cleanUpItemsInCustomDestination(const SFFlicketTransfer& transfer) {
    const auto destination = createPosixPathFromURL(transfer.customDestinationURL.value_or(""));
    if (!destination || transfer.transferState == SFFlicketTransferState::completed) return;
    for (const std::string& url : transfer.completedURLs) {
        const auto item = createPosixPathFromURL(url);
        if (item && *item != *destination && Path(*item).parent_path() == *destination) cleanUpURL(*item);
    }
}

}  // namespace

std::optional<Path> transferURLForTransfer(const SFFlicketTransfer& transfer) {
    const auto base = persistedTransfersBaseURL();
    if (!base || !isPlainName(transfer.identifier)) return {};
    return *base / transfer.identifier;
}

void loadAllPersistedTransfers() {
    flicket_log.info("Loading all persisted transfers");
    const auto base = persistedTransfersBaseURL();
    if (!base) return;

    std::error_code problem;
    for (fs::directory_iterator entry(*base, problem); entry != fs::directory_iterator(); entry.increment(problem)) {
        const Path& path = entry->path();
        if (path.filename().native().starts_with('.') || !isDirectory(path) || access(path.c_str(), R_OK) != 0)
            continue;
        flicket_log.error("%{public}@ receive data at %@ is not valid", "loadAllPersistedTransfers", path);
        cleanUpURL(path);
    }
}

void cleanUpTransfer(const SFFlicketTransfer& transfer) {
    flicket_log.notice("Cleaning up transfer %@", transfer);
    cleanUpItemsInCustomDestination(transfer);
    if (const auto folder = transferURLForTransfer(transfer)) cleanUpURL(*folder);
}
