#include "vuvidir/SFFlicketTransferMetaData.h"

#include "platform/values/Json.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr std::string_view mainSubjectKey = "SFFlicketActivitySubjectMain";

std::vector<Dictionary> dictionariesIn(const Array& array) {
    std::vector<Dictionary> dictionaries;
    for (const Value& element : array)
        if (const auto* dictionary = element.as<Dictionary>()) dictionaries.push_back(*dictionary);
    return dictionaries;
}

}  // namespace

void SFFlicketTransferMetaData::updateWithInformation(const Dictionary& results) {
    const auto take = [&](auto& field, std::string_view key) { field = results.get(key, field); };
    take(rawItemsDescription, kSFOperationItemsDescriptionKey);
    take(senderCompositeName, kSFOperationSenderCompositeNameKey);
    take(senderComputerName, kSFOperationSenderComputerNameKey);
    take(senderBundleID, kSFOperationBundleIDKey);
    take(senderIsMe, kSFOperationSenderIsMeKey);
    take(isVerifiableIdentity, kSFOperationVerifiableIdentityKey);
    take(canAutoAccept, kSFOperationAutoAcceptKey);
    if (const auto* files = results.find<Array>(kSFOperationFilesKey)) rawFiles = dictionariesIn(*files);
}

std::string SFFlicketTransferMetaData::itemsDescription() const {
    const auto object = itemsDescriptionAdvanced();
    return object ? object->get(mainSubjectKey, "") : rawItemsDescription;
}

std::optional<Dictionary> SFFlicketTransferMetaData::itemsDescriptionAdvanced() const {
    auto object = json::readDictionary(rawItemsDescription);
    if (!object) return {};
    return *std::move(object);
}

Dictionary SFFlicketTransferMetaData::encode() const {
    Array groups;
    for (const auto& item : items)
        groups.push_back(Dictionary{{"type", item.type}, {"isFile", item.isFile}, {"count", item.count}});
    return {{"items", std::move(groups)},
            {"rawFiles", Array(rawFiles.begin(), rawFiles.end())},
            {"rawItemsDescription", rawItemsDescription},
            {"senderCompositeName", senderCompositeName},
            {"senderComputerName", senderComputerName},
            {"senderBundleID", senderBundleID},
            {"senderIsMe", senderIsMe},
            {"isVerifiableIdentity", isVerifiableIdentity},
            {"canAutoAccept", canAutoAccept},
            {"didAutoAccept", didAutoAccept},
            {"transferTypes", transferTypes}};
}

SFFlicketTransferMetaData SFFlicketTransferMetaData::decode(const Dictionary& fields) {
    std::vector<SFFlicketTransferItem> items;
    for (const Dictionary& group : dictionariesIn(fields.get("items", Array{})))
        items.push_back({group.get("type", ""), group.get("isFile", false), group.get("count", std::size_t{0})});
    return {.items = std::move(items),
            .rawFiles = dictionariesIn(fields.get("rawFiles", Array{})),
            .rawItemsDescription = fields.get("rawItemsDescription", ""),
            .senderCompositeName = fields.get("senderCompositeName", ""),
            .senderComputerName = fields.get("senderComputerName", ""),
            .senderBundleID = fields.get("senderBundleID", ""),
            .senderIsMe = fields.get("senderIsMe", false),
            .isVerifiableIdentity = fields.get("isVerifiableIdentity", false),
            .canAutoAccept = fields.get("canAutoAccept", false),
            .didAutoAccept = fields.get("didAutoAccept", false),
            .transferTypes = fields.get("transferTypes", std::int64_t{0})};
}
