#pragma once

#include <map>

#include "platform/apps/AppRegistry.h"
#include "vuvidir/SFFlicketTransfer.h"

// The app that takes the link by its scheme; a web link's only if one takes it from the browser.
AppRef applicationTaking(const std::string& url, const AppRegistry& registry);

// What a sender has announced, sorted in one pass: a stranger may name many thousands of items, and whoever asks about
// them here pays only for the kinds among them. For the choice of a handler, on the main queue.
class AnnouncedItems {
public:
    struct FileKind {
        std::string type;       // empty where the sender names none
        std::string extension;  // empty unless it belongs to a declared type
        auto operator<=>(const FileKind&) const = default;
    };
    struct LinkKind {
        std::string scheme, type;  // the type is the app for that scheme, or else again a scheme
        AppRef app;                // the one that opens it
        AppRef takingApp;          // as above
        bool isDocument = false, isLivePresentation = false;  // of the office apps
        auto operator<=>(const LinkKind&) const = default;
    };

    AnnouncedItems(const SFFlicketTransfer& transfer, std::shared_ptr<const AppRegistry> registry);

    bool isJustFiles() const { return !files.empty() && links.empty(); }
    bool isJustLinks() const { return !links.empty() && files.empty(); }

    std::string description() const;

    // Whether there are only files, or links, and all pass the test.
    bool everyType(bool (*test)(std::string_view type)) const;
    bool everyExtension(bool (*test)(std::string_view extension)) const;
    bool everyFile(bool (*test)(std::string_view type, std::string_view extension)) const;
    bool everyLink(const std::function<bool(const LinkKind& link)>& test) const;

    std::vector<AppRef> applicationsForEveryFile() const;

    const std::shared_ptr<const AppRegistry> registry;
    const std::string senderBundleID;
    std::map<FileKind, std::size_t> files;
    std::map<LinkKind, std::size_t> links;
    std::vector<SFFlicketTransferItem> groups;  // of both, by type
};
