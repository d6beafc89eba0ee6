#include "platform/chatter/IMItem.h"

#include <algorithm>
#include <cmath>

#include "platform/chatterbase/Names.h"
#include "platform/log/Log.h"
#include "platform/settings/Defaults.h"

namespace {

constexpr auto itemFields = [](auto& item, auto field) {
    IMItem::columns(item, field);
    field("rowID", item.rowID);
    field("handle", item.handle);
    field("fileTransferGUIDs", item.fileTransferGUIDs);
};

}  // namespace

MessageTime nanoseconds(Date date) {
    constexpr double latest = 9e18;
    const double time = (date.since1970 - Date::referenceSince1970) * 1e9;
    return time >= 1 ? std::llround(std::min(time, latest)) : 1;
}

Date dateFromNanoseconds(MessageTime time) { return {Date::referenceSince1970 + static_cast<double>(time) / 1e9}; }

void IMItem::beginExpiringIfDue() {
    if (quilletOnlyMarker != expiringMarker || expireState != 0) return;
    if (!has(isFromMe() ? messageFlag::sent : messageFlag::played)) return;
    expireState = expiringState;
    if (!isFromMe()) expiryReferenceTime = timePlayed;
}

std::string IMItem::description() const {
    return formatText("<item %s, type %d, on %s, flags 0x%llx, error %u>", guid, itemType, service, flags, error);
}

Dictionary IMItem::encode() const {
    return recordFields::encode(*this, [](const IMItem& item, auto field) {
        itemFields(item, [&]<class T>(std::string_view name, const T& member) {
            if (member != T()) field(name, member);
        });
    });
}

std::optional<IMItem> IMItem::decode(const Dictionary& fields) {
    return recordFields::decode<IMItem>(fields, itemFields);
}

Array CHBCreateSerializedIMMessageItemsfromArray(const std::vector<IMItem>& items) {
    Array serialized;
    for (const IMItem& item : items) serialized.push_back(archive(item));
    return serialized;
}

std::vector<IMItem> CHBCreateIMMessageItemsFromSerializedArray(const Array& serialized) {
    std::vector<IMItem> items;
    for (const Value& value : serialized)
        if (auto item = unarchive<IMItem>(value)) items.push_back(std::move(*item));
    return items;
}

std::vector<std::string> guidsOf(const std::vector<IMItem>& items) {
    std::vector<std::string> guids;
    for (const IMItem& item : items) guids.push_back(item.guid);
    return guids;
}

std::string IMAssociatedMessageDecodeGUID(std::string_view associatedGUID) {
    const std::size_t slash = associatedGUID.find('/');
    const bool namesPiece = associatedGUID.starts_with("part:") && slash != associatedGUID.npos;
    return std::string(namesPiece ? associatedGUID.substr(slash + 1) : associatedGUID);
}

Array IMCreateSuperFormatStringWithAppendedFileTransfers(Array body, const std::vector<std::string>& transferGUIDs) {
    for (const std::string& guid : transferGUIDs) body.push_back(Dictionary{{"transfer", guid}});
    return body;
}

bool IMMessageItemShouldAutomaticallySave(const IMItem& item) {
    return item.has(messageFlag::audio) && item.expireState != IMItem::savedExpireState &&
           Defaults(kCHBTextAppBundleIdentifier).boolean("AutomaticallySaveAudioMessages").value_or(false);
}
