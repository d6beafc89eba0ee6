/*
 * Reads an ordinary pass from JSON data and builds the link that shows a pass. The size and the
 * description are checked before a pass is made.
 */
#include "platform/passes/WalletPass.h"

#include "platform/crypto/Digest.h"
#include "platform/passes/WalletConstants.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"

Result<WalletPass> WalletPass::fromData(Bytes data) {
    if (data.size() > sizeMax) return posixError(posix::fileTooLarge);
    const Dictionary object = TRY(json::readDictionary(asText(data)));
    const auto* description = object.find<std::string>("description");
    if (!description || trimmed(*description).empty())
        return posixError(posix::badMessage, "the pass has no description");

    // The identifier is the digest of the raw bytes: equal data gives an equal identifier, and a
    // changed space gives another. The kind is left at none, whatever the JSON says.
    WalletPass pass{toHex(sha256(data)), *description, object.get("organization", "")};
    for (const Value& entry : object.get("fields", Array())) {
        const auto* field = entry.as<Dictionary>();
        if (!field) continue;
        const Value& value = field->at("value");
        // A number is shown as JSON writes it; a value that yields no text drops its field.
        const std::string text = value.to<double>() ? json::write(value) : field->get("value", "");
        if (!text.empty()) pass.fields.push_back({field->get("label", ""), text});
    }
    pass.data = std::move(data);
    return pass;
}

std::string WalletPass::url() const {
    return std::string(WalletPassURLScheme) + "://" + WalletUserNotificationActionRouteViewPass + "/" + uniqueID;
}
