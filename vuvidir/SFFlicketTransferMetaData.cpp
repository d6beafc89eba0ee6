/*
 * Takes what a receiving operation tells about the sender and the files, and reads the sender's
 * description either as plain text or as a JSON object. The description is kept raw and parsed
 * anew at each call.
 */
#include "vuvidir/SFFlicketTransferMetaData.h"

#include "platform/values/Json.h"
#include "vuvidir/OperationKeys.h"

namespace {

// Elements that are not dictionaries are dropped, so the result can be shorter than the array.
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
    take(announcedBytes, kSFOperationAnnouncedBytesKey);
    take(senderCompositeName, kSFOperationSenderCompositeNameKey);
    take(senderComputerName, kSFOperationSenderComputerNameKey);
    take(senderBundleID, kSFOperationBundleIDKey);
    take(senderAddress, kSFOperationSenderAddressKey);
    take(senderIsMe, kSFOperationSenderIsMeKey);
    take(isVerifiableIdentity, kSFOperationVerifiableIdentityKey);
    take(canAutoAccept, kSFOperationAutoAcceptKey);
    // A new list replaces the old one whole; nothing is merged by file.
    if (const auto* files = results.find<Array>(kSFOperationFilesKey)) rawFiles = dictionariesIn(*files);
}

std::string SFFlicketTransferMetaData::itemsDescription() const {
    const auto object = itemsDescriptionAdvanced();
    // A description that is not a JSON object is returned as it stands. An object without the main
    // subject gives an empty text, not the raw JSON.
    return object ? object->get(SFFlicketActivitySubjectMain, "") : rawItemsDescription;
}

std::optional<Dictionary> SFFlicketTransferMetaData::itemsDescriptionAdvanced() const {
    constexpr std::size_t valuesMax = 1000;
    auto object = json::readDictionary(rawItemsDescription, valuesMax);
    if (!object) return {};
    return *std::move(object);
}
