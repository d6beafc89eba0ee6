/*
 * Checks sealing and opening against fixed bytes. Each case is sealed with a known key and
 * compared with its hex text, then refused with a damaged tag, and at last opened again to give
 * back its counter, payload and options.
 */
#include "Daemon/kinhop/SDActivityKey.h"

#include <gtest/gtest.h>

#include <numeric>

namespace {

SDActivityKey countingKey(std::uint16_t counter) {
    SDActivityKey key{.lastUsedCounter = counter, .keyData = SecureBytes(32)};
    // Bytes 0 to 31, all different, so a mix-up in their order would change the answers.
    std::iota(key.keyData.begin(), key.keyData.end(), 0);
    return key;
}

const Bytes nine{1, 2, 3, 4, 5, 6, 7, 8, 9};

TEST(ActivityKeys, SealAndOpenTheKnownAnswers) {
    // What opening yields for options that the sender left out.
    const Dictionary plain{{SFActivityAdvertiserOptionVersionKey, 0},
                           {SFActivityAdvertiserOptionMinorVersionKey, 0},
                           {SFActivityAdvertiserOptionFlagCopyPasteKey, false}};
    const struct {
        std::optional<Bytes> payload;
        Dictionary options;
        std::uint16_t counter;
        const char* onAir;
    } cases[] = {
        {nine, {{SFActivityAdvertiserOptionFlagCopyPasteKey, true}}, 0x0A05, "08050ac0c3840244421a1265de6d"},
        {nine, {{SFActivityOptionPairedDeviceOnlyKey, true}}, 2, "0002006509ba62b09d52bd66f6c4"},
        {{}, {}, 2, "0002002c08bb60b39957bb61fecd"},
        {Bytes(8, 1), {}, 2, "0002002c08bb60b39957bb61fecd"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.onAir);
        const SDActivityAdvertisement sealed = SDActivityEncryptionKey{countingKey(each.counter)}.encrypt(
            SDActivityAdvertisement::createAdvertisingInformation(each.payload, each.options));
        EXPECT_EQ(toHex(sealed.data()), each.onAir);

        SDActivityDecryptionKey key{countingKey(1)};
        for (int bit = 0; bit < 8; ++bit) {
            SDActivityAdvertisement forged = sealed;
            // Flips one tag bit at a time.
            forged.tag ^= 1 << bit;
            EXPECT_FALSE(key.decrypt(forged));
        }
        // Eight refusals must leave the counter at 1, which no case uses.
        EXPECT_EQ(key.lastUsedCounter, 1);

        // The two extra bytes at the end must not disturb the reading.
        const auto opened = key.decrypt(SDActivityAdvertisementFromData(*fromHex(each.onAir + std::string("ffff"))));
        ASSERT_TRUE(opened);
        EXPECT_EQ(key.lastUsedCounter, each.counter);
        EXPECT_EQ(SDAdvertismentPayloadFromActivityAdvertisement(*opened),
                  each.payload == nine ? each.payload : std::nullopt);
        Dictionary options = plain;
        options.merge(each.options);
        EXPECT_EQ(SDOptionsFromActivityAdvertisement(*opened, false), options);
    }
}

}  // namespace
