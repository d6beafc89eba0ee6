#pragma once

#include "platform/net/Network.h"

// Where a request goes. The scheme is always "https".
struct HttpUrl {
    static constexpr std::uint16_t usualPort = 443;

    NetworkAddress address;
    std::string target = "/";  // path and query, as they go on the wire

    // "https://host/path?query" or "https://[fe80::1%25zplk0]:8770/". Nothing for another scheme, or with a user name.
    static std::optional<HttpUrl> parse(std::string_view text);

    HttpUrl appending(std::string_view component) const;  // to a path without a query
    std::string hostField() const;                        // the value of "Host"
    std::string text() const;

    bool operator==(const HttpUrl&) const = default;
};
