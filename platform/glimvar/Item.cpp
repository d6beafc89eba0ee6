/*
 * Checks the form of a record and turns its fields into bytes for a column and back. checkBounds
 * goes from the GUID and kind to the encoding and then to the limits of that kind, and answers
 * with the first breach it finds.
 */
#include "platform/glimvar/Item.h"

#include <algorithm>

#include "platform/values/Binary.h"
#include "platform/values/Text.h"

namespace glimvar {

bool isProperGUID(std::string_view text) {
    // The test against 128 keeps out letters that a locale might add to isalnum.
    const auto belongs = [](unsigned char letter) { return letter < 128 && (std::isalnum(letter) || letter == '-'); };
    return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, belongs);
}

Result<void> Item::checkBounds() const {
    const auto refuse = [](const char* why) { return posixError(posix::invalidArgument, why); };
    const auto isProperAsset = [](const MSAsset& asset) {
        // The types are also flags, but a file has exactly one: 3, picture and video together, is
        // refused.
        return (asset.type == MSAsset::picture || asset.type == MSAsset::video) && asset.fileName.size() <= nameSizeMax;
    };
    if (!isProperGUID(GUID) || kind == Kind::none || kind > Kind::comment)
        return refuse("it has no proper GUID or kind");
    if (!isUtf8(name) || !isUtf8(text) || !isUtf8(address)) return refuse("the text is not in UTF-8");
    if (kind == Kind::album && (name.empty() || name.size() > nameSizeMax))
        return refuse("a name has 1 to 1,024 bytes");
    if (kind == Kind::access && (address.empty() || address.size() > 256)) return refuse("that is no address");
    if (kind == Kind::comment && (text.empty() || text.size() > commentSizeMax))
        return refuse("a comment has 1 byte to 16 KiB");
    if (kind == Kind::collection &&
        (assets.empty() || assets.size() > assetsInCollectionMax || !std::ranges::all_of(assets, isProperAsset)))
        return refuse("a photo has 1 to 8 files, each a picture or a video");
    return {};
}

Bytes packFields(const Dictionary& fields) { return binary::encode(Value(fields)); }

Dictionary unpackFields(ByteView stored) {
    // Bytes that cannot be decoded, or that hold something other than a dictionary, give an empty
    // dictionary and no error.
    return binary::decode(stored).value_or(Value()).to<Dictionary>().value_or(Dictionary());
}

}  // namespace glimvar
