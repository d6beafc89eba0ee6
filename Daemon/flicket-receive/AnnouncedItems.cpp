/*
 * Sorts the files and links of a transfer into kinds with a count each, once, in the constructor.
 * The yes-or-no questions then run over the kinds instead of the items, so a thousand pictures of
 * one type and extension cost one test. From the same kinds come the groups, which are coarser:
 * extensions are forgotten there, and a missing type counts as plain data. The maps, not the
 * groups, decide whether a transfer is just files or just links.
 */
#include "Daemon/flicket-receive/AnnouncedItems.h"

#include <algorithm>
#include <span>

#include "platform/filetypes/Types.h"
#include "platform/log/Log.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFLinks.h"

namespace {

constexpr std::size_t kindsMax =
    1000;  // of files or links; all further ones count as one, for no handler takes nearly as many

// "Report.PDF" gives "pdf" if a type declares that extension. An undeclared one is cleared, so
// invented endings of one type fall into a single kind.
AnnouncedItems::FileKind kindOfFile(const Dictionary& file) {
    const std::string dotted = Path(file.get(kSFOperationFileNameKey, "")).extension();
    std::string extension = dotted.empty() ? dotted : lowerAscii(dotted.substr(1));
    if (!types::forExtension(extension)) extension.clear();
    return {file.get(kSFOperationFileTypeKey, ""), std::move(extension)};
}

// The type comes from the app for the link as sent, and failing that from the scheme of its
// override; the app is looked up for the override. The two may therefore name different apps.
AnnouncedItems::LinkKind kindOfLink(const std::string& url, const AppRegistry& registry) {
    const std::string target = registry.overrideURL(url);
    const AppRef appForScheme = registry.firstApplicationForURL(url);
    return {.scheme = schemeOfURL(url),
            .type = appForScheme ? appForScheme->bundleIdentifier : schemeOfURL(target),
            .app = registry.firstApplicationForURL(target),
            .takingApp = applicationTaking(url, registry),
            .isDocument = SFIsWorkletLink(url),
            .isLivePresentation = SFIsSlidewellLiveLink(url)};
}

// Apps for beamed documents come first, but not for core types; if there are none, the ordinary
// ones for the document are taken. The file's real name plays no part: the registry sees
// "item.pdf".
std::vector<AppRef> applicationsFor(const AppRegistry& registry, const AnnouncedItems::FileKind& file) {
    const DocumentRecord document{"item." + file.extension, file.type};
    std::vector<AppRef> apps;
    if (!SFIsCoreType(document.type)) apps = registry.applicationsForBeamedDocument(document);
    return apps.empty() ? registry.applicationsForDocument(document) : apps;
}

}  // namespace

AppRef applicationTaking(const std::string& url, const AppRegistry& registry) {
    return isWebURL(url) ? registry.applicationForAppLink(url)
                         : registry.firstApplicationForURL(registry.overrideURL(url));
}

AnnouncedItems::AnnouncedItems(const SFFlicketTransfer& transfer, std::shared_ptr<const AppRegistry> known)
    : registry(std::move(known)), senderBundleID(transfer.metaData.senderBundleID) {
    // The size is tested before the kind is worked out. Once 1000 kinds exist, even a file of a
    // known kind is counted under the empty kind, so the map never exceeds 1001 entries.
    for (const Dictionary& file : transfer.metaData.rawFiles)
        ++files[files.size() < kindsMax ? kindOfFile(file) : FileKind()];
    const std::string* last = nullptr;
    std::size_t* countOfLast = nullptr;  // one link, named again and again, costs nothing
    for (const auto& [url, name, type, isSaved, isImported] : transfer.receivedItems) {
        if (isFileURL(url)) continue;
        // Only neighbours are compared: of the links one, one, two, one, three are looked up. The
        // kept pointer stays good because a std::map does not move its entries when others are
        // added.
        if (!last || url != *last)
            countOfLast = &links[links.size() < kindsMax ? kindOfLink(url, *registry) : LinkKind()];
        ++*countOfLast;
        last = &url;
    }

    // A file's type is the sender's word: spelled like an app or a scheme, it must not hide a link among the files.
    std::map<std::pair<std::string, bool>, std::size_t> counts;
    // Kinds that differ in extension alone are added up here: two files "jpg" and three "jpeg" of
    // one type become one group of five.
    for (const auto& [kind, count] : files)
        counts[{kind.type.empty() ? std::string(types::data) : kind.type, true}] += count;
    for (const auto& [kind, count] : links) counts[{kind.type, false}] += count;
    for (const auto& [group, count] : counts) groups.push_back({group.first, group.second, count});
}

std::string AnnouncedItems::description() const {
    constexpr std::size_t describedMax = 10;
    std::string text;
    // With twelve groups, ten are written out and the text still ends in "12 groups".
    for (const SFFlicketTransferItem& group : std::span(groups).first(std::min(groups.size(), describedMax)))
        text += formatText("%zu of %s, ", group.count, group.type);
    return text + formatText("%zu groups", groups.size());
}

// A transfer without files fails here before all_of, which would be true of an empty map.
bool AnnouncedItems::everyType(bool (*test)(std::string_view)) const {
    return isJustFiles() && std::ranges::all_of(files, [test](const auto& file) { return test(file.first.type); });
}

bool AnnouncedItems::everyExtension(bool (*test)(std::string_view)) const {
    return isJustFiles() && std::ranges::all_of(files, [test](const auto& file) { return test(file.first.extension); });
}

bool AnnouncedItems::everyFile(bool (*test)(std::string_view, std::string_view)) const {
    return isJustFiles() &&
           std::ranges::all_of(files, [test](const auto& file) { return test(file.first.type, file.first.extension); });
}

bool AnnouncedItems::everyLink(const std::function<bool(const LinkKind&)>& test) const {
    return isJustLinks() && std::ranges::all_of(links, [&](const auto& link) { return test(link.first); });
}

// Keeps the apps that open each kind, in the order of the first kind's list. From mail, notes,
// viewer and then viewer, notes there remain notes, viewer. One kind without an app empties the
// result, and so does a transfer without files.
std::vector<AppRef> AnnouncedItems::applicationsForEveryFile() const {
    std::optional<std::vector<AppRef>> common;
    for (const auto& [kind, count] : files) {
        const std::vector<AppRef> apps = applicationsFor(*registry, kind);
        if (!common) common = apps;
        std::erase_if(*common, [&](const AppRef& app) { return std::ranges::count(apps, app) == 0; });
    }
    return common.value_or(std::vector<AppRef>{});
}
