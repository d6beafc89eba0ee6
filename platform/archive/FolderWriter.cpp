/*
 * Makes archive entries below root_, with one call of create for each and finish after the last.
 * The stack of entered folders turns an entry's path into its place, so that what lies in a
 * renamed folder follows it. Missing parents are made on the way. The same stack holds back each
 * folder's time until an entry lies elsewhere, because every new entry in a folder changes that
 * time.
 */
#include "platform/archive/FolderWriter.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/filetypes/FileNames.h"

namespace {

using Type = ArchiveEntry::Type;

constexpr int takenNamesMax = 100;  // that are tried for one entry

std::string parentOf(const std::string& path) { return path.substr(0, path.rfind('/')); }
const char* nameOf(const std::string& path) { return &path[path.rfind('/') + 1]; }

}  // namespace

void setModified(const Descriptor& file, std::int64_t since1970) {
    // The first is the time of access, which stays as it is.
    const timespec times[] = {{.tv_nsec = UTIME_OMIT}, {.tv_sec = static_cast<time_t>(since1970)}};
    futimens(file.get(), times);
}

Result<FolderWriter::Made> FolderWriter::create(const ArchiveEntry& entry) {
    // The root is there already, so nothing is made, and the permissions and time that the archive
    // gives for it are not applied.
    if (entry.path == ".") return entry.type == Type::folder ? Made{entry.path, {}} : Result<Made>(errnoError(EISDIR));
    leaveFoldersFor(entry.path);

    std::string place = placeOf(entry.path);
    Result<Descriptor> created = createAt(place, entry);
    // Only a taken name leads to another try: "anna.jpg", then "anna 2.jpg", up to 100 names in
    // all, after which the entry fails.
    for (int taken = 1; created.error().code == posix::exists && taken < takenNamesMax; ++taken) {
        place = parentOf(place) + "/" + nextFileName(nameOf(place));
        created = createAt(place, entry);
    }
    Descriptor file = TRY(std::move(created));
    if (entry.type == Type::folder) enteredFolders_.push_back({entry.path + "/", place + "/", entry.modified});
    return Made{std::move(place), std::move(file)};
}

std::string FolderWriter::placeOf(const std::string& path) const {
    if (enteredFolders_.empty()) return path;
    const EnteredFolder& folder = enteredFolders_.back();
    // With "./trip/" made as "./trip 2/", the path "./trip/days/1" becomes "./trip 2/days/1".
    return folder.place + path.substr(folder.path.size());
}

Result<Descriptor> FolderWriter::createAt(const std::string& place, const ArchiveEntry& entry) {
    if (entry.type == Type::file) return createFile(place, entry.permissions & ACCESSPERMS);
    if (entry.type == Type::folder) {
        TRY(createFolder(place, entry.permissions & ACCESSPERMS));
        return Descriptor();
    }
    const Descriptor parent = TRY(openParentOf(place));
    if (symlinkat(entry.linkTarget.c_str(), parent.get(), nameOf(place))) return errnoError(errno, place);
    return Descriptor();
}

Result<Descriptor> FolderWriter::createFile(const std::string& place, unsigned permissions) {
    const auto create = [&] { return openBeneath(root_, place, O_WRONLY | O_CREAT | O_EXCL, permissions | S_IRUSR); };
    // A file whose parent exists takes this one call; only a missing parent leads on to the second
    // try.
    if (auto file = create(); file.error().code != posix::noSuchFile) return file;
    TRY(openParentOf(place));
    return create();
}

Result<void> FolderWriter::createFolder(const std::string& place, unsigned permissions) {
    const Descriptor parent = TRY(openParentOf(place));
    const bool wasMade = !madeFolders_.insert(std::hash<std::string>()(place)).second;
    if (mkdirat(parent.get(), nameOf(place), permissions | S_IRWXU) == 0) return {};
    const int problem = errno;
    return problem == EEXIST && wasMade ? Error() : errnoError(problem, place);
}

Result<Descriptor> FolderWriter::openParentOf(const std::string& place) {
    const std::string parent = parentOf(place);
    const auto open = [&] { return openBeneath(root_, parent, O_PATH | O_DIRECTORY); };
    // The recursion ends at "." and at any problem other than a missing folder.
    if (auto opened = open(); opened.error().code != posix::noSuchFile || parent == ".") return opened;

    const Descriptor grandparent = TRY(openParentOf(parent));
    if (mkdirat(grandparent.get(), nameOf(parent), ACCESSPERMS)) return errnoError(errno, parent);
    // Lets a later entry for this folder count as the same one, as in an archive that lists a
    // folder after its contents.
    madeFolders_.insert(std::hash<std::string>()(parent));
    TRY(parentMade_(parent));
    return open();
}

void FolderWriter::leaveFoldersFor(std::string_view path) {
    // Inner folders go first. The slash at the end keeps "./days" from counting as part of "./d/".
    // The empty path from finish begins with no folder's path, so all are left.
    for (; !enteredFolders_.empty() && !path.starts_with(enteredFolders_.back().path); enteredFolders_.pop_back())
        if (const auto folder = openBeneath(root_, enteredFolders_.back().place, O_RDONLY | O_DIRECTORY))
            setModified(*folder, enteredFolders_.back().modified);
}
