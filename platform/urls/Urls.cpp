/*
 * Takes URLs apart as plain text, and turns paths and bytes into percent escapes and back.
 * hostOfURL() and simplifiedDisplayString() both start from fromHostOn(), so they agree on where
 * the host begins, and that in turn needs a scheme which schemeOfURL() accepts. What cannot be
 * read gives an empty result or, for display, the whole URL.
 */
#include "platform/urls/Urls.h"

#include "platform/values/Bytes.h"
#include "platform/values/Text.h"

namespace {

// What follows "scheme://" and the user's name and password. Browsers take a backslash for a slash.
std::string_view fromHostOn(std::string_view url) {
    const std::size_t schemeSize = schemeOfURL(url).size();
    if (schemeSize == 0 || !url.substr(schemeSize).starts_with("://")) return {};
    url.remove_prefix(schemeSize + 3);
    const std::size_t endOfUser = url.substr(0, url.find_first_of("/\\?#")).rfind('@');
    return endOfUser == url.npos ? url : url.substr(endOfUser + 1);
}

}  // namespace

std::string schemeOfURL(std::string_view url) {
    const std::size_t colon = url.find(':');
    if (colon == url.npos) return {};
    const std::string scheme = lowerAscii(url.substr(0, colon));
    // For ":" the scheme is empty, and scheme[0] is then the string's closing null character,
    // which fails the test.
    const bool wellFormed = scheme[0] >= 'a' && scheme[0] <= 'z' &&
                            scheme.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.") == scheme.npos;
    return wellFormed ? scheme : "";
}

bool isFileURL(std::string_view url) { return schemeOfURL(url) == "file"; }

bool isWebURL(std::string_view url) {
    const std::string scheme = schemeOfURL(url);
    return scheme == "http" || scheme == "https";
}

std::string hostOfURL(std::string_view url) {
    const std::string_view rest = fromHostOn(url);
    // An IPv6 host has colons of its own, so it is taken up to its bracket. Without a closing one,
    // npos + 1 is 0 and the host is empty.
    if (rest.starts_with('[')) return lowerAscii(rest.substr(0, rest.find(']') + 1));
    return lowerAscii(rest.substr(0, rest.find_first_of(":/\\?#")));
}

std::string shownHost(std::string_view url) {
    constexpr std::size_t lengthMax = 40;
    const std::string host = hostOfURL(url);
    return withoutControlCharacters(host.size() > lengthMax ? "..." + host.substr(host.size() - lengthMax) : host);
}

std::string simplifiedDisplayString(std::string_view url) {
    constexpr std::string_view usualHostPrefix = "www.";
    std::string_view shown = fromHostOn(url);
    shown = shown.substr(0, shown.find_first_of("?#"));
    if (shown.starts_with(usualHostPrefix)) shown.remove_prefix(usualHostPrefix.size());
    if (shown.ends_with('/')) shown.remove_suffix(1);
    return std::string(shown.empty() ? url : shown);
}

std::string fileURLForPath(const Path& path) { return "file://" + percentEscaped(path.native(), "/"); }

std::optional<Path> pathOfFileURL(std::string_view url) {
    for (const std::string_view start : {"file:///", "file://localhost/"}) {
        if (!url.starts_with(start)) continue;
        // Leaves the last slash of the start, so that the path is absolute.
        url.remove_prefix(start.size() - 1);
        // Cut before unescaping, so that an escaped ? or # stays in the path.
        const auto path = percentUnescaped(url.substr(0, url.find_first_of("?#")));
        if (path && path->find('\0') == path->npos) return *path;
        break;
    }
    return {};
}

std::string percentEscaped(std::string_view text, std::string_view kept) {
    constexpr std::string_view unreserved = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
    std::string escaped;
    // Goes byte by byte: é in UTF-8 becomes "%C3%A9".
    for (const char letter : text) {
        if (unreserved.find(letter) != text.npos || kept.find(letter) != text.npos)
            escaped += letter;
        else
            escaped += '%' + upperAscii(toHex(asBytes({&letter, 1})));
    }
    return escaped;
}

std::optional<std::string> percentUnescaped(std::string_view text) {
    std::string plain;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '%') {
            plain += text[at];
            continue;
        }
        // After a % at the very end this reads an empty text, which the empty() check refuses.
        const auto byte = fromHex(text.substr(at + 1, 2));
        if (!byte || byte->empty()) return {};
        plain += asText(*byte);
        at += 2;
    }
    return plain;
}
