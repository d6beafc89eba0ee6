/*
 * Checks the URL functions on ordinary, odd and misleading texts, and that a path survives the way
 * to a file URL and back.
 */
#include "platform/urls/Urls.h"

#include <gtest/gtest.h>

TEST(Urls, NamesTheHostThatABrowserWouldVisit) {
    const struct {
        const char *url, *scheme, *host, *shown;
    } cases[] = {
        {"https://www.example.com/", "https", "www.example.com", "example.com"},
        {"HTTP://Example.com:80/a/b?q=1#f", "http", "example.com", "Example.com:80/a/b"},
        {"https://bank.example:pw@evil.example/x", "https", "evil.example", "evil.example/x"},
        {"https://evil.example\\@bank.example", "https", "evil.example", "evil.example\\@bank.example"},
        {"http://[::1]:8/", "http", "[::1]", "[::1]:8"},
        {"mailto:a@example.com", "mailto", "", "mailto:a@example.com"},
        {"--option=http://x", "", "", "--option=http://x"},
        {":", "", "", ":"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        EXPECT_EQ(schemeOfURL(c.url), c.scheme);
        EXPECT_EQ(hostOfURL(c.url), c.host);
        EXPECT_EQ(simplifiedDisplayString(c.url), c.shown);
    }
    EXPECT_EQ(shownHost("https://bank.example/"), "bank.example");
    // The host has 13 + 40 + 13 = 66 characters. Of the last 40, 13 are ".evil.example", which
    // leaves 27 of the x.
    EXPECT_EQ(shownHost("https://bank.example." + std::string(40, 'x') + ".evil.example/"),
              "..." + std::string(27, 'x') + ".evil.example");
}

TEST(Urls, AnyPathComesBackFromItsURL) {
    // Holds characters that mean something in a URL and a byte that is not UTF-8; the URL ends in
    // "/a%20b/100%25%3F%23%FF.txt".
    const Path path = "/a b/100%?#\xff.txt";
    EXPECT_EQ(pathOfFileURL(fileURLForPath(path)), path);
    // An escaped null character is refused, and so is a foreign host.
    EXPECT_FALSE(pathOfFileURL("file:///a%00b"));
    EXPECT_FALSE(pathOfFileURL("file://elsewhere/a"));
}
