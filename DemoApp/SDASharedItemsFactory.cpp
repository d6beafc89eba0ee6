#include "DemoApp/SDASharedItemsFactory.h"

#include "DemoApp/DemoContent.h"
#include "platform/filetypes/Types.h"
#include "platform/media/ImageCodec.h"
#include "platform/urls/Urls.h"

namespace {

std::optional<Image> imageInFile(const Path& file) {
    const auto data = readFile(file);
    auto image = data ? decodeImage(*data) : data.error();
    return image ? std::optional(*std::move(image)) : std::nullopt;
}

SDAItemSource itemSourceFor(const demo::Sample& sample, const demo::Group& group, const Path& bundle) {
    SDAItemSource source(sample.content, {}, sample.subject);
    Path preview = bundle / (std::string(sample.preview) + "-preview.png");
    if (const auto* url = std::get_if<ItemURL>(&sample.content); url && isFileURL(url->text)) {
        const Path file = bundle / url->text.substr(url->text.find(':') + 1);
        std::error_code absent;
        source.content = exists(file, absent) ? SharedItem(ItemURL{fileURLForPath(file)}) : SharedItem();
        source.subject = file.stem();
        if (SFIsImage(types::forFileName(file))) preview = file;
    }
    source.previewImage = imageInFile(preview);
    source.dataTypeID = sample.dataTypeID;
    source.fakeBundleID = group.fakeBundleID;
    source.fakeBytes = group.fakeBytes;
    source.fakeDuration = group.fakeDuration;
    return source;
}

}  // namespace

std::optional<SDASharedItemsFactory> SDASharedItemsFactory::sharedFactory() {
    std::error_code absent;
    const Path programs = std::filesystem::read_symlink("/proc/self/exe", absent).parent_path();
    const Path bundle = programs.parent_path() / "Internal/Vuvidir.app";
    if (!is_directory(bundle, absent)) return {};
    return SDASharedItemsFactory(bundle);
}

std::vector<std::size_t> SDASharedItemsFactory::typeCounts() {
    std::vector<std::size_t> counts;
    for (const demo::Category& category : demo::categories()) counts.push_back(category.types.size());
    return counts;
}

std::string SDASharedItemsFactory::nameOf(std::size_t category, std::size_t type) {
    const demo::Category& found = demo::categories().at(category);
    const std::string_view name = found.types.at(type).name;
    return std::string(found.name).append(name.empty() ? "" : ": ").append(name);
}

SDASharedItemsFactory::ItemSources SDASharedItemsFactory::sharedItemsInCategory(std::int64_t category,
                                                                                std::int64_t type) const {
    const std::vector<demo::Category>& all = demo::categories();
    if (category < 0 || category >= std::ssize(all) || type < 0 || type >= std::ssize(all[category].types)) return {};
    ItemSources sources;
    for (const auto& [group, position] : all[category].types[type].choices)
        for (std::size_t index = 0; index < group->samples.size(); ++index)
            if (position.value_or(index) == index)
                sources.push_back(itemSourceFor(group->samples[index], *group, bundle_));
    return sources;
}

std::vector<SharedItem> SDASharedItemsFactory::plainItemsFromItemSources(const ItemSources& sources) {
    std::vector<SharedItem> items;
    for (const ShareSheetItemSource& source : sources) items.push_back(source.itemForActivityType(ActivityTypeFlicket));
    return items;
}
