/*
 * Tries out whether a transfer could be written into the Downloads folder by making and removing a
 * folder there, and words a failure for the person.
 */
#include "tools/beam/DownloadsCheck.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/queues/Device.h"
#include "platform/settings/UserFolders.h"
#include "tools/cli/Commands.h"

namespace {

// Permissions alone do not tell: the volume may be full, or one that takes no files.
Result<void> tryWritingInto(const Path& folder) {
    // The random name keeps the trial from meeting an existing entry or that of another process.
    const Path trial = folder / (".trial-" + Device::current().random.uuid().text());
    if (mkdir(trial.c_str(), ownerOnlyFolder) != 0) return errnoError(errno, folder.native());
    rmdir(trial.c_str());
    return {};
}

Result<void> tryReceivingInto(const Path& downloads) {
    if (!downloads.is_absolute())
        return posixError(posix::invalidArgument, downloads.native() + ": The path is not absolute");
    TRY(usableDownloadsFolder());
    TRY(tryWritingInto(downloads));
    // The inner folder may not exist yet, which is no obstacle; other errors there count.
    const Result<void> inner = tryWritingInto(downloads / transfersFolderName);
    return inner.error().is(posix::domain, posix::noSuchFile) ? Error() : inner.error();
}

}  // namespace

Result<void> checkDownloadsFolder() {
    Error error = tryReceivingInto(downloadsFolder()).error();
    // For a relative folder "foo" the text begins "cannot write into foo: The path is not
    // absolute."
    if (error)
        error.text = "cannot write into " + error.text + ". " + cli::toType("device set downloads FOLDER") +
                     " chooses another place";
    return error;
}
