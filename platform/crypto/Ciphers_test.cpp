#include "platform/crypto/Ciphers.h"

#include <gtest/gtest.h>

namespace {

// Stored files depend on these bytes. They are the published ones of RFC 5869 and of GCM.
TEST(Ciphers, DeriveAndSealAsTheStandardsSay) {
    const Bytes secret(22, 0x0b), salt = *fromHex("000102030405060708090a0b0c"),
                                  info = *fromHex("f0f1f2f3f4f5f6f7f8f9");
    EXPECT_EQ(toHex(ciphers::deriveKey(secret, asText(info), salt)),
              "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf");
    EXPECT_EQ(toHex(ciphers::deriveKey(secret, {}, {})),
              "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d");
    EXPECT_EQ(toHex(ciphers::sealOnce(Bytes(ciphers::keySize), Bytes(16))),
              "cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919");
}

}  // namespace
