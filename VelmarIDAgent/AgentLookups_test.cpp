#include "VelmarIDAgent/AgentTestWorld.h"
#include "VelmarIDAgent/FindPersonHashes.h"
#include "platform/crypto/Digest.h"
#include "platform/testing/RecordedMetrics.h"

namespace {

struct AgentLookups : AgentTestWorld {
    AgentLookups() { becomeAllGood(); }

    // Waits on the main queue, as beaming does.
    std::string accountOf(const std::string& emailOrPhone) {
        const auto identity =
            withAgent([&](auto& agent) { return agent.verifiedIdentityForEmailOrPhone(emailOrPhone); });
        return identity ? identity->accountIdentifier : "nobody";
    }
};

TEST(FindPersonHashes, AreOfTheLowerCasedValueReversedByUnits) {
    const auto hash = [](std::string_view text) { return toHex(sha256(text)); };
    EXPECT_EQ(SDVelmarIDEncodeFindPersonSearchArray({"ÄB@c", "😀"}, Reversed::no), (Texts{hash("äb@c"), hash("😀")}));
    EXPECT_EQ(SDVelmarIDEncodeFindPersonSearchArray({"ÄB@c", "😀", "\xff"}, Reversed::yes), Texts{hash("c@bä")});
}

TEST_F(AgentLookups, AskTheServerByHashAndRememberTheAnswerForAMonth) {
    const std::string bobs = directory.named(bob)->commonName();
    EXPECT_EQ(accountOf("Bob@Example.com"), bobs);
    EXPECT_EQ(accountOf(bobsNumber), bobs);
    ASSERT_EQ(heard.size(), 2u);
    EXPECT_EQ(heard[0].request.body, (Dictionary{{"emails", Array{toHex(sha256(bob))}}}));
    EXPECT_EQ(heard[1].request.body, (Dictionary{{"phones", Array{toHex(sha256(bobsNumber))}}}));
    EXPECT_EQ(accountOf("carol@example.com"), "nobody");
    EXPECT_EQ(accountOf(""), "nobody");

    daemon->restart();
    world.settle();
    heard.clear();
    EXPECT_EQ(accountOf(bobsNumber), bobs);
    EXPECT_EQ(takeRequests(), Texts{});
    world.engine.setWallTime(world.engine.wallTime().plusSeconds(31 * 86400));
    EXPECT_EQ(accountOf(bobsNumber), bobs);
    EXPECT_EQ(takeRequests(), Texts{"findPerson"});
    world.engine.setWallTime(world.engine.wallTime().plusSeconds(-31 * 86400));
    EXPECT_EQ(accountOf(bobsNumber), bobs);
    EXPECT_EQ(takeRequests(), Texts{"findPerson"}) << "the clock was wrong when it was told";

    int lookups = 0;
    for (const Dictionary& event : RecordedMetrics(phone.folder).lines(metrics::eventsFile)) {
        lookups += event.description().find("VXAUnexpectedEvent") != std::string::npos;
        EXPECT_EQ(event.description().find("5550100002"), std::string::npos);
    }
    EXPECT_EQ(lookups, 7);
}

TEST_F(AgentLookups, RefuseAServerThatDoesNotKnowTheValueItself) {
    const Dictionary echo{{"certCn", "forged"}, {"value", toHex(sha256(bob))}};
    *script.add("findPerson", {.fields = {{"matches", Array{echo}}}});
    EXPECT_EQ(accountOf(bob), "nobody");
    EXPECT_EQ(accountOf(bob), directory.named(bob)->commonName());
}

TEST_F(AgentLookups, LeaveNothingBehindThatCameAfterASignOut) {
    *script.add("findPerson", {.waitMilliseconds = 5000});
    std::string found;
    withAgent([&](SDVelmarIDAgent& agent) {
        agent.verifiedIdentityForEmailOrPhone(bob, nullptr,
                                              [&](const auto& identity) { found = identity->emailOrPhone; });
    });
    world.advance(1s);
    phone.run([] { *signOutAccount(); });
    verify();
    world.advance(5s);
    EXPECT_EQ(found, bob);
    EXPECT_FALSE(phone.run([] { return SDVelmarIDDatabaseManager().cachedPersonInfoWithEmailOrPhone(bob); }));
}

TEST_F(AgentLookups, GiveUpAfterFifteenSeconds) {
    *script.add("findPerson", {.waitMilliseconds = 20'000}, 2);
    const Instant start = world.engine.now();
    EXPECT_EQ(accountOf(bob), "nobody");
    EXPECT_EQ(world.engine.now() - start, 15s);
    EXPECT_EQ(accountOf(bobsNumber), "nobody");  // the first answer comes meanwhile, the second after the daemon's end
}

}  // namespace
