#pragma once

#include "DemoApp/SDAItemSource.h"
#include "platform/values/Files.h"

// Makes the demonstration items from the samples in Internal/Vuvidir.app, beside the folder of the programs. They come
// in numbered categories, each with numbered types. Has no state that changes, so for any thread.
class SDASharedItemsFactory {
public:
    using ItemSources = std::vector<SDAItemSource>;

    enum Category { photosAndVideos, nativeDocuments, storeLinks, chartletLinks, webLinks, documents, links, objects };

    explicit SDASharedItemsFactory(Path bundle) : bundle_(std::move(bundle)) {}
    static std::optional<SDASharedItemsFactory> sharedFactory();  // nothing while the bundle is missing

    static std::vector<std::size_t> typeCounts();  // by category
    static std::string nameOf(std::size_t category, std::size_t type);
    ItemSources sharedItemsInCategory(std::int64_t category, std::int64_t type) const;  // none for unknown numbers
    static std::vector<SharedItem> plainItemsFromItemSources(const ItemSources& sources);

private:
    Path bundle_;
};
