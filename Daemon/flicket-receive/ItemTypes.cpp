/*
 * Turns a transfer into a list of groups, each with its type and a count. Files come from the
 * announced metadata, links from the completed URLs; both pass through one map, whose key keeps a
 * file apart from a link of the same type.
 */
#include "Daemon/flicket-receive/ItemTypes.h"

#include <map>

#include "platform/apps/AppRegistry.h"
#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"
#include "vuvidir/OperationKeys.h"

std::vector<SFFlicketTransferItem> itemTypesForTransfer(const SFFlicketTransfer& transfer) {
    // A file's type is the sender's word: spelled like an app or a scheme, it must not hide a link among the files.
    std::map<std::pair<std::string, bool>, SFFlicketTransferItem> groups;
    const auto add = [&](const SFFlicketTransferItem& item) {
        // The first item of a group is stored as it is; each further one only raises its count.
        const auto [group, isNew] = groups.try_emplace({item.type, item.isFile}, item);
        if (!isNew) group->second.incrementCount();
    };

    // Plain data stands in only where the key is missing.
    for (const Dictionary& file : transfer.metaData.rawFiles)
        add({.type = file.get(kSFOperationFileTypeKey, std::string(types::data)), .isFile = true});

    // Taken once, so that all links are judged by the same registry.
    const auto registry = AppRegistry::current();
    for (const std::string& url : transfer.completedURLs) {
        if (isFileURL(url)) continue;
        const AppRef app = registry->firstApplicationForURL(url);
        add({.type = app ? app->bundleIdentifier : schemeOfURL(registry->overrideURL(url)), .isFile = false});
    }

    std::vector<SFFlicketTransferItem> items;
    // The map's order carries over: sorted by type, links before files where the types are equal.
    for (auto& [key, group] : groups) items.push_back(std::move(group));
    return items;
}
