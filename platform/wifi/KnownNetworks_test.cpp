/*
 * Checks how keys are derived, how a known network is stored, replaced and removed, and that a
 * first hotspot password stays. The cases that need a keychain run on a device of a TestWorld.
 */
#include "platform/wifi/KnownNetworks.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"
#include "platform/wifi/HotspotPassword.h"
#include "platform/wifi/NetworkKey.h"

namespace {

const std::string knownKey = "f42c6fc52df0ebef9ebb4b90b38a5f902e83fe1b135a70e23aed762e9710a12e";

TEST(NetworkKeys, AreThoseOfTheStandard) {
    EXPECT_EQ(*WPAHashPSK("IEEE", "password"), knownKey);
    // One character too few, one too many, and one outside ASCII: in UTF-8 "pässword" has 9 bytes,
    // a valid length, so only its characters can fail it.
    for (const std::string& passphrase : {std::string(7, 'a'), std::string(64, 'a'), std::string("pässword")})
        EXPECT_FALSE(WPAHashPSK("IEEE", passphrase)) << passphrase;
    // One byte over the limit of 32.
    EXPECT_FALSE(WPAHashPSK(std::string(33, 'n'), "password"));
}

TEST(KnownNetworks, AreRememberedReplacedAndForgotten) {
    TestWorld world;
    world.addDevice().run([] {
        const auto info = [] { return WiFiCopyNetworkInfo({{"ssid", "IEEE"}}, 3); };
        EXPECT_EQ(info().error().code, -6727);
        // A passphrase is no key; it would have to go through WPAHashPSK first.
        EXPECT_FALSE(WiFiAddKnownNetwork("IEEE", "password"));
        *WiFiAddKnownNetwork("IEEE", std::string(64, '0'));
        EXPECT_EQ(info()->get("shareMode", 0), 3);
        *WiFiAddKnownNetwork("IEEE", knownKey, WiFiShareMode::keptPrivate);
        EXPECT_EQ(*info(), (Dictionary{{"ssid", "IEEE"}, {"pskStr", knownKey}, {"shareMode", 2}}));
        // A query without a name is answered like one for an unknown network.
        EXPECT_EQ(WiFiCopyNetworkInfo({}).error().code, -6727);
        EXPECT_TRUE(WiFiForgetKnownNetwork("IEEE"));
        EXPECT_EQ(WiFiForgetKnownNetwork("IEEE").error().code, -6727);
    });
}

TEST(HotspotPasswords, AreTheSameForTwoWhoMakeOneAtOnce) {
    TestWorld world;
    world.addDevice().run([] {
        EXPECT_EQ(*hotspotPassword::read(), "");
        for (const char* made : {"first password", "second password"})
            EXPECT_EQ(*hotspotPassword::writeUnlessStored(made), "first password");
    });
}

}  // namespace
