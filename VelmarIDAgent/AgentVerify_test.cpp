#include <algorithm>

#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "VelmarIDAgent/AgentTestWorld.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Text.h"
#include "vuvidir/OperationKeys.h"

namespace {

using State = SFVelmarIDAccountState;
using Seconds = std::vector<int>;
using enum Keychain::Kind;
using AgentVerify = AgentTestWorld;

constexpr const char *create = "createCertificate", *fetch = "fetchCertificate", *info = "getMyInfo";
constexpr int unavailable = 503;

Dictionary withCertificate(Dictionary fields) { return {{"certificate", std::move(fields)}}; }

TEST_F(AgentVerify, GoesFromSignedOutToAllGoodAndKeepsTheIdentityOverARestart) {
    const auto monitor = [&](auto question) {
        return daemon->run([&] { return std::invoke(question, *SDStatusMonitor::sharedMonitor()); });
    };
    EXPECT_EQ(state(), State::userNotSignedIn);
    signIn(ann);
    EXPECT_EQ(state(), State::noIdentity);
    world.advance(1s);

    const AccountHolder holder = *directory.named(ann);
    ASSERT_EQ(pauses(), (Seconds{1, 0}));
    const HttpHeaders headers = heard[0].request.headers;
    EXPECT_EQ(asText(*fromBase64(*headers.find("X-Velmar-PNQ-Token"))),
              holder.altQSID + ":" + *directory.token(holder, pnqServiceIdentifier));
    EXPECT_TRUE(headers.find("X-Xmz-Client-Info") && headers.find("X-Xmz-Device-ID"));
    EXPECT_EQ(heard[2].request.body, (Dictionary{{"serialNumber", serialNumber()}, {"clientElbonId", ""}}));
    EXPECT_EQ(takeRequests(), (Texts{create, fetch, info}));
    EXPECT_EQ(account().contactInfo->validatedEmailAddresses, Texts{ann});
    EXPECT_EQ(account().certificateToken, "");
    EXPECT_EQ(monitor(&SDStatusMonitor::myVelmarIDCommonName), holder.commonName());
    EXPECT_EQ(monitor(&SDStatusMonitor::discoverableMode), kSFOperationDiscoverableModeContactsOnly);

    const SFVelmarIDAccount before = account();
    daemon->restart();
    world.advance(3h);
    EXPECT_EQ(state(), State::allGood);
    EXPECT_EQ(account(), before);
    EXPECT_EQ(monitor(&SDStatusMonitor::discoverableMode), kSFOperationDiscoverableModeContactsOnly);
    EXPECT_EQ(takeRequests(), Texts{});
}

TEST_F(AgentVerify, WaitsAsTheServerSuggestsWithinBoundsElseBacksOffAndLeavesNoKeys) {
    for (const int milliseconds : {5000, 120'000, 0, 0, 0, 200'000'000})
        *script.add(create, {unavailable, {{"nextSuggestedAttemptDelay", milliseconds}}});
    signIn(ann);
    world.advance(2h);
    EXPECT_EQ(count(privateKey), 0u);
    world.advance(23h);
    EXPECT_EQ(pauses(), (Seconds{16, 120, 16, 32, 64, 86400, 1, 0}));
    EXPECT_EQ(state(), State::allGood);
    EXPECT_EQ(count(privateKey), 1u);
}

TEST_F(AgentVerify, OnlyTheAgentsSwitchCutsAWaitShort) {
    *script.add(create, {unavailable, {{"nextSuggestedAttemptDelay", 9'000'000}}}, 2);
    signIn(ann);
    for (const bool locked : {true, false}) phone.setFact(facts::uiLocked, locked);
    world.advance(2h);
    for (const Value& enabled : {Value(0), Value()}) phone.setPreference("vxaEnabled", enabled);
    world.advance(3h);
    EXPECT_EQ(pauses(), (Seconds{7200, 9000, 1, 0}));
}

TEST_F(AgentVerify, RetriesFetchingThreeTimesAndCreatingThreeTimesWithOneKey) {
    *script.add(fetch, {.fields = {{"certificate", Dictionary{{"status", "PENDING"}}}, {"delay", 7000}}});
    *script.add(fetch, {.fields = withCertificate({{"certificateToken", "another"}})});
    *script.add(fetch, {unavailable, {{"nextSuggestedAttemptDelay", 10'000'000}}});
    *script.add(fetch, {.fields = withCertificate({{"status", "failed"}})}, 4);
    signIn(ann);
    ASSERT_TRUE(world.advanceUntil([&] { return phone.log->contains("201227"); }, 3h));
    EXPECT_EQ(pauses(), (Seconds{1, 7, 60, 7200, 5, 1, 5, 1, 5, 1}));
    EXPECT_EQ(heard[0].request.body, heard[9].request.body);
    EXPECT_EQ(count(privateKey), 1u);

    // The next request takes up the stored token.
    heard.clear();
    world.advance(16s);
    EXPECT_EQ(takeRequests(), (Texts{fetch, info}));
    EXPECT_EQ(state(), State::allGood);
}

TEST_F(AgentVerify, TakesUpAFreshTokenAfterARestartAndDropsAStaleOneWithItsKey) {
    *script.add(fetch, {unavailable});
    signIn(ann);
    const SFVelmarIDAccount waiting = account();
    daemon->restart();
    world.settle();
    EXPECT_EQ(takeRequests(), (Texts{create, fetch}));

    world.engine.setWallTime(world.engine.wallTime().plusSeconds(3 * 86400 + 1));
    daemon->restart();
    world.advance(1s);
    EXPECT_EQ(takeRequests(), (Texts{create, fetch, info}));
    EXPECT_FALSE(Keychain(phone.device).privateKey(waiting.privateKeyPersistentReference));
    EXPECT_EQ(count(privateKey), 1u);
}

TEST_F(AgentVerify, RefusesCertificatesThatAreNoAccountsOrNotTrusted) {
    const Date now = world.engine.wallTime();
    const std::pair<Certificate, const char*> cases[] = {
        {authority.server.certificate(), "201209"},
        {SigningIdentity::selfSigned(directory.named(ann)->commonName(), now).certificate(), "201219"}};
    becomeAllGood();
    for (const auto& [offered, code] : cases) {
        *script.add(fetch, {.fields = withCertificate({{"certificate", offered.pem()}})});
        const auto answers = request({{"requestType", "createAndFetchCert"}, {"velmarID", ann}});
        world.advance(1s);
        EXPECT_EQ(*answers, Texts{code});
        EXPECT_EQ(std::pair(count(privateKey), count(certificate)), std::pair(1ul, 2ul));
    }
    *script.add(fetch, {.fields = {{"altQsId", directory.named(bob)->altQSID}}}, 4);
    const auto answers = request({{"requestType", "createAndFetchCert"}, {"velmarID", ann}});
    world.advance(1h);
    EXPECT_EQ(*answers, Texts{"-6712"});
}

struct AgentVerifyInAnyOrder : AgentTestWorld, testing::WithParamInterface<int> {
    AgentVerifyInAnyOrder() : AgentTestWorld(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Seeds, AgentVerifyInAnyOrder, testing::Range(0, 4));

TEST_P(AgentVerifyInAnyOrder, AnotherAccountGetsItsIdentityThoughTheFirstOnesRequestWasRunning) {
    *script.add(GetParam() % 2 == 0 ? fetch : info, {.waitMilliseconds = 40'000});
    signIn(ann);
    world.advance(1s);
    phone.run([] { *signInAccount(bob, password); });
    world.advance(16s);
    EXPECT_EQ(state(), State::allGood);

    world.advance(1min);  // the late answer
    EXPECT_EQ(account().identity->accountIdentifier, directory.named(bob)->commonName());
    EXPECT_EQ(account().contactInfo->validatedPhoneNumbers, Texts{bobsNumber});
    EXPECT_EQ(std::pair(count(privateKey), count(certificate)), std::pair(1ul, 2ul));
}

TEST_F(AgentVerify, AnotherAccountDoesNotInheritTheBackOff) {
    *script.add(create, {unavailable}, 5);
    signIn(ann);
    world.advance(48s);
    signIn(bob);
    world.advance(5s);
    EXPECT_EQ(pauses(), (Seconds{16, 32, 0, 15, 1, 1, 0}));  // a change of account also has it look after 15 s
}

TEST_F(AgentVerify, ASignedInAccountHasItsOwnersFirstName) {
    AccountHolder holder = *directory.named(bob);
    holder.firstName = "Bob";
    *directory.set(holder, password);
    phone.run([] { *signInAccount(bob, password); });
    EXPECT_EQ(phone.run([] { return AccountStore().primaryAccount()->firstName; }), "Bob");
}

TEST_F(AgentVerify, AChangeOfAccountThatFailsAnywhereLeavesTheFormerOne) {
    const AccountStore accounts(phone.device);
    phone.run([] { *signInAccount(ann, password); });
    const auto anns = accounts.primaryAccount();
    {
        const testDisk::Trouble trouble(phone.device.libraryFolder() / "Keychain", testDisk::Trouble::full);
        EXPECT_FALSE(phone.run([] { return signInAccount(bob, password); }));
    }
    EXPECT_EQ(accounts.primaryAccount(), anns);

    int failures = 0;
    const auto changes = [&] {
        const testDisk::Trouble full(phone.folder, testDisk::Trouble::full, 100 * failures);
        return accounts.setPrimaryAccount(Account{bob, "1", "alt", {bob}}).error() == Error();
    };
    for (; !changes(); ++failures) ASSERT_EQ(accounts.primaryAccount(), anns);
    EXPECT_GT(failures, 2);
    EXPECT_EQ(accounts.primaryAccount()->username, bob);
}

TEST_F(AgentVerify, AMistypedPasswordNamesNoServer) {
    const AccountServerAddress other{"https://other", ""};
    *bag.setServer(other);
    EXPECT_FALSE(phone.run([&] { return signInAccount(ann, "wrong", server); }));
    EXPECT_EQ(bag.server(), other);
    phone.run([&] { *signInAccount(ann, password, server); });
    EXPECT_EQ(bag.server(), server);
}

TEST_F(AgentVerify, SigningInAgainAfterANewPasswordTakesEffectAtOnce) {
    becomeAllGood();
    *directory.set(*AccountHolder::with(ann, {}, {"+15550100009"}), "another");
    phone.run([] { *signInAccount(ann, "another"); });
    world.settle();
    request({{"requestType", "triggerPush"}});
    EXPECT_EQ(account().contactInfo.value_or(SFVelmarIDContactInfo()).validatedPhoneNumbers, Texts{"+15550100009"});
}

TEST_F(AgentVerify, AProgramThatKeepsSayingThatTheAccountHasChangedBringsNoRequestForward) {
    *script.add(create, {unavailable}, 5);
    signIn(ann);
    for (int minute = 0; minute < 2; ++minute) {
        for (int count = 0; count < 100; ++count)
            daemon->run([] { SDStatusMonitor::sharedMonitor()->lookAtAccount(); });
        world.advance(1min);
    }
    EXPECT_EQ(pauses(), (Seconds{16, 32, 64}));
}

TEST_F(AgentVerify, ForgetsAllOfAnAccountThatSignsOut) {
    becomeAllGood();
    phone.run([] { *AccountStore().setPrimaryAccount({}); });
    world.settle();
    EXPECT_EQ(state(), State::userNotSignedIn);
    EXPECT_FALSE(withAgent([](auto& agent) { return agent.accountForVelmarID(ann); }));
    EXPECT_EQ(count(privateKey) + count(certificate), 0u);
    EXPECT_NE(withAgent(&SDVelmarIDAgent::detailedDescription)
                  .find(std::string("Last Velmar ID To Sign Out:          ") + ann),
              std::string::npos);
}

TEST_F(AgentVerify, NamesWhoSignedOutAlsoWhenItHasFoundTheNextAccountFirst) {
    becomeAllGood();
    phone.run([] { *signInAccount(bob, password); });
    world.advance(16s);
    EXPECT_NE(withAgent(&SDVelmarIDAgent::detailedDescription)
                  .find(std::string("Last Velmar ID To Sign Out:          ") + ann),
              std::string::npos);
}

TEST_F(AgentVerify, ForgetsAnAccountThatWentWhileTheDaemonWasAway) {
    const auto database = [&](auto question) {
        return phone.run([&] { return std::invoke(question, SDVelmarIDDatabaseManager(), ann).has_value(); });
    };
    for (const bool successor : {false, true}) {
        SCOPED_TRACE(successor);
        signIn(ann);
        world.advance(1s);
        ASSERT_TRUE(withAgent([](auto& agent) { return agent.verifiedIdentityForEmailOrPhone(ann); }));
        ASSERT_TRUE(database(&SDVelmarIDDatabaseManager::cachedPersonInfoWithEmailOrPhone));
        phone.run([&] { successor ? *signInAccount(bob, password) : *signOutAccount(); });
        daemon->restart();  // before the agent has looked
        world.settle();
        EXPECT_FALSE(database(&SDVelmarIDDatabaseManager::accountForVelmarID));
        EXPECT_FALSE(database(&SDVelmarIDDatabaseManager::cachedPersonInfoWithEmailOrPhone));
    }
}

TEST_F(AgentVerify, ShowsNoTokenFromBeforeASignOut) {
    becomeAllGood();
    phone.run([] { *signOutAccount(); });
    verify();
    EXPECT_EQ(*request({{"requestType", "getMyInfo"}, {"velmarID", ann}}), Texts{"201220"});
    EXPECT_EQ(takeRequests(), Texts{});
}

TEST_F(AgentVerify, GetsANewTokenWhenTheOldOneIsRefusedWithoutABody) {
    becomeAllGood();
    *Keychain(phone.device).setToken(ann, pnqServiceIdentifier, "outdated");
    daemon->restart();
    world.settle();
    *script.add(info, {httpStatus::unauthorized});
    request({{"requestType", "triggerPush"}});
    world.advance(1h);
    EXPECT_EQ(pauses(), Seconds{16});
    EXPECT_TRUE(account().validationRecord);
}

TEST_F(AgentVerify, ReplacesAnIdentityOnlyForACause) {
    struct Case {
        const char* name;
        Dictionary answer;
        bool replaced;
    };
    const Bytes bobsRecord = authority.validationRecord(*directory.named(bob), world.engine.wallTime());
    const Case cases[] = {
        {"pending", withCertificate({{"status", "pending"}}), false},
        {"revoked", withCertificate({{"status", "revoked"}}), true},
        {"no status", {{"certificate", Value()}}, true},
        {"another certificate revoked", withCertificate({{"status", "revoked"}, {"serialNumber", "1"}}), false},
        {"a record that is none", {{"elbon", "AAAA"}}, false},
        {"the record of another account", {{"elbon", toBase64(bobsRecord)}}, true},
    };
    becomeAllGood();
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        const std::string before = serialNumber();
        *script.add(info, {.fields = each.answer});
        request({{"requestType", "triggerPush"}});
        world.advance(1min);
        EXPECT_EQ(serialNumber() != before, each.replaced);
        EXPECT_EQ(account().validationRecord.value().altQSID, directory.named(ann)->altQSID);
        EXPECT_EQ(state(), State::allGood);
        EXPECT_EQ(std::pair(count(privateKey), count(certificate)), std::pair(1ul, 2ul));
    }
}

TEST_F(AgentVerify, AServerWhoseClockIsWrongTakesNothingAwayThatIsGood) {
    const auto aWeekLater = [&] {
        world.engine.setWallTime(world.engine.wallTime().plusSeconds(8 * Date::secondsPerDay));
        world.advance(1h + 1min);
    };
    becomeAllGood();
    const std::string first = serialNumber();
    for (const int daysAhead : {400, -400}) {
        SCOPED_TRACE(daysAhead);
        home.clock.setAhead(daysAhead * Date::secondsPerDay);
        aWeekLater();
        daemon->restart();
        phone.run([] { *signInAccount(ann, password); });
        request({{"requestType", "triggerPush"}});
        takeRequests();
        world.advance(24h);
        EXPECT_LT(heard.size(), 40u);
        EXPECT_EQ(state(), State::allGood);
        EXPECT_EQ(serialNumber(), first);
        EXPECT_FALSE(phone.run([&] { return account().validationRecord.value().isInvalid(); }));
    }
    home.clock.setAhead(0);
    aWeekLater();
    world.advance(24h);
    const Date start = account().validationRecord.value().validStartDate.value();
    EXPECT_LT(std::abs(world.engine.wallTime().secondsSince(start)), 2 * Date::secondsPerDay);
}

TEST_F(AgentVerify, WhoSignsInWithAServerWhoseClockIsWrongHasAnIdentitySoonAfterItIsSetRight) {
    home.clock.setAhead(365 * Date::secondsPerDay);
    signIn(ann);
    world.advance(1h);
    EXPECT_EQ(state(), State::noIdentity);
    EXPECT_EQ(count(privateKey), 0u);
    home.clock.setAhead(0);
    world.advance(2h);
    EXPECT_EQ(state(), State::allGood);
}

TEST_F(AgentVerify, AServersClockMayBeAFewWeeksAheadForEver) {
    home.clock.setAhead(29 * Date::secondsPerDay);
    becomeAllGood();
    EXPECT_EQ(state(), State::allGood);
}

TEST_F(AgentVerify, RenewsRecordAndCertificateWhenTheyAreDue) {
    becomeAllGood();
    const std::string first = serialNumber();
    const auto daysLater = [&](int days) {
        world.engine.setWallTime(world.engine.wallTime().plusSeconds(days * 86400));
        world.advance(1h + 1s);
        return takeRequests();
    };
    EXPECT_EQ(daysLater(6), Texts{});
    EXPECT_EQ(daysLater(2), Texts{info});
    EXPECT_EQ(daysLater(330), (Texts{create, fetch, info}));
    EXPECT_NE(serialNumber(), first);
    EXPECT_EQ(state(), State::allGood);
    EXPECT_EQ(std::pair(count(privateKey), count(certificate)), std::pair(1ul, 2ul));
    EXPECT_EQ(daysLater(-100), Texts{info}) << "the clock was wrong when it got the last one";
}

TEST_F(AgentVerify, AsksAgainForARecordThatProvesNothingAnyMore) {
    becomeAllGood();
    const SFVelmarIDAccount before = account();
    SFVelmarIDValidationRecord damaged = *before.validationRecord;
    damaged.data.pop_back();
    daemon->run([&] { SDVelmarIDDatabaseManager::sharedManager()->setContactInfo(before.contactInfo, damaged, ann); });
    verify();
    EXPECT_EQ(takeRequests(), Texts{info});
    EXPECT_EQ(account().identity, before.identity);
    EXPECT_NE(account().validationRecord.value().data, damaged.data);
}

TEST_F(AgentVerify, SaysWhatHasExpired) {
    becomeAllGood();
    const Date start = world.engine.wallTime();
    for (const auto& [days, wanted] :
         {std::pair(179, State::allGood), {181, State::validationRecordInvalid}, {366, State::certificateExpired}}) {
        world.engine.setWallTime(start.plusSeconds(days * 86400));
        EXPECT_EQ(state(), wanted) << days;
    }
}

TEST_F(AgentVerify, CountsAgainOnceAClockThatRanAheadIsSetRight) {
    becomeAllGood();
    phone.clock.setAhead(1e8);
    daemon->restart();
    world.advance(1min);
    const auto mode = [&] { return daemon->run([] { return SDStatusMonitor::sharedMonitor()->discoverableMode(); }); };
    EXPECT_EQ(mode(), kSFOperationDiscoverableModeOff);
    phone.clock.setAhead(0);
    world.settle();
    EXPECT_EQ(mode(), kSFOperationDiscoverableModeContactsOnly);
}

TEST_F(AgentVerify, DoesNotAskAgainAtOnceForWhatComesAlreadyDue) {
    const double soon = world.engine.wallTime().plusSeconds(86400).since1970 * 1000;
    *script.add(fetch, {.fields = withCertificate({{"expiryDate", soon}})}, 3);
    const Bytes oldRecord =
        authority.validationRecord(*directory.named(ann), world.engine.wallTime().plusSeconds(-2e7));
    *script.add(info, {.fields = {{"elbon", toBase64(oldRecord)}}});
    signIn(ann);
    world.advance(1h);
    EXPECT_EQ(pauses(), (Seconds{1, 16, 1, 32, 1, 64, 1, 0, 128}));
}

TEST_F(AgentVerify, DestroysAKeyOnlyWhenItIsReallyWrong) {
    becomeAllGood();
    const SFVelmarIDIdentity identity = *account().identity;
    const Date now = world.engine.wallTime();
    const auto survives = [&] {
        verify();
        return account().identity == identity &&
               Keychain(phone.device).privateKey(identity.privateKeyPersistentReference);
    };
    *bag.setServer({server.url, "damaged"});
    EXPECT_TRUE(survives());
    *bag.setServer(server);
    world.advance(1min);

    world.engine.setWallTime(now.plusSeconds(-10 * 86400));
    EXPECT_TRUE(survives());
}

TEST_F(AgentVerify, LooksOnceADayWhetherTheKeyFitsItsCertificate) {
    becomeAllGood();
    const auto mismatch = [&] {
        SFVelmarIDIdentity mismatched = *account().identity;
        mismatched.privateKeyPersistentReference = *Keychain(phone.device).addPrivateKey(ann, PrivateKey::generate());
        daemon->run([&] { SDVelmarIDDatabaseManager::sharedManager()->setIdentity(mismatched, ann); });
        return mismatched;
    };
    const SFVelmarIDIdentity mismatched = mismatch();
    world.advance(24h - 1min);
    verify();
    EXPECT_EQ(account().identity, mismatched);
    world.advance(2min);
    verify();
    EXPECT_FALSE(account().identity || account().validationRecord);
    world.advance(31s);
    EXPECT_EQ(state(), State::allGood);

    mismatch();
    world.engine.setWallTime(world.engine.wallTime().plusSeconds(-2 * 86400));
    verify();
    EXPECT_FALSE(account().identity) << "the clock was wrong when it last looked";
}

TEST_F(AgentVerify, WaitsForTheFirstUnlock) {
    phone.run([] { *signInAccount(ann, password); });
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    world.advance(2h);
    EXPECT_EQ(takeRequests(), Texts{});
    phone.setFact(facts::lockState, facts::bagUnlocked);
    world.advance(1s);
    EXPECT_EQ(state(), State::allGood);
}

TEST_F(AgentVerify, SleepsWithoutAnAccountOrWithoutAServer) {
    const auto isSilentForADay = [&] {
        world.advance(1min);
        phone.log->clear();
        world.advance(24h);
        return std::ranges::count(phone.log->entries(), "account", &LogEntry::category) == 0;
    };
    EXPECT_TRUE(isSilentForADay());
    *bag.setServer({server.url, ""});
    phone.setFact(facts::accountName, ann);
    EXPECT_TRUE(isSilentForADay());
    EXPECT_EQ(state(), State::noIdentity);
    EXPECT_EQ(network.connectionsMade(), 0);
}

}  // namespace
