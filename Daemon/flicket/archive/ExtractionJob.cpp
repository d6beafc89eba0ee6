/*
 * Takes an incoming archive from the stream to finished items in the destination. Placeholders
 * come first and are reported to the caller, then everything is extracted into a temporary folder,
 * and only after that are the announced items moved out of it. The extractor calls back into
 * fileFinished(), which tells ReceivedItems what has come, and moving relies on that. At the end
 * the errors are turned into those that the user should see.
 */
#include "Daemon/flicket/archive/ExtractionJob.h"

#include <fcntl.h>
#include <unistd.h>

#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

// The sender may throw its own away as soon as it hears that all has arrived.
Result<void> keepThroughPowerCut(const Path& folder) {
    // syncfs() takes any descriptor on the volume and flushes all of it, the moved items and their
    // folders alike.
    const Descriptor volume = TRY(openFile(folder, O_RDONLY | O_DIRECTORY));
    return syncfs(volume.get()) == 0 ? Error() : errnoError(errno, folder.native());
}

}  // namespace

Result<std::vector<Path>> ExtractionJob::copy() {
    Result<std::vector<Path>> items = receiveInTemporaryFolder();
    if (items) return items;

    const Error& error = items.error();
    // A full disk comes first, even if a certain file was refused because of it; next comes the
    // error that names the file, and last the plain one.
    if (error.is(posix::domain, posix::noSpace) || error.is(posix::domain, posix::quotaExceeded))
        return sharingOperationError(kSFOperationErrorNotEnoughSpace, error);
    return notSaved_ ? notSaved_ : error;
}

Result<std::vector<Path>> ExtractionJob::receiveInTemporaryFolder() {
    const Result<Path> tempFolder = SDUniqueTemporaryFolder(order_.destination);
    if (!tempFolder) {
        flicket_log.error("SDFlicketFileZipper::_SDUniqueTemporaryFolder failed %@", tempFolder.error());
        return tempFolder.error();
    }
    items_.emplace(order_.destination);
    // The result is held rather than passed on with TRY, so that a failure too goes through the
    // two steps of cleaning up below.
    Result<std::vector<Path>> items = receive(*tempFolder);
    // Its destructor removes the placeholders that nothing has replaced.
    items_.reset();
    SDCleanupUniqueTemporaryFolder(*tempFolder);
    // By now the items are in place, yet a failed flush still makes the whole job fail.
    if (items) TRY(keepThroughPowerCut(order_.destination));
    return items;
}

Result<std::vector<Path>> ExtractionJob::receive(const Path& tempFolder) {
    events_->started(/*useZip=*/false, order_.totalBytes);
    const Result<void> created = items_->createPlaceholderFiles(
        order_.placeholderFiles, order_.placeholders, [this] { return willUseSpace(ArchiveCopier::spaceOfAnEntry); });
    if (!created) {
        flicket_log.error("SDFlicketFileZipper::createPlaceholderFiles failed");
        // This is the code with which ReceivedItems refuses an announcement that is empty or
        // malformed.
        return created.error().code == posix::invalidArgument ? noFilesWereFound() : created.error();
    }
    order_.placeholdersCreated(items_->placeholderFiles());

    // An error here returns before anything is moved, so half an archive never reaches the
    // destination.
    TRY(extract(tempFolder));
    std::vector<Path> items = TRY(items_->moveFilesToDestination(tempFolder));
    if (items.empty()) return noFilesWereFound();
    // Has to be asked for here, as the caller drops items_ right afterwards.
    leftOut_ = items_->missingItems();
    return items;
}

Result<void> ExtractionJob::extract(const Path& tempFolder) {
    if (order_.compressionType == kHTTPCompressionTypeBlockZip) {
        startCodec();
        return quelbCopier_.extract([this] { return compressionEngine_->read(); }, ArchiveFormat::cpio, tempFolder);
    }
    const bool isZip = order_.compressionType == kHTTPCompressionTypeZip;
    if (isZip) flicket_log.notice("Flicket is using Zip compression");
    // Lives outside the lambda because the view that each read returns points into it.
    Bytes block;
    const auto read = [&]() -> Result<ByteView> { return block = TRY(stream_->read()); };
    // Any type that is neither of the two above is read as gzipped cpio.
    return quelbCopier_.extract(read, isZip ? ArchiveFormat::zip : ArchiveFormat::gzipCpio, tempFolder);
}

Result<void> ExtractionJob::willUseSpace(std::int64_t bytes) {
    // Comes first, so that a cancelled job takes nothing more from the budget.
    TRY(quelbCopier_.checkNotCancelled());
    return order_.budget->spend(order_.destination, bytes);
}

void ExtractionJob::fatalFileError(const std::string& path, const Error& error) {
    ZipperJob::fatalFileError(path, error);
    // A name that no archive may hold is the sender's fault, not the disk's.
    const std::string file = normalArchivePath(path).value_or(".");
    if (error.domain != posix::domain || file == ".") return;
    // Drops the leading "./", so "./a/b" is shown as "a/b".
    notSaved_ = notSavedError(toUtf8(toCodePoints(file.substr(2))), static_cast<posix::Code>(error.code));
}

void ExtractionJob::fileFinished(const std::string& path, const std::string& place, ArchiveEntry::Type type,
                                 std::int64_t size) {
    events_->entryFinished(size);
    // Every entry counts towards the progress, but only an announced item that was still missing
    // counts as an item.
    if (items_->entryArrived(path, place, type)) events_->topLevelItemFinished();
}
