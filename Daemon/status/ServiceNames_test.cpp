#include "Daemon/status/ServiceNames.h"

#include <gtest/gtest.h>

#include "vuvidir/NodeKinds.h"

TEST(ServiceNames, AnInstanceNameIsEscapedAndBounded) {
    EXPECT_EQ(SDServiceInstanceName("a.b\\c d", "_smb._tcp.", "local.", Escape::yes),
              R"(a\.b\\c\032d._smb._tcp.local)");
    EXPECT_EQ(SDServiceInstanceName("a.b", "_smb._tcp.", "local.", Escape::no), "a.b._smb._tcp.local");
    EXPECT_TRUE(SDServiceInstanceName(std::string(63, 'a'), "t", std::string(1008, 'd'), Escape::yes));
    EXPECT_FALSE(SDServiceInstanceName(std::string(64, 'a'), "t", "d", Escape::yes));
    EXPECT_FALSE(SDServiceInstanceName("a", "t", std::string(1009, 'd'), Escape::yes));
    EXPECT_FALSE(SDServiceInstanceName("a", "", "d", Escape::yes));
}

TEST(ServiceNames, NoPartOfAURLCanPassForAnother) {
    const std::pair<URLParts, std::string_view> cases[] = {
        {{.protocol = kSFNodeProtocolFlicket, .host = "[fe80::1%zplk0]", .port = 8770, .path = "/Ask"},
         "https://[fe80::1%25zplk0]:8770/Ask"},
        {{kSFNodeProtocolSMB, "a@b", "p:/", "evil/#host", 445, "My Share/a?b", {}, true},
         "smb://a%40b:p%3A%2F@evil%2F%23host/My%20Share/a%3Fb/"},
        {{.protocol = kSFNodeProtocolOptDisc, .host = "h", .port = -1, .query = {{"k", "1&admin=1"}, {"z z", ""}}},
         "http://h?k=1%26admin%3D1&z%20z="},
    };
    for (const auto& [parts, url] : cases) EXPECT_EQ(createURL(parts), url);
}

TEST(ServiceNames, ServicesAreKnownByTypeAndDomain) {
    EXPECT_EQ(getServiceTypeForProtocol(kSFNodeProtocolFlicket), "_flicket._tcp.");
    EXPECT_EQ(getProtocolForServiceType("_flicket-alt._tcp"), kSFNodeProtocolFlicket);
    EXPECT_EQ(getProtocolForServiceType("_http._tcp."), std::nullopt);

    EXPECT_TRUE(SDIsLocalURL("smb://ada@My%20Disk._smb._tcp.LOCAL.:445/share"));
    EXPECT_FALSE(SDIsLocalURL("smb://disk._smb._tcp.example.com/x._smb._tcp.local"));
    EXPECT_FALSE(SDIsLocalURL("smb://disk.local/share"));
}

TEST(ServiceNames, ACommaAfterAnOddNumberOfBackslashesBelongsToTheValue) {
    using Table = std::map<std::string, std::string>;
    const std::pair<std::string_view, Table> cases[] = {
        {R"(name=Tom\, Dick,lone,sum=1=1)", {{"name", "Tom, Dick"}, {"sum", "1=1"}}},
        {R"(a=x\\,b=y)", {{"a", "x\\"}, {"b", "y"}}},
        {R"(a=x\\\,b=\y\)", {{"a", R"(x\,b=\y\)"}}},
        {"a=\xff", {}},
    };
    for (const auto& [text, table] : cases) EXPECT_EQ(SDDictionaryFromDiskValue(asBytes(text)), table);
}
