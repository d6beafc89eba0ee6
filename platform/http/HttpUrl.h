#pragma once

#include "platform/net/Network.h"

// Where a request goes.
struct HttpUrl {
    enum class Scheme { https, http };
    static constexpr std::uint16_t usualPort = 443, usualPlainPort = 80;

    NetworkAddress address;
    std::string target = "/";  // path and query, as they go on the wire
    Scheme scheme = Scheme::https;

    // "https://host/path?query" or "https://[fe80::1%25zplk0]:8770/". Nothing for another scheme than the expected one,
    // or with a user name.
    static std::optional<HttpUrl> parse(std::string_view text, Scheme expected = Scheme::https);

    HttpUrl appending(std::string_view component) const;  // to a path without a query
    // Where a redirect or a link leads from here, in either scheme. Dots in a path are left to the server.
    std::optional<HttpUrl> resolving(std::string_view reference) const;
    std::string hostField() const;  // the value of "Host"
    std::string text() const;

    bool operator==(const HttpUrl&) const = default;
};
