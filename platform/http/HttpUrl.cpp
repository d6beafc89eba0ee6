#include "platform/http/HttpUrl.h"

#include "platform/http/HttpMessage.h"
#include "platform/values/Text.h"

namespace {

constexpr std::string_view scheme = "https://", escapedPercent = "%25";
constexpr auto none = std::string_view::npos;

std::string authority(const NetworkAddress& address, const std::string& zone) {
    const std::string host = address.isIPv6() ? "[" + address.host + zone + "]" : address.host;
    return address.port == HttpUrl::usualPort ? host : host + ":" + std::to_string(address.port);
}

}  // namespace

std::optional<HttpUrl> HttpUrl::parse(std::string_view text) {
    if (!isHttpTarget(text) || !equalIgnoringCase(text.substr(0, scheme.size()), scheme)) return {};
    text = text.substr(0, text.find('#')).substr(scheme.size());
    std::string_view host = text.substr(0, text.find_first_of("/?"));
    const std::string_view target = text.substr(host.size());

    HttpUrl url{{.port = usualPort}, (target.starts_with('/') ? "" : "/") + std::string(target)};
    if (const std::size_t colon = host.rfind(':'); colon != none && !host.ends_with(']')) {
        url.address.port = parseNumber<std::uint16_t>(host.substr(colon + 1)).value_or(0);
        host = host.substr(0, colon);
    }
    if (host.starts_with('[') && host.ends_with(']')) {
        host = host.substr(1, host.size() - 2);
        if (const std::size_t percent = host.find('%'); percent != none) {
            const std::string_view zone = host.substr(percent);
            const bool escaped = zone.starts_with(escapedPercent) && zone != escapedPercent;
            url.address.scope = zone.substr(escaped ? escapedPercent.size() : 1);
            host = host.substr(0, percent);
        }
    } else if (host.find(':') != none) {
        return {};
    }
    if (host.empty() || host.find_first_of("@[]") != none || url.address.port == 0) return {};
    url.address.host = host;
    return url;
}

HttpUrl HttpUrl::appending(std::string_view component) const {
    return {address, target + (target.ends_with('/') ? "" : "/") + std::string(component)};
}

std::string HttpUrl::hostField() const { return authority(address, {}); }

std::string HttpUrl::text() const {
    const std::string zone = address.scope.empty() ? "" : std::string(escapedPercent) + address.scope;
    return std::string(scheme) + authority(address, zone) + target;
}
