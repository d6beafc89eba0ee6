#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/status/TestMonitor.h"
#include "platform/crypto/CertificateAuthority.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "vuvidir/SFSharablePassword.h"

namespace {

struct Credentials : TestReceiving {
    Credentials() {
        agent->identity = {key, {CertificateAuthority::root(CertificateTerms::lasting("Ann", {}, 1)).certificate()}};
        phone.publishInEachProgram<AccountIdentityProvider>(agent);
        phone.setFact(facts::accountName, "ann@example.com");
        start();
    }

    std::string linkFor(const std::string& password, const PrivateKey& receiver) {
        return SFSharablePasswordFlicketURLEncryptedString({"example.org", "ann", password}, receiver.publicKey())
            .value();
    }

    Texts saved() {
        Value items;
        KeychainItems(phone.device)
            .copyMatching({{kKeychainAttrService, "example.org"},
                           {kKeychainReturnData, true},
                           {kKeychainReturnAttributes, true},
                           {kKeychainMatchLimit, kKeychainMatchLimitAll}},
                          &items);
        Texts texts;
        for (const Value& item : items.to<Array>().value_or(Array{})) {
            const Dictionary& fields = *item.as<Dictionary>();
            texts.push_back(fields.get(kKeychainAttrAccount, "") + "=" +
                            std::string(asText(fields.get(kKeychainValueData, Bytes{}))));
        }
        return texts;
    }

    const std::shared_ptr<FakeAccountAgent> agent = std::make_shared<FakeAccountAgent>();
    const PrivateKey key = PrivateKey::generate();
    const Dictionary fromSettings{{kSFOperationBundleIDKey, "com.velmar.Preferences"}};
};

TEST_F(Credentials, EachPasswordIsSavedOnceAndReplacesNoOther) {
    receive({linkFor("one", key)}, fromSettings);
    EXPECT_EQ(updates.front().contentsDescription, "Desk wants to send you a password for example.org.");
    receive({linkFor("two", key), linkFor("one", key)}, fromSettings);
    EXPECT_EQ(removals.size(), 2u);
    EXPECT_EQ(saved(), (Texts{"ann=one", "ann 2=two"}));
    EXPECT_EQ(last().savedAccounts, (Texts{"ann 2", "ann"}));

    KeychainItems keychain(phone.device);
    keychain.remove({{kKeychainAttrService, "example.org"}});
    keychain.add({{kKeychainClass, kKeychainClassGenericPassword},
                  {kKeychainAttrService, "example.org"},
                  {kKeychainAttrAccount, "ann"},
                  {kKeychainAttrSynchronizable, true},
                  {kKeychainValueData, toBytes("the user's own")}});
    receive({linkFor("three", key)}, fromSettings);
    EXPECT_EQ(saved(), Texts{"ann 2=three"});
}

TEST_F(Credentials, OneThatWaitsForTheUnlockOutlivesTheDaemonAndLiesNowhereInTheClear) {
    phone.setFact(facts::uiLocked, true);
    receive({linkFor("correct-horse", key)}, fromSettings);
    daemon->kill();
    for (const Path file : filesIn(phone.folder)) {
        const std::string content(asText(readFile(phone.folder / file).valueOr({})));
        EXPECT_EQ(content.find("correct-horse") + 1 + content.find("example.org") + 1, 0u) << file;
    }

    const auto identity = std::exchange(agent->identity, std::nullopt);  // it comes some time after the first unlock
    daemon->start();
    phone.setFact(facts::uiLocked, false);
    world.advance(5s);
    EXPECT_EQ(saved(), Texts{});
    agent->identity = identity;
    phone.setFact(facts::lockState, facts::bagLocked);
    world.advance(60s);
    EXPECT_EQ(saved(), Texts{});
    phone.setFact(facts::lockState, {});
    world.advance(60s);
    EXPECT_EQ(saved(), Texts{"ann=correct-horse"});
    EXPECT_FALSE(exists(downloads / "com.velmar.Flicket"));
}

TEST_F(Credentials, OneForAnotherAccountFailsTheTransferAndAnotherAppsIsNotTaken) {
    receive({linkFor("one", PrivateKey::generate()), linkFor("two", key)}, fromSettings);
    EXPECT_EQ(updates.front().contentsDescription, "Desk wants to send you 2 passwords.");
    EXPECT_EQ(last().failureReason, SFFlicketTransferFailureReason::handlerFailed);
    EXPECT_EQ(saved(), Texts{"ann=two"});

    ask({linkFor("three", key)}, {{kSFOperationBundleIDKey, "com.example.app"}});
    EXPECT_EQ(last().contentsDescription, "Desk wants to send you a link that no app here opens.");
}

}  // namespace
