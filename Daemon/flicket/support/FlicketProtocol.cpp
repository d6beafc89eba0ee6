/*
 * Translates between content types and compression names through one table, and builds the service
 * type from the preferences.
 */
#include "Daemon/flicket/support/FlicketProtocol.h"

#include "Daemon/status/Preferences.h"
#include "platform/values/Text.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> contentAndCompressionTypes[] = {
    {kHTTPMimeTypeZip, kHTTPCompressionTypeZip},
    {kHTTPMimeTypeCPIO, kHTTPCompressionTypeGZip},
    {kHTTPMimeTypeBlockZip, kHTTPCompressionTypeBlockZip},
};

// A service's name may have 15 characters.
constexpr std::size_t variantLengthMax = 7;

// An unset choice leaves room for demo mode; false or "0" overrides it and gives the plain name. A
// number such as 1 is not text and gives the plain name too.
std::optional<std::string> serviceVariant() {
    const Value choice = copySharingPrefValue("AlternateService");
    if (choice.isNull() && booleanValueForPreference("EnableDemoMode", false)) return "demo";
    if (choice == true || choice == "1") return "alt";
    const auto* text = choice.as<std::string>();
    if (!text || *text == "0") return {};
    // "flicket-" has 8 characters, so 7 more reach the 15. "abcdefghij" becomes "abcdefg", cut by
    // code point so that no UTF-8 sequence is split.
    return toUtf8(toCodePoints(*text).substr(0, variantLengthMax));
}

}  // namespace

std::string_view compressionTypeForContentType(std::string_view contentType) {
    for (const auto& [content, compression] : contentAndCompressionTypes)
        if (content == contentType) return compression;
    return {};
}

std::string_view contentTypeForCompressionType(std::string_view compressionType) {
    for (const auto& [content, compression] : contentAndCompressionTypes)
        if (compression == compressionType) return content;
    return kHTTPMimeTypeCPIO;
}

std::string flicketServiceType() {
    const auto variant = serviceVariant();
    return variant ? "_flicket-" + *variant + "._tcp." : "_flicket._tcp.";
}
