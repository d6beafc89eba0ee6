#include <gmock/gmock.h>

#include <algorithm>

#include "Daemon/status/AccountChange.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/TestMonitor.h"
#include "platform/contacts/ContactStore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"

namespace {

using Monitor = SDStatusMonitor;

struct OwnAccount : TestMonitor {
    void issueIdentity(const std::string& commonName) {
        agent->identity = SigningIdentity::selfSigned(commonName, world.engine.wallTime());
    }
};

TEST_F(OwnAccount, AChangeIsAnnouncedWithTheAccountBeforeAndAfter) {
    Texts changes;
    const auto observer = ask([&](Monitor&) {
        return NotificationCenter::current()->observe(kStatusVelmarIDChanged, [&](const Notification& note) {
            const AccountChange change = AccountChange::in(note);
            changes.push_back(change.before + '>' + change.after + (change.signsIn ? " in" : "") +
                              (change.signsOut() ? " out" : ""));
        });
    });
    const std::pair<std::optional<Account>, Texts> cases[] = {
        {Account{"ada"}, {">ada in"}},
        {Account{"ada", "17"}, {"ada>ada"}},
        {Account{.username = "ada", .identifier = "17", .signInDate = 5}, {"ada>ada in"}},
        {Account{"bob"}, {"ada>bob in out"}},
        {{}, {"bob> out"}},
    };
    for (const auto& [account, wanted] : cases) {
        signIn(account);
        for (int count = 0; count < 3; ++count) ask(&Monitor::lookAtAccount);
        EXPECT_EQ(std::exchange(changes, {}), wanted);
    }
}

TEST_F(OwnAccount, ASignOutWhileTheDaemonWasDeadIsAnnouncedAlsoWhenTheDiskWasFull) {
    const Path preferences = phone.device.libraryFolder() / "Preferences";
    const auto restart = [&] {
        daemon().kill();
        takePosted();
        ask(&Monitor::announceMissedSignOut);
    };
    restart();
    {
        const testDisk::Trouble full(preferences);
        signIn(Account{"ada"});
    }
    world.advance(1min);
    daemon().kill();
    signIn({});
    restart();
    EXPECT_THAT(takePosted(), testing::Contains("VelmarIDChanged"));
    restart();
    EXPECT_THAT(takePosted(), testing::Not(testing::Contains("VelmarIDChanged")));
}

TEST_F(OwnAccount, ItsStateIsTheAgentsAndTheAlternateIdentifierMayNeedFixing) {
    agent->state = SFVelmarIDAccountState::noIdentity;
    EXPECT_EQ(ask(&Monitor::velmarIDAccountState), SFVelmarIDAccountState::userNotSignedIn);
    signIn(Account{"ada", "17", "alt"});
    EXPECT_EQ(ask(&Monitor::velmarIDAccountState), SFVelmarIDAccountState::noIdentity);
    EXPECT_FALSE(ask(&Monitor::altQSIDNeedsFixing));

    phone.setFact(facts::accountIdentifier, "alt");
    EXPECT_TRUE(ask(&Monitor::altQSIDNeedsFixing));
}

TEST_F(OwnAccount, TheIdentityIsKeptUntilItIsRenewedAndNoneIsNeverKept) {
    signIn(Account{"ada"});
    EXPECT_EQ(ask(&Monitor::myVelmarIDCommonName), std::nullopt);
    issueIdentity("first");
    EXPECT_EQ(ask(&Monitor::myVelmarIDCommonName), "first");
    issueIdentity("renewed");
    EXPECT_EQ(ask(&Monitor::myVelmarIDCommonName), "first");

    const Task announceRenewal = [] { NotificationCenter::current()->post(SFVelmarIDIdentityDidChangeNotification); };
    ask([&](Monitor&) { announceRenewal(); });
    EXPECT_EQ(takePosted().back(), "VelmarIDAccountInfoChanged");
    agent->whileCopyingIdentity = announceRenewal;  // so this answer is out of date
    EXPECT_EQ(ask(&Monitor::myVelmarIDCommonName), "renewed");
    issueIdentity("renewed again");
    EXPECT_EQ(ask(&Monitor::myVelmarIDCommonName), "renewed again");
}

TEST_F(OwnAccount, AnIdentityThatComesAfterItsAccountHasGoneIsDropped) {
    signIn(Account{"ada"});
    issueIdentity("ada");
    agent->whileCopyingIdentity = [] { *AccountStore().setPrimaryAccount(Account{"bob"}); };
    EXPECT_EQ(ask(&Monitor::myVelmarIDCommonName), std::nullopt);
}

TEST_F(OwnAccount, TheAdvertisementTakesAddressesAndNumbersInTurn) {
    signIn(Account{.username = "ada", .emailAddresses = {"unchecked@example.com"}});
    agent->contactInfo = {
        .validatedEmailAddresses = {"User@Example.com", "a@mail.velmar.com", "A@nimbrel.velmar.com", "c@x", "d@x"},
        .validatedPhoneNumbers = {"none", "(415) 555-0123", "+14155550123"}};
    EXPECT_EQ(toHex(ask(&Monitor::myShortHashesForFlicket)), "01000000000000000000");

    issueIdentity("ada");
    EXPECT_EQ(ask(&Monitor::unifiedVelmarIDInfo),
              (Texts{"user@example.com", "14155550123", "a@nimbrel.velmar.com", "c@x", "d@x"}));
    const std::string advertisement = toHex(ask(&Monitor::myShortHashesForFlicket));
    EXPECT_TRUE(advertisement.starts_with("01b4c9413b") && advertisement.substr(18) == "00") << advertisement;
    EXPECT_NE(advertisement.substr(14, 4), "0000") << "there is room for four";
    EXPECT_EQ(ask(&Monitor::myVelmarIDPhoneHash), combinedHashOf({"14155550123"}));
}

TEST_F(OwnAccount, PasswordSharingNamesAllItsObstacles) {
    phone.setFact(facts::bluetooth, false);
    phone.setFact(facts::passwordSharingAllowed, false);
    EXPECT_EQ(ask(&Monitor::wifiPasswordSharingAvailability), 0b1101110u);

    phone.setFact(facts::bluetooth, true);
    phone.setFact(facts::passwordSharingAllowed, true);
    signIn(Account{"ada"});
    issueIdentity("ada");
    agent->recordInfo = {{kVelmarIDAccountValidationRecordData, Bytes{1}}};
    EXPECT_EQ(ask(&Monitor::wifiPasswordSharingAvailability), 0u);
}

using Peers = TestMonitor;

TEST_F(Peers, ARecordCountsOnlyWhenItIsParsedInTime) {
    const Dictionary record{{"altQsID", "alt"}};
    const struct {
        Duration after;
        Result<Dictionary> answer;
        bool counts;
    } cases[] = {{9s, record, true}, {1s, statusError(-6712), false}, {11s, record, false}};
    for (const auto& c : cases) {
        agent->parse = [&](auto done) {
            Program::current().makeQueue("parser")->after(c.after, [&c, done] { done(c.answer); });
        };
        EXPECT_EQ(ask(&Monitor::velmarIDValidateRecord, Bytes{1}), c.counts ? std::optional(record) : std::nullopt);
        world.advance(5s);
    }
    EXPECT_EQ(phone.log->count("failed with error -6712"), 1);
    EXPECT_EQ(phone.log->count("timed out"), 1);
}

TEST_F(Peers, AContactIsBlockedThroughAnyAddressOrNumberInAnyForm) {
    ContactStore store(phone.device);
    *store.save({.identifier = "pest", .phoneNumbers = {"415-555-0123", ""}, .emailAddresses = {"Pest@x", ""}},
                ContactStore::Blocked::yes);
    *store.save({.identifier = "same number", .phoneNumbers = {"+1 415 555 0123"}});
    *store.save({.identifier = "friend", .phoneNumbers = {""}, .emailAddresses = {"friend@x", ""}});

    EXPECT_TRUE(ask(&Monitor::contactIsBlocked, Contact{.emailAddresses = {"other@x", "pest@X"}}));
    EXPECT_TRUE(ask(&Monitor::contactIdentifierIsBlocked, "same number"));
    EXPECT_FALSE(ask(&Monitor::contactIdentifierIsBlocked, "friend"));
    EXPECT_FALSE(ask(&Monitor::contactIdentifierIsBlocked, "nobody"));
}

TEST_F(Peers, IdentitiesAndCertificatesAreFoundInAnyCase) {
    const SDVelmarIDVerifiedIdentity identity{"account", "Ada@x"};
    ask(&Monitor::cacheIdentity, identity);
    EXPECT_EQ(ask(&Monitor::verifiedIdentityForVelmarID, "aDA@x"), identity);
    EXPECT_EQ(ask(&Monitor::verifiedIdentityForVelmarID, "bob@x"), std::nullopt);

    ask(&Monitor::cacheCertificate, SigningIdentity::selfSigned("ada", world.engine.wallTime()).certificate(), "A1b2");
    EXPECT_EQ(ask(&Monitor::copyCertificateForRealName, "a1B2").value().commonName(), "ada");
}

}  // namespace
