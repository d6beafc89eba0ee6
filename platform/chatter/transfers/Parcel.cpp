#include "platform/chatter/transfers/Parcel.h"

#include <algorithm>
#include <climits>

#include "platform/chatter/sessions/Letter.h"
#include "platform/chatterbase/FerrywrightMessages.h"
#include "platform/filetypes/Types.h"
#include "platform/values/Text.h"

namespace {

constexpr std::size_t stickerEntriesMax = 32, signatureSize = 32;

std::string properOrEmpty(const std::string& name) { return isProperName(name) ? name : ""; }

Dictionary flatTextsOf(const Dictionary& given) {
    Dictionary kept;
    for (const auto& [key, value] : given)
        if (const auto* text = value.as<std::string>();
            text && isProperName(key) && isProperName(*text) && kept.size() < stickerEntriesMax)
            kept[key] = *text;
    return kept;
}

std::string harmlessFileName(std::string_view name, std::string_view type) {
    const std::string last = withoutControlCharacters(toUtf8(toCodePoints(name.substr(name.rfind('/') + 1))));
    if (!last.empty() && last != "." && last != ".." && last.size() <= NAME_MAX) return last;
    return Path("attachment").replace_extension(types::preferredExtension(type).value_or(""));
}

}  // namespace

Parcel Parcel::describing(const IMFileTransfer& transfer) {
    return {.guid = properOrEmpty(transfer.guid),
            .name = harmlessFileName(transfer.path, transfer.typeIdentifier),
            .typeIdentifier = properOrEmpty(transfer.typeIdentifier),
            .mimeType = properOrEmpty(transfer.mimeType),
            .isSticker = transfer.isSticker,
            .hideAttachment = transfer.hideAttachment,
            .stickerUserInfo = flatTextsOf(transfer.properties.get("stickerUserInfo", Dictionary()))};
}

bool Parcel::isProper() const {
    using namespace ferrywright;
    return !stored ||
           (isProperName(stored->url) && isProperName(stored->owner) && stored->signature.size() == signatureSize &&
            stored->key.size() == keySize && stored->size >= tagSize && stored->size <= fileSizeMax + tagSize);
}

IMFileTransfer Parcel::transferIn(const Path& folder) const {
    IMFileTransfer transfer{
        .path = folder / harmlessFileName(name, typeIdentifier),
        .typeIdentifier = properOrEmpty(typeIdentifier),
        .mimeType = properOrEmpty(mimeType),
        .size = static_cast<std::int64_t>(stored ? stored->size - ferrywright::tagSize : data.size()),
        .isSticker = isSticker,
        .hideAttachment = hideAttachment,
        .state = IMFileTransfer::State::accepted};
    if (stored) transfer.properties[transferProperty::stored] = recordFields::encode(*stored);
    if (isSticker) transfer.properties["stickerUserInfo"] = flatTextsOf(stickerUserInfo);
    return transfer;
}

bool areProper(const Parcels& parcels) {
    return parcels.size() <= attachmentsPerMessageMax && std::ranges::all_of(parcels, &Parcel::isProper);
}

std::string mimeTypeFor(std::string_view typeIdentifier) {
    constexpr std::pair<std::string_view, std::string_view> known[] = {
        {types::jpeg, "image/jpeg"},     {types::png, "image/png"},      {"image.gif", "image/gif"},
        {types::heic, "image/heic"},     {types::heif, "image/heif"},    {"image.webp", "image/webp"},
        {"image.bmp", "image/bmp"},      {"image.tiff", "image/tiff"},   {"video.mp4", "video/mp4"},
        {"video.mov", "video/mp4"},      {"video.3gpp", "video/3gpp"},   {"video.webm", "video/webm"},
        {types::m4a, "audio/mp4"},       {"audio.mp3", "audio/mpeg"},    {"audio.aac", "audio/aac"},
        {"audio.wav", "audio/wav"},      {"audio.aiff", "audio/aiff"},   {"audio.flac", "audio/flac"},
        {"audio.ogg", "audio/ogg"},      {types::contact, "text/vcard"}, {types::plainText, "text/plain"},
        {types::pdf, "application/pdf"}, {types::zip, "application/zip"}};
    for (const auto& [type, mimeType] : known)
        if (types::conformsTo(typeIdentifier, type)) return std::string(mimeType);
    return "application/octet-stream";
}
