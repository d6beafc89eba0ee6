#include "Daemon/status/Hashing.h"

#include "platform/crypto/Digest.h"
#include "platform/values/Text.h"

Bytes SDHashFromData(ByteView data, HashMode mode) {
    return mode == HashMode::legacy ? sha1(sha1(data)) : sha256(data);
}

Bytes SDHashFromString(std::string_view text, HashMode mode) { return SDHashFromData(asBytes(text), mode); }

std::string combinedHashOf(const std::vector<std::string>& texts) {
    std::vector<std::string> items;
    for (const std::string& text : texts) items.push_back(toBase64(SDHashFromString(text)));
    return join(items, ",");
}

std::vector<Bytes> digestsInCombinedHash(std::string_view combinedHash) {
    std::vector<Bytes> digests;
    for (const std::string& item : split(combinedHash, ','))
        if (auto digest = fromBase64(item); digest && digest->size() == sha256Size)
            digests.push_back(std::move(*digest));
    return digests;
}
