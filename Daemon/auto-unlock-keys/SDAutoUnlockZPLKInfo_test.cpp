#include "Daemon/auto-unlock-keys/SDAutoUnlockZPLKInfo.h"

#include <gtest/gtest.h>

namespace {

TEST(LinkInformation, TravelsAsARecord) {
    const Bytes address = *fromHex("020304050607");
    EXPECT_EQ(toHex(*SDAutoUnlockZPLKInfoDataForDictionary(Dictionary{{kZPLKMacAddressKey, address}})),
              "0a060203040506071000180020002800");
    EXPECT_FALSE(SDAutoUnlockZPLKInfoDataForDictionary(std::nullopt));

    const Dictionary given{{kZPLKMacAddressKey, address},   {kZPLKExtraInfoKey, Bytes{1}},
                           {kZPLKDiscoveryMetricKey, -1},   {kZPLKMasterChannelKey, 0x100000006},
                           {kZPLKPreferredChannelKey, 149}, {"other", 1}};
    EXPECT_EQ(SDAutoUnlockZPLKInfoDictionaryForData(*SDAutoUnlockZPLKInfoDataForDictionary(given)),
              (Dictionary{{kZPLKMacAddressKey, address},
                          {kZPLKExtraInfoKey, Bytes{1}},
                          {kZPLKDiscoveryMetricKey, 4294967295u},
                          {kZPLKMasterChannelKey, 6u},
                          {kZPLKPreferredChannelKey, 149u},
                          {kZPLKChannelFlagsKey, 0u}}));

    EXPECT_EQ(SDAutoUnlockZPLKInfoDictionaryForData({})->size(), 4u);
    EXPECT_FALSE(SDAutoUnlockZPLKInfoDictionaryForData(*fromHex("0a0602")));
}

TEST(LinkInformation, ItsCacheIsNamedAfterItsContent) {
    const auto nameOf = [](const Bytes& address) {
        return SDAutoUnlockZPLKInfoCacheForDictionary({{kZPLKMacAddressKey, address}}).cacheID.value();
    };
    EXPECT_EQ(SDAutoUnlockZPLKInfoCacheForDictionary({}).cacheID, 2u);
    EXPECT_EQ(nameOf({1}), nameOf({1}));
    EXPECT_NE(nameOf({1}), nameOf({2}));
}

}  // namespace
