/*
 * Checks how a peer's entitlements turn into its identifier and rights, with tables of values that
 * include missing and wrongly typed ones.
 */
#include "Daemon/core/ConnectionIdentity.h"

#include <gtest/gtest.h>

TEST(ConnectionIdentity, OnlyATeamPrefixIsRemoved) {
    // Near misses keep their text: a prefix of nine characters, a hyphen at index 10, or nothing
    // after the ten. A number or a null entitlement gives an empty identifier.
    const std::pair<Value, std::string> cases[] = {
        {"ABCDE12345.com.example.app", "com.example.app"},
        {"com.velmar.filewell", "com.velmar.filewell"},  // a dot at the same place
        {"ABCDE1234.app", "ABCDE1234.app"},
        {"ABCDE12345-app", "ABCDE12345-app"},
        {"ABCDE12345", "ABCDE12345"},
        {5, ""},
        {{}, ""},
    };
    for (const auto& [identifier, want] : cases)
        EXPECT_EQ(SDBundleIdentifierForConnection({.entitlements = {{"application-identifier", identifier}}}), want);
}

TEST(ConnectionIdentity, TheProcessBundleComesBeforeTheRawEntitlement) {
    kondu::Peer peer{.entitlements = {{"application-identifier", "ABCDE12345.app"}}};
    EXPECT_EQ(sd_connectionBundleID(peer), "ABCDE12345.app");
    peer.bundle = "com.example.app";
    EXPECT_EQ(sd_connectionBundleID(peer), "com.example.app");
}

TEST(ConnectionIdentity, AnEntitlementCountsWhenItReadsAsTrue) {
    // Text and numbers both count here. An array fits neither reading, so even one that holds true
    // gives false.
    const std::pair<Value, bool> cases[] = {{true, true}, {2, true},      {"YES", true},
                                            {"1", true},  {false, false}, {"no", false},
                                            {0, false},   {{}, false},    {Array{true}, false}};
    for (const auto& [value, want] : cases)
        EXPECT_EQ(connectionHasEntitlement({.entitlements = {{"right", value}}}, "right"), want) << value.description();
}
