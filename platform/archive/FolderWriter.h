#pragma once

#include "platform/archive/ArchiveEntry.h"
#include "platform/sandbox/Beneath.h"

void setModified(const Descriptor& file, std::int64_t since1970);

// Makes the entries of an archive below one folder. The owner can always read what it makes, and change its folders.
class FolderWriter {
public:
    // Hears of each folder that is made only because something lies in it; its error fails that entry.
    using ParentMade = std::function<Result<void>(const std::string& path)>;

    FolderWriter(Descriptor root, ParentMade parentMade) : root_(std::move(root)), parentMade_(std::move(parentMade)) {}

    // The entry's path is a normal one. A file comes back open for its data. POSIX 17 when the name is taken, but for
    // a folder by a folder; POSIX 45 for an entry of another type.
    Result<Descriptor> create(const ArchiveEntry& entry);
    void finish() { setTimesOfFoldersLeftFor({}); }

private:
    Result<Descriptor> openParentOf(const std::string& path);
    Result<void> createFolder(const ArchiveEntry& entry);
    void setTimesOfFoldersLeftFor(std::string_view path);

    const Descriptor root_;
    const ParentMade parentMade_;
    std::vector<ArchiveEntry> enteredFolders_;  // each entry made in them would change their time again
};
