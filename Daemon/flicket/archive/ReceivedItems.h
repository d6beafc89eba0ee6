#pragma once

#include <map>
#include <set>

#include "Daemon/flicket/support/FlicketFiles.h"
#include "platform/archive/ArchiveEntry.h"
#include "vuvidir/SFLeftOutItems.h"

// The items that a sender announced, on their way from placeholders in the receive folder to the real thing. Nothing
// else gets there, and nothing that lay there before is touched. Stays on one thread.
class ReceivedItems {
public:
    enum class Placeholders { asAnnounced, allFiles };
    using Permit = std::function<Result<void>()>;  // asked before each placeholder; its error ends the step

    explicit ReceivedItems(Path destination) : destination_(std::move(destination)) {}
    ReceivedItems(const ReceivedItems&) = delete;
    ~ReceivedItems() { removeUnusedPlaceholderFiles(); }

    // POSIX 22, with nothing made, when the list is empty or a name or path in it is not a plain one.
    Result<void> createPlaceholderFiles(const Array& files, Placeholders placeholders, const Permit& permit);
    Array placeholderFiles() const;  // the list, with the names that the items will have

    // The extractor has made this entry, at that place below its folder. Answers whether it is an announced item that
    // was still missing.
    bool entryArrived(const std::string& path, const std::string& place, ArchiveEntry::Type type);

    SFLeftOutItems missingItems() const;

    // Answers where the items that arrived now lie, in the announced order. Fails before it has moved any when one is a
    // symbolic link.
    Result<std::vector<Path>> moveFilesToDestination(const Path& tempFolder);

private:
    struct Item {
        Dictionary information;
        std::string path;  // as announced; once it has arrived, as the archive spells it
        std::string announcedName, name;
        PlaceholderKind kind;
        bool hasPlaceholder = false;
        std::optional<ArchiveEntry::Type> arrivedAs;
        std::string place;  // where the extractor has put it
    };

    static Result<Item> announcedItem(const Value& file, std::size_t index, Placeholders placeholders);
    Result<void> claimName(Item& item);
    bool liesInAnother(const Item& item) const;
    Result<void> place(const Path& source, Item& item);
    Result<void> placeCopy(const Path& source, Item& item);
    void removeUnusedPlaceholderFiles();

    const Path destination_;
    std::vector<Item> items_;
    std::multimap<std::string, std::size_t> awaited_;  // indices of items, by announced path
    std::set<std::string> arrivedPaths_;
    std::map<std::string, std::string> lastNameTried_;  // by announced name, or many equal names would take ages
    int numberedNames_ = 0;
};
