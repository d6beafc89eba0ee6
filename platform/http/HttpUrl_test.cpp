/*
 * Checks that URL text is read into its parts, that what is written reads back as the same URL,
 * and that references are resolved against a base.
 */
#include "platform/http/HttpUrl.h"

#include <gtest/gtest.h>

namespace {

TEST(HttpUrls, AreReadAndWrittenAgain) {
    // The cases cover what reading fills in or drops: a missing port becomes 443, an empty path
    // becomes "/", a fragment is gone, and a zone is kept in the URL but left out of the host
    // field.
    const struct {
        const char* text;
        HttpUrl url;
        const char* hostField;
    } cases[] = {
        {"https://accounts.example/a/b?c=d:1#part", {{"accounts.example", 443}, "/a/b?c=d:1"}, "accounts.example"},
        {"HTTPS://127.0.0.1:8770", {{"127.0.0.1", 8770}, "/"}, "127.0.0.1:8770"},
        {"https://[::1]?q", {{"::1", 443}, "/?q"}, "[::1]"},
        {"https://[fe80::1%25zplk0]:8770/Ask", {{"fe80::1", 8770, "zplk0"}, "/Ask"}, "[fe80::1]:8770"},
        {"https://[fe80::1%3]/", {{"fe80::1", 443, "3"}, "/"}, "[fe80::1]"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(HttpUrl::parse(c.text), c.url);
        EXPECT_EQ(HttpUrl::parse(c.url.text()), c.url);
        EXPECT_EQ(c.url.hostField(), c.hostField);
    }
    for (const char* bad : {"", "http://a/", "https://", "https://a:65536/", "https://a:/", "https://me@a/",
                            "https://::1/", "https://[::1/", "https://a/b c", "https://a/\r\nHost:b"})
        EXPECT_FALSE(HttpUrl::parse(bad)) << bad;

    // Port 80 is what http implies, so the written text leaves it out.
    const HttpUrl plain = HttpUrl::parse("http://den:80/a", HttpUrl::Scheme::http).value();
    EXPECT_EQ(plain.appending("b").text(), "http://den/a/b");
}

TEST(HttpUrls, ResolveReferences) {
    // The slash in the query is no part of the path: "f" must give /b/f.
    const HttpUrl base = HttpUrl::parse("https://a:8/b/c?d=/e").value();
    const std::pair<const char*, const char*> cases[] = {
        {"f?g=h:i", "https://a:8/b/f?g=h:i"}, {"/f", "https://a:8/f"},
        {"?f", "https://a:8/b/c?f"},          {"//f/g", "https://f/g"},
        {"http://f/g", "http://f/g"},         {"https://f", "https://f/"},
        {"@f", "https://a:8/b/@f"},
    };
    // A refused reference falls back to the base, whose text equals none of those expected, so it
    // shows as a mismatch.
    for (const auto& [reference, text] : cases) EXPECT_EQ(base.resolving(reference).value_or(base).text(), text);
    for (const char* bad : {"", "file:///f", "https://a@f/", "f g"}) EXPECT_FALSE(base.resolving(bad)) << bad;
}

}  // namespace
