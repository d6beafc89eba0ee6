/*
 * Keeps generated files in one unique temporary folder, which is made at the first request and
 * removed by the destructor; each request gets a numbered subfolder. A static sweep clears folders
 * with the same prefix out of the user's temporary folder.
 */
#include "Daemon/flicket/sender/GeneratedFiles.h"

#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "vuvidir/Logs.h"

GeneratedFiles::~GeneratedFiles() {
    if (tmpDirectoryToCleanUp_) SDCleanupUniqueTemporaryFolder(*tmpDirectoryToCleanUp_);
}

void GeneratedFiles::removeLeftovers() {
    std::error_code absent;
    // With an error_code nothing is thrown: a folder that cannot be opened gives the end iterator,
    // and the loop does not run.
    for (std::filesystem::directory_iterator entry(copyUserFolder(UserFolder::temporary).value_or(Path()), absent), end;
         entry != end; entry.increment(absent))
        if (entry->path().filename().native().starts_with(kUniqueTemporaryFolderPrefix))
            std::ignore = removeObjectAtURL(*entry);
}

Result<Path> GeneratedFiles::newFolder() {
    const Path folder = TRY(tmpDirectory()) / std::to_string(++folderCount_);
    TRY(makeFolders(folder));
    return folder;
}

Result<Path> GeneratedFiles::tmpDirectory() {
    if (tmpDirectoryToCleanUp_) return *tmpDirectoryToCleanUp_;
    std::error_code problem;
    // Links in the parent are resolved here, so that paths built on it can be compared with other
    // resolved paths.
    const Path parent = canonical(copyUserFolder(UserFolder::temporary).value_or(Path()), problem);
    const Result<Path> made = problem ? errnoError(problem.value()) : SDUniqueTemporaryFolder(parent);
    if (!made) {
        flicket_log.error("failed to create temporary directory %@", made.error());
        return made;
    }
    flicket_log.info("created temporary directory %@", *made);
    return *(tmpDirectoryToCleanUp_ = *made);
}
