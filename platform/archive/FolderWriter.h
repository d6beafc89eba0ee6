#pragma once

#include <set>

#include "platform/archive/ArchiveEntry.h"
#include "platform/sandbox/Beneath.h"

void setModified(const Descriptor& file, std::int64_t since1970);

// Makes the entries of an archive below one folder. The owner can always read what it makes, and change its folders.
// Where a name is taken the entry gets the next free one, as in Downloads: a disk may hold "Anna" and "anna" for one.
class FolderWriter {
public:
    // Hears of each folder that is made only because something lies in it; its error fails that entry.
    using ParentMade = std::function<Result<void>(const std::string& path)>;

    struct Made {
        std::string place;  // the entry's path, but for names that were taken
        Descriptor file;    // open for its data; nothing for an entry of another type
    };

    FolderWriter(Descriptor root, ParentMade parentMade) : root_(std::move(root)), parentMade_(std::move(parentMade)) {}

    // A file, a folder or a symbolic link, with a normal path. A folder that it has made before stays the same one.
    Result<Made> create(const ArchiveEntry& entry);
    void finish() { leaveFoldersFor({}); }

private:
    struct EnteredFolder {
        std::string path, place;  // with a slash at the end
        std::int64_t modified;    // each entry made in it would change that again
    };

    std::string placeOf(const std::string& path) const;
    Result<Descriptor> createAt(const std::string& place, const ArchiveEntry& entry);
    Result<Descriptor> createFile(const std::string& place, unsigned permissions);
    Result<void> createFolder(const std::string& place, unsigned permissions);
    Result<Descriptor> openParentOf(const std::string& place);
    void leaveFoldersFor(std::string_view path);

    const Descriptor root_;
    const ParentMade parentMade_;
    std::vector<EnteredFolder> enteredFolders_;
    std::set<std::size_t> madeFolders_;  // hashes of their places, of which a sender can name many long ones
};
