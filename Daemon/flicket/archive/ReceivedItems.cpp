/*
 * Turns a sender's announcement into placeholders and later puts what arrived in their place. The
 * whole list is checked before the first placeholder is made; each item then claims a free name,
 * which may differ from the announced one. entryArrived() ties extracted entries to items by their
 * path, and moveFilesToDestination() moves only items tied in this way. An item's hasPlaceholder
 * says whether the object under its name is still ours to replace or remove, so it must be cleared
 * as soon as that ends.
 */
#include "Daemon/flicket/archive/ReceivedItems.h"

#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/filetypes/Types.h"
#include "platform/queues/Device.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr int moveAttemptsMax = 100;
constexpr int numberedNamesMax = 20'000;  // tried in one transfer; a sender can choose names that all collide

// An announcement is a property list, which has U+FFFD for whatever is not UTF-8; an archive keeps the bytes.
std::string announcedForm(const std::string& path) { return isUtf8(path) ? path : toUtf8(toCodePoints(path)); }

Error refusal(std::string_view format, const auto&... arguments) {
    flicket_log.error(format, arguments...);
    return posixError(posix::invalidArgument);
}

}  // namespace

Result<ReceivedItems::Item> ReceivedItems::announcedItem(const Value& file, std::size_t index,
                                                         Placeholders placeholders) {
    // Something that is no dictionary becomes an empty one, and is refused for its missing name.
    const Dictionary information = file.to<Dictionary>().value_or(Dictionary{});
    const auto* name = information.find<std::string>(kSFOperationFileNameKey);
    if (!name) return refusal("SDFlicketFileZipper::createPlaceholderFiles originalName[%d] is nil", index);
    if (!isPlainName(*name))
        return refusal("SDFlicketFileZipper::createPlaceholderFiles originalName \"%s\" contains illegal characters",
                       *name);

    // Without a path nothing can arrive for it.
    const auto* announcedPath = information.find<std::string>(kSFOperationFileQuelbPathKey);
    const auto path = announcedPath ? normalArchivePath(*announcedPath) : "";
    if (!path || path == ".")
        return refusal("SDFlicketFileZipper::createPlaceholderFiles path \"%s\" is not allowed", *announcedPath);

    // What the sender says outright wins; the file type decides only when it says nothing.
    const bool isFolder = information.get(
        kSFOperationFileIsDirectoryKey, types::conformsTo(information.get(kSFOperationFileTypeKey, ""), types::folder));
    return Item{
        information, *path, *name, *name,
        isFolder && placeholders == Placeholders::asAnnounced ? PlaceholderKind::folder : PlaceholderKind::file};
}

Result<void> ReceivedItems::createPlaceholderFiles(const Array& files, Placeholders placeholders,
                                                   const Permit& permit) {
    if (files.empty()) return refusal("SDFlicketFileZipper::createPlaceholderFiles file count is zero");
    // All items are checked in this loop before the next one touches the disk, so a refused list
    // leaves nothing behind.
    for (const Value& file : files) {
        const Item& item = items_.emplace_back(TRY(announcedItem(file, items_.size(), placeholders)));
        // An entry arrives only under the name that the user was shown for it.
        if (Path(item.path).filename() == item.announcedName)
            awaited_.emplace(announcedForm(item.path), items_.size() - 1);
    }
    for (Item& item : items_) {
        TRY(permit());
        // A failure is only logged, since place() claims a name again for an item without a
        // placeholder.
        if (const auto claimed = claimName(item); !claimed)
            flicket_log.error("SDFlicketFileZipper::createPlaceholder %@", claimed.error());
    }
    return {};
}

Result<void> ReceivedItems::claimName(Item& item) {
    // A reference into the map, so the next item with the same announced name goes on from here
    // instead of from the start.
    std::string& name = lastNameTried_.try_emplace(item.announcedName, item.announcedName).first->second;
    // The numbered tries are counted over all items together. Once they are used up, a random name
    // with the same extension ends the search.
    for (;; name = ++numberedNames_ < numberedNamesMax
                       ? SDGenerateUniqueFileName(name)
                       : Device::current().random.uuid().text() + Path(name).extension().native()) {
        const Result<void> created = createPlaceholder(destination_ / name, item.kind);
        // The name is taken, by an older file or by another item, and what has it stays untouched.
        if (created.error().code == posix::exists) continue;
        item.name = name;
        item.hasPlaceholder = static_cast<bool>(created);
        return created;
    }
}

Array ReceivedItems::placeholderFiles() const {
    Array files;
    for (const Item& item : items_) {
        Dictionary information = item.information;
        information[kSFOperationFileNameKey] = item.name;
        files.push_back(std::move(information));
    }
    return files;
}

