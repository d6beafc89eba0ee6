/*
 * Keeps, in a transfer's folder, what another run of the daemon needs to rebuild it. The record
 * "Transfer" is written at the acceptance and holds the links but not the files; "Saved" gains a
 * line for each file that has reached its place. readUnfinishedTransfer joins both with a listing
 * of the items folder, so the files are taken from what is on the disk now.
 */
#include "Daemon/flicket-receive/UnfinishedTransfer.h"

#include <fcntl.h>

#include <set>

#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "platform/queues/Device.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"
#include "platform/values/RecordFields.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace fs = std::filesystem;

namespace {

// The one list in fields serves both encoding and decoding. Its strings are the keys in the stored
// file, so a renamed key no longer matches the records already on a disk.
struct StoredTransfer {
    std::string device;  // its folder
    SFFlicketTransferMetaData metaData;
    std::vector<std::string> links;
    std::string action;

    static void fields(auto& stored, auto field) {
        field("device", stored.device);
        field("metaData", stored.metaData);
        field("links", stored.links);
        field("action", stored.action);
    }
};

Path storedFile(const Path& transferFolder) { return transferFolder / "Transfer"; }
Path savedFiles(const Path& transferFolder) { return transferFolder / "Saved"; }  // their URLs, one a line

// Without those that the user has moved since.
std::set<std::string> readSavedFiles(const Path& transferFolder) {
    const Bytes lines = readFile(savedFiles(transferFolder)).valueOr({});
    std::set<std::string> urls;
    std::error_code absent;
    // symlink_status looks at the entry itself, so a saved link counts as present even if its
    // target is gone. The set drops a URL that was noted twice.
    for (const std::string& line : split(asText(lines), '\n'))
        if (const auto path = pathOfFileURL(line); path && fs::exists(fs::symlink_status(*path, absent)))
            urls.insert(line);
    return urls;
}

}  // namespace

Result<void> storeAcceptedTransfer(const Path& transferFolder, const SFFlicketTransfer& transfer) {
    StoredTransfer stored{.device = Device::current().folder,
                          .metaData = transfer.metaData,
                          .action = transfer.selectedAction().value_or(SFFlicketAction()).actionIdentifier};
    for (const SFFlicketReceivedItem& item : transfer.receivedItems)
        if (!isFileURL(item.url)) stored.links.push_back(item.url);
    // A failure to encode returns before the file is replaced.
    return replaceFile(storedFile(transferFolder), TRY(plist::write(recordFields::encode(stored))));
}

fs::file_time_type timeOfAcceptance(const Path& transferFolder) {
    std::error_code absent;
    return fs::last_write_time(storedFile(transferFolder), absent);
}

void noteSavedFile(const Path& transferFolder, const Path& place) {
    // Appending leaves the lines of files saved earlier in place.
    const auto file = openFile(savedFiles(transferFolder), O_WRONLY | O_CREAT | O_APPEND);
    const Error error = file ? writeAll(file->get(), asBytes(fileURLForPath(place) + "\n")).error() : file.error();
    if (error) flicket_log.error("It is not noted that %@ is saved: %@", place, error);
}

Result<std::shared_ptr<SFFlicketTransfer>> readUnfinishedTransfer(const Path& transferFolder) {
    const auto stored =
        recordFields::decode<StoredTransfer>(TRY(plist::readDictionary(TRY(readFile(storedFile(transferFolder))))));
    // A record of another device is refused only while that device's folder exists; once it is
    // gone, this device takes the transfer over.
    if (std::error_code absent; stored.device != Device::current().folder && fs::exists(stored.device, absent))
        return posixError(posix::busy, "it is another device's");

    Array items = toArray(stored.links);
    const auto transfer =
        std::make_shared<SFFlicketTransfer>(transferFolder.filename(), Dictionary{{kSFOperationItemsKey, items}});
    transfer->metaData = stored.metaData;
    const std::set<std::string> saved = readSavedFiles(transferFolder);
    // A saved file has left the items folder, so the two sources do not overlap. If a.m4a is saved
    // and b.m4a is not, the items are the links, then Downloads/a.m4a, then Files/b.m4a, and only
    // the first file gets isSaved below.
    for (const std::string& url : saved) items.push_back(url);
    std::error_code problem;
    for (fs::directory_iterator entry(transferFolder / kReceiveFolderName, problem), end; entry != end;
         entry.increment(problem))
        items.push_back(fileURLForPath(entry->path()));
    // Checked before the emptiness, so that a listing which broke off is not mistaken for a folder
    // without files.
    if (problem) return errnoError(problem.value(), transferFolder.native());
    // The same code as for a missing record: loadAllPersistedTransfers answers it with finishMove,
    // which clears the folder away.
    if (items.empty()) return posixError(posix::noSuchFile, "the user has taken the files");

    transfer->updateWithInformation({{kSFOperationItemsKey, std::move(items)}});
    for (SFFlicketReceivedItem& item : transfer->receivedItems) item.isSaved = saved.contains(item.url);
    // Only the action's identifier was stored, so the other fields stay empty.
    transfer->setSelectedAction(SFFlicketAction{transfer->identifier, stored.action, {}, {}});
    return transfer;
}
