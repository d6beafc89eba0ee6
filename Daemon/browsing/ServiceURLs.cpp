/*
 * Takes server URLs apart by hand and reads a service instance out of the host. Bounds are found
 * in the escaped text and escapes are undone afterwards, so an escaped slash or at sign cannot
 * move them.
 */
#include "Daemon/browsing/ServiceURLs.h"

#include <algorithm>

#include "Daemon/flicket/peers/DomainLabels.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

SplitURL splitURL(std::string_view url) {
    constexpr std::string_view separator = "://";
    const std::size_t schemeEnd = url.find(separator);
    if (schemeEnd == url.npos) return {};
    std::string_view rest = url.substr(schemeEnd + separator.size());
    // The query goes first, as a slash in it would otherwise pass for the start of the path.
    rest = rest.substr(0, rest.find_first_of("?#"));
    const std::size_t pathStart = std::min(rest.find('/'), rest.size());
    std::string_view authority = rest.substr(0, pathStart);
    if (const std::size_t at = authority.rfind('@'); at != url.npos) authority.remove_prefix(at + 1);
    // The search starts behind an IPv6 bracket: in "[fe80::1]:5900" it begins at 8 and finds the
    // colon at 9, giving port 5900.
    const std::size_t colon = authority.find(':', authority.starts_with('[') ? authority.find(']') : 0);
    return {.scheme = schemeOfURL(url),
            .host = percentUnescaped(authority.substr(0, colon)).value_or(""),
            .port = parseNumber<std::uint16_t>(colon == url.npos ? "" : authority.substr(colon + 1)).value_or(0),
            .path = percentUnescaped(rest.substr(pathStart)).value_or("")};
}

std::optional<ServiceInstance> netServiceOf(std::string_view url) {
    const auto domain = SDDomainFromNetServiceURL(url);
    const std::string host = splitURL(url).host;
    std::string labels[3];  // the name, and the two of the type
    // A view into host, which must outlive the loop. Once a label is missing, the result is empty.
    std::optional<std::string_view> rest = host;
    for (std::string& label : labels)
        if (rest) rest = GetNextLabel(*rest, label);
    if (!domain || !rest) return {};
    return ServiceInstance{labels[0], labels[1] + '.' + labels[2] + '.', *domain};
}
