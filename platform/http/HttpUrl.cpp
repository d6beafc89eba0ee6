/*
 * Takes an absolute URL apart into address, zone and target, and puts it together again. text()
 * writes the zone in the form that parse() reads, and resolving() relies on this: it writes the
 * combined URL as text and sends it through parse(), so a relative reference meets the same checks
 * as an absolute one.
 */
#include "platform/http/HttpUrl.h"

#include "platform/http/HttpMessage.h"
#include "platform/values/Text.h"

namespace {

constexpr std::string_view escapedPercent = "%25";
constexpr auto none = std::string_view::npos;

std::string_view prefixOf(HttpUrl::Scheme scheme) { return scheme == HttpUrl::Scheme::https ? "https://" : "http://"; }

std::uint16_t portOf(HttpUrl::Scheme scheme) {
    return scheme == HttpUrl::Scheme::https ? HttpUrl::usualPort : HttpUrl::usualPlainPort;
}

std::string authority(const HttpUrl& url, const std::string& zone) {
    const NetworkAddress& address = url.address;
    const std::string host = address.isIPv6() ? "[" + address.host + zone + "]" : address.host;
    return address.port == portOf(url.scheme) ? host : host + ":" + std::to_string(address.port);
}

}  // namespace

std::optional<HttpUrl> HttpUrl::parse(std::string_view text, Scheme expected) {
    const std::string_view prefix = prefixOf(expected);
    if (!isHttpTarget(text) || !equalIgnoringCase(text.substr(0, prefix.size()), prefix)) return {};
    // The fragment goes first, as it may hold a '/' or '?' and has no place on the wire.
    text = text.substr(0, text.find('#')).substr(prefix.size());
    std::string_view host = text.substr(0, text.find_first_of("/?"));
    const std::string_view target = text.substr(host.size());

    HttpUrl url{{.port = portOf(expected)}, (target.starts_with('/') ? "" : "/") + std::string(target), expected};
    // In "[fe80::1]" the last colon belongs to the address, hence the look at ']'. A port that
    // cannot be read becomes 0 and is refused below.
    if (const std::size_t colon = host.rfind(':'); colon != none && !host.ends_with(']')) {
        url.address.port = parseNumber<std::uint16_t>(host.substr(colon + 1)).value_or(0);
        host = host.substr(0, colon);
    }
    if (host.starts_with('[') && host.ends_with(']')) {
        host = host.substr(1, host.size() - 2);
        if (const std::size_t percent = host.find('%'); percent != none) {
            const std::string_view zone = host.substr(percent);
            // "%25zplk0" and the bare "%zplk0" both give "zplk0"; "%25" alone is taken as the bare
            // zone "25".
            const bool escaped = zone.starts_with(escapedPercent) && zone != escapedPercent;
            url.address.scope = zone.substr(escaped ? escapedPercent.size() : 1);
            host = host.substr(0, percent);
        }
    } else if (host.find(':') != none) {
        // "fe80::1" without brackets has lost its "1" as a port above, and the colon left in
        // "fe80:" gives it away.
        return {};
    }
    if (host.empty() || host.find_first_of("@[]") != none || url.address.port == 0) return {};
    url.address.host = host;
    return url;
}

HttpUrl HttpUrl::appending(std::string_view component) const {
    return {address, target + (target.ends_with('/') ? "" : "/") + std::string(component), scheme};
}

std::optional<HttpUrl> HttpUrl::resolving(std::string_view reference) const {
    if (reference.empty()) return {};
    if (reference.starts_with("//")) return parse(std::string(prefixOf(scheme)).append(reference.substr(2)), scheme);
    // A colon marks a scheme only ahead of the first '/', '?' or '#', so "a/b:c" is a path.
    if (const std::size_t mark = reference.find_first_of(":/?#"); mark != none && reference[mark] == ':') {
        const auto secure = parse(reference);
        return secure ? secure : parse(reference, Scheme::http);
    }
    std::string kept = target.substr(0, target.find('?'));
    // From "/a/b?q", "?x" leads to "/a/b?x", "/x" to "/x" and "x" to "/a/x".
    if (!reference.starts_with('?')) kept.resize(reference.starts_with('/') ? 0 : kept.rfind('/') + 1);
    return parse(HttpUrl{address, kept.append(reference), scheme}.text(), scheme);
}

// The zone has a meaning only on this machine, so it is left out here.
std::string HttpUrl::hostField() const { return authority(*this, {}); }

std::string HttpUrl::text() const {
    const std::string zone = address.scope.empty() ? "" : std::string(escapedPercent) + address.scope;
    return std::string(prefixOf(scheme)) + authority(*this, zone) + target;
}