bool ReceivedItems::entryArrived(const std::string& path, const std::string& place, ArchiveEntry::Type type) {
    const auto [first, end] = awaited_.equal_range(announcedForm(path));
    // A path is recorded only if it is awaited, so arrivedPaths_ holds announced items alone, and
    // a second entry with the same path is turned away.
    if (first == end || !arrivedPaths_.insert(path).second) return false;
    // Taking the index out lets the next entry whose path has the same announced form go to the
    // next item, in the announced order.
    Item& item = items_[awaited_.extract(first).mapped()];
    item.path = path;
    item.place = place;
    item.arrivedAs = type;
    return true;
}

SFLeftOutItems ReceivedItems::missingItems() const {
    SFLeftOutItems missing;
    for (const Item& item : items_)
        if (!item.arrivedAs) missing.add(item.name);
    return missing;
}

bool ReceivedItems::liesInAnother(const Item& item) const {
    // Relies on normal paths, which start with "./": from "./a/b/c" it looks at "./a/b" and "./a"
    // and stops at ".".
    for (Path folder = Path(item.path).parent_path(); folder != "."; folder = folder.parent_path())
        if (arrivedPaths_.contains(folder)) return true;
    return false;
}

Result<std::vector<Path>> ReceivedItems::moveFilesToDestination(const Path& tempFolder) {
    // A loop of its own, so that one link stops the transfer before anything has moved.
    for (const Item& item : items_) {
        if (item.arrivedAs != ArchiveEntry::Type::symbolicLink) continue;
        flicket_log.error("SDFlicketFileZipper::moveFilesToDestination \"%s\" is a symbolic link", item.name);
        return notAsAnnouncedError(item.name + " is a symbolic link");
    }
    std::vector<Path> targets;
    for (Item& item : items_) {
        // An item inside another arrived one travels along with that folder. The order of the
        // tests matters: an item announced without a path has an empty one, whose parent is empty
        // too, and the walk upwards would not end.
        if (!item.arrivedAs || liesInAnother(item)) continue;
        const Path source = tempFolder / item.place;
        if (const auto moved = place(source, item); !moved) {
            flicket_log.error("SDFlicketFileZipper::moveFilesToDestination %@", moved.error());
            // Renaming fails between volumes, for instance, where copying still works.
            TRY(placeCopy(source, item));
        }
        // Read after the move, as place() may have had to choose another name.
        targets.push_back(destination_ / item.name);
    }
    return targets;
}

Result<void> ReceivedItems::place(const Path& source, Item& item) {
    for (int attempt = 1;; ++attempt) {
        // True on the first round if no placeholder could be made, and on later ones after
        // somebody has taken it over.
        if (!item.hasPlaceholder) TRY(claimName(item));
        const Path target = destination_ / item.name;
        Result<void> moved = moveObjectAtURL(source, target);

        const bool ofOtherKind = moved.error().code == posix::notDirectory || moved.error().code == posix::isDirectory;
        // A rename cannot put a file over a folder or a folder over a file, so the placeholder
        // goes first. std::remove() deletes a folder only when it is empty; one that was filled
        // gives notEmpty and counts as taken over below.
        if (ofOtherKind) moved = std::remove(target.c_str()) ? errnoError(errno) : moveObjectAtURL(source, target);

        // A folder with something in it is no longer our placeholder.
        const bool takenOver = moved.error().code == posix::notEmpty || moved.error().code == posix::exists;
        // After a move the name belongs to the real item, which the destructor would otherwise
        // delete as a placeholder.
        if (moved || takenOver) item.hasPlaceholder = false;
        if (!takenOver || attempt == moveAttemptsMax) return moved;
    }
}

// The copy gets its name only when it is whole.
Result<void> ReceivedItems::placeCopy(const Path& source, Item& item) {
    using Options = std::filesystem::copy_options;
    // Lies within the destination, so that the last step is a rename on the same volume.
    const Path folder = TRY(SDUniqueTemporaryFolder(destination_));
    std::error_code problem;
    copy(source, folder / "copy", Options::recursive | Options::copy_symlinks, problem);
    const Result<void> placed = problem ? errnoError(problem.value()) : place(folder / "copy", item);
    SDCleanupUniqueTemporaryFolder(folder);
    return placed;
}

void ReceivedItems::removeUnusedPlaceholderFiles() {
    // An item that never arrived, or that came inside another one, still has its placeholder here.
    for (const Item& item : items_)
        if (item.hasPlaceholder) std::remove((destination_ / item.name).c_str());
}
