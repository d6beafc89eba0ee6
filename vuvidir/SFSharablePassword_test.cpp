#include "vuvidir/SFSharablePassword.h"

#include <gtest/gtest.h>

TEST(SFSharablePassword, OnlyTheReceiversKeyOpensAnUnchangedLink) {
    const SFSharablePassword credential{"example.com", "ann@example.com", "p:a@s/s%"};
    EXPECT_EQ(SFSharablePasswordForURL(credential.passwordManagerURL()), credential);
    EXPECT_FALSE(SFSharablePasswordForURL("SharablePassword://example.com"));

    const PrivateKey key = PrivateKey::generate();
    std::string link = SFSharablePasswordFlicketURLEncryptedString(credential, key.publicKey()).value();
    EXPECT_EQ(SFSharablePasswordForEncryptedFlicketURL(link, key), credential);
    EXPECT_FALSE(SFSharablePasswordForEncryptedFlicketURL(link, PrivateKey::generate()));
    link.back() = link.back() == '0' ? '1' : '0';
    EXPECT_FALSE(SFSharablePasswordForEncryptedFlicketURL(link, key));
    EXPECT_FALSE(SFSharablePasswordForEncryptedFlicketURL("EncryptedCredential:00.", key));
    EXPECT_FALSE(SFSharablePasswordFlicketURLEncryptedString(credential, Bytes{1, 2}));
}
