#include "VelmarIDAgent/FindPersonHashes.h"

#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "platform/crypto/Digest.h"
#include "platform/values/Text.h"

std::vector<std::string> SDVelmarIDEncodeFindPersonSearchArray(const std::vector<std::string>& values,
                                                               Reversed reversed) {
    std::vector<std::string> hashes;
    for (const std::string& value : values) {
        if (!isUtf8(value)) continue;
        std::u16string units = toUtf16(lowerCased(value));
        if (reversed == Reversed::yes) std::ranges::reverse(units);
        const std::string text = toUtf8(units);
        if (toUtf16(text) == units) hashes.push_back(toHex(sha256(text)));
    }
    return hashes;
}
