#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"

#include <gtest/gtest.h>

namespace {

const Uuid session = *Uuid::parse("00010203-0405-0607-0809-0A0B0C0D0E0F");
const std::string versionAndSession = "08011210000102030405060708090a0b0c0d0e0f";

TEST(SDAutoUnlockEnvelope, DeviceMessagingCarriesSessionAndPayloadOnly) {
    const Bytes relayed = envelope::forDeviceMessaging(session, Bytes{0xAB}).data();
    EXPECT_EQ(toHex(relayed), versionAndSession + "1a01ab");
    const envelope::Contents contents = *envelope::readFromDeviceMessaging(relayed);
    EXPECT_EQ(contents.session, session);
    EXPECT_EQ(contents.payload, Bytes{0xAB});

    const Bytes bare = envelope::forDeviceMessaging(std::nullopt, std::nullopt).data();
    EXPECT_EQ(toHex(bare), "08011210" + std::string(32, '0'));
    EXPECT_EQ(envelope::readFromDeviceMessaging(bare)->payload, std::nullopt);
}

TEST(SDAutoUnlockEnvelope, OneWithoutAWholeSessionIsRefused) {
    const std::string cases[] = {"08011a01ab", "120f" + std::string(30, '0'), "1211" + std::string(34, '0'),
                                 versionAndSession + "1a05ab"};
    for (const auto& hex : cases) EXPECT_FALSE(envelope::readFromDeviceMessaging(*fromHex(hex))) << hex;
}

TEST(SDAutoUnlockEnvelope, OnlyTheOpeningNamesItsSenderAndRoute) {
    EXPECT_EQ(toHex(envelope::forBLE(SDAutoUnlockMessageTypeSessionAuthToken, session, {0xAB}).data()),
              versionAndSession + "1a01ab2009");

    const std::string lock = "FFFFFFFF-FFFF-FFFF-FFFF-FFFFFFFFFFFF";
    const std::string direct = versionAndSession + "1a01ab20ad022a10" + std::string(32, 'f');
    EXPECT_EQ(toHex(envelope::opening(session, {0xAB}, lock, envelope::Route::direct)->data()), direct);
    EXPECT_EQ(toHex(envelope::opening(session, {0xAB}, lock, envelope::Route::throughProxy)->data()), direct + "3001");
    EXPECT_FALSE(envelope::opening(session, {0xAB}, "", envelope::Route::direct));
}

}  // namespace
