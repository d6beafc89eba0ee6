/*
 * Checks the Keychain class on a temporary folder: stored keys, certificates and tokens are found
 * again after a restart, lie sealed on disk, and go only when they are named. It also checks that
 * trouble with the disk or the device's key shows as a failure and not as an empty keychain. A
 * Result is dereferenced where success is expected and tested as a boolean where failure is.
 */
#include "platform/keychain/Keychain.h"

#include <gtest/gtest.h>

#include "platform/queues/VirtualEngine.h"
#include "platform/testing/TestDisk.h"

namespace {

namespace fs = std::filesystem;
using enum Keychain::Kind;

struct Keychains : testing::Test {
    TemporaryFolder folder;
    VirtualEngine engine;
    // Built on the engine and the folder, so both must be declared before it.
    Device device{engine, folder.path()};
    const Keychain keychain{device};
    const SigningIdentity identity = SigningIdentity::selfSigned("ann", engine.wallTime());
};

TEST_F(Keychains, FindItemsAgainAndKeepSecretsSealed) {
    const auto key = *keychain.addPrivateKey("ann", identity.key);
    *keychain.setToken("ann", "mail", "an earlier token");
    *keychain.setToken("ann", "mail", "a secret token");

    // A second device on the same folder stands for a restart: what it finds can only come from
    // the disk. The later token has replaced the earlier one.
    Device restarted(engine, folder.path());
    EXPECT_EQ(*Keychain(restarted).privateKey(key), identity.key);
    EXPECT_EQ(*Keychain(restarted).token("ann", "mail"), "a secret token");
    EXPECT_FALSE(keychain.token("bob", "mail"));
    // A reference is good for its own kind only.
    EXPECT_FALSE(keychain.certificate(key));

    for (const auto& entry : fs::recursive_directory_iterator(folder.path())) {
        // No bit for group or others may be set, on folders as on files: mode 0700 passes, 0640
        // does not.
        EXPECT_EQ(entry.status().permissions() & (fs::perms::group_all | fs::perms::others_all), fs::perms::none);
        const std::string content(asText(readFile(entry.path()).valueOr({})));
        EXPECT_EQ(content.find("secret token"), content.npos);
        EXPECT_EQ(content.find(asText(identity.key.der())), content.npos);
    }
}

TEST_F(Keychains, RemoveOnlyWhatIsNamed) {
    const auto first = *keychain.addCertificate("ann", "", identity.certificate());
    // The same certificate again is a second item with its own reference, so removing the first
    // leaves this one. Removing twice, or with an empty reference, succeeds and changes nothing.
    const auto second = *keychain.addCertificate("ann", "", identity.certificate());
    const auto bobs = *keychain.addCertificate("bob", "", identity.certificate());
    const auto key = *keychain.addPrivateKey("ann", identity.key);

    *keychain.remove(first);
    *keychain.remove(first);
    *keychain.remove({});
    EXPECT_EQ(*keychain.certificate(second), identity.certificate());
    *keychain.removeAll(certificate, "ann");
    // With an account only that account's items go; without one, all of the kind go, and other
    // kinds stay.
    EXPECT_EQ(*keychain.find(certificate), std::vector(1, bobs));
    *keychain.removeAll(certificate);
    EXPECT_TRUE(keychain.find(certificate)->empty());
    EXPECT_TRUE(keychain.privateKey(key));
}

// Whoever finds no keys makes new ones.
TEST_F(Keychains, AreNotEmptyBecauseTheyCannotBeRead) {
    *keychain.setToken("ann", "mail", "a secret token");
    *replaceFile(folder.path() / "Library/Keychain" / std::string(32, 'a'), toBytes("damaged"));
    {
        const testDisk::Trouble trouble(folder.path(), testDisk::Trouble::unreadable);
        EXPECT_FALSE(keychain.find(token));
        EXPECT_FALSE(keychain.removeAll(token));
    }
    // Readable again, the folder still holds the token, so the failed removeAll took nothing, and
    // the damaged file is passed over.
    EXPECT_EQ(keychain.find(token)->size(), 1u);
}

TEST_F(Keychains, OpenNothingWithoutTheDevicesKeyAndMakeNoNewOneForThat) {
    const auto key = *keychain.addPrivateKey("ann", identity.key);
    const Path keyFile = device.libraryFolder() / "KeychainKey/key", aside = folder.path() / "aside";
    fs::rename(keyFile, aside);
    // The same object sealed this key a moment ago, so it must look for the device's key anew on
    // each use.
    EXPECT_FALSE(keychain.privateKey(key));
    EXPECT_FALSE(fs::exists(keyFile));

    *replaceFile(keyFile, Bytes(32, 7));
    // A wrong key fails like a missing one, and neither attempt harms the item: with the right
    // file back it opens.
    EXPECT_FALSE(keychain.privateKey(key));
    fs::rename(aside, keyFile);
    EXPECT_TRUE(keychain.privateKey(key));
}

}  // namespace
