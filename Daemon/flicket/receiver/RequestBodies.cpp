#include "Daemon/flicket/receiver/RequestBodies.h"

#include <algorithm>

#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

// Our senders stay far below both. But an item may be named again and again for next to nothing, and all of this is
// copied and sent on with each news of the transfer.
constexpr std::size_t announcedItemsMax = 10'000, textSizeMax = 16 << 10;

constexpr std::size_t nameSizeMax = 255, pathSizeMax = 4096;  // as file systems have them
constexpr std::pair<std::string_view, std::size_t> textsOfFile[] = {{kSFOperationFileNameKey, nameSizeMax},
                                                                    {kSFOperationFileTypeKey, nameSizeMax},
                                                                    {kSFOperationtFileSubTypeKey, nameSizeMax},
                                                                    {kSFOperationFileQuelbPathKey, pathSizeMax}};

Dictionary readMessage(ByteView body, std::size_t valuesMax) {
    auto message = plist::readDictionary(body, valuesMax);
    if (!message) flicket_log.error("SDFlicketConnection::PropertyListCreateWithData failed %@", message.error());
    return std::move(message).valueOr({});
}

template <class T>
const T* checkedValue(const Dictionary& source, std::string_view key, const char* kind) {
    const T* value = source.find<T>(key);
    if (!value && source.contains(key))
        flicket_log.error("SDFlicketConnection::store%{public}sValue value is invalid", kind);
    return value;
}

template <class T>
void store(Dictionary& taken, const Dictionary& source, std::string_view key, const char* kind) {
    if (const T* value = checkedValue<T>(source, key, kind)) taken[key] = *value;
}

const Array* announcedItems(const Dictionary& source, std::string_view key) {
    const Array* items = checkedValue<Array>(source, key, "Array");
    if (!items || items->size() <= announcedItemsMax) return items;
    flicket_log.error("SDFlicketConnection::storeArrayValue %d items are too many", items->size());
    return nullptr;
}

// A sender's word for the type decides what the question calls the item and which app gets it. It counts only as far as
// it fits the name, under which the item is kept.
void makeTrueToItsName(Dictionary& file) {
    const std::string told = file.get(kSFOperationFileTypeKey, "");
    const bool isFolder = file.get(kSFOperationFileIsDirectoryKey, types::conformsTo(told, types::directory));
    file[kSFOperationFileIsDirectoryKey] = isFolder;
    const Path name = file.get(kSFOperationFileNameKey, "");
    const std::string named = types::forItem(name, isFolder);
    const bool nameTellsNothing = !isFolder && !name.has_extension() && !types::conformsTo(told, types::directory);
    if (types::isDeclared(told) && !types::conformsTo(named, told) && !nameTellsNothing)
        file[kSFOperationFileTypeKey] = named;
}

// Without a word in the log, since one body can hold many thousands.
Array soundFileEntries(const Array& entries) {
    Array files;
    for (const Value& entry : entries) {
        const auto* source = entry.as<Dictionary>();
        if (!source) continue;
        Dictionary file;
        for (const auto& [key, sizeMax] : textsOfFile)
            if (const auto* text = source->find<std::string>(key); text && text->size() <= sizeMax) file[key] = *text;
        if (!isPlainName(file.get(kSFOperationFileNameKey, ""))) continue;
        for (const auto key : {kSFOperationFileIsDirectoryKey, kSFOperationConvertMediaFormatsKey})
            if (source->find<bool>(key)) file[key] = source->at(key);
        makeTrueToItsName(file);
        files.push_back(std::move(file));
    }
    return files;
}

// A file URL is no link: among the items it stands for a received file, which the handlers move and delete.
bool isLink(std::string_view text) {
    const auto isBlankOrControl = [](unsigned char c) { return c <= ' ' || c == 0x7F; };
    return !schemeOfURL(text).empty() && !isFileURL(text) && std::ranges::none_of(text, isBlankOrControl);
}

Array linksAmong(const Array& items) {
    Array links;
    for (const Value& item : items)
        if (const auto* text = item.as<std::string>(); text && isLink(*text)) links.push_back(item);
    return links;
}

}  // namespace

Dictionary parseDiscoverRequest(ByteView body) {
    Dictionary taken;
    store<Bytes>(taken, readMessage(body, kFlicketValuesMax), kSFOperationSenderRecordDataKey, "Data");
    return taken;
}

Dictionary parseAskRequest(ByteView body) {
    const Dictionary message = readMessage(body, kFlicketAskValuesMax);
    Dictionary taken;
    if (const auto* files = announcedItems(message, kSFOperationFilesKey))
        taken[kSFOperationFilesKey] = soundFileEntries(*files);
    if (const auto* items = announcedItems(message, kSFOperationItemsKey))
        taken[kSFOperationItemsKey] = linksAmong(*items);
    for (const auto key : {kSFOperationBundleIDKey, kSFOperationSenderIDKey, kSFOperationSenderModelNameKey,
                           kSFOperationItemsDescriptionKey, kSFOperationSenderComputerNameKey})
        if (message.get(key, "").size() <= textSizeMax) store<std::string>(taken, message, key, "String");
    store<Bytes>(taken, message, kSFOperationSenderRecordDataKey, "Data");
    if (const auto size = message.get(kSFOperationAnnouncedBytesKey, std::int64_t{0}); size > 0)
        taken[kSFOperationAnnouncedBytesKey] = size;
    for (const auto key : {kSFOperationFileIconKey, kSFOperationSmallFileIconKey})
        store<Bytes>(taken, message, key, "Icon");
    return taken;
}
