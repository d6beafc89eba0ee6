#include "VelmarIDAgent/AgentTestWorld.h"
#include "platform/settings/ManagedFacts.h"
#include "vuvidir/SFClient.h"

namespace {

using Agent = AgentTestWorld;
using enum Keychain::Kind;

bool holds(const std::string& text, const std::string& piece) { return text.find(piece) != text.npos; }

TEST_F(Agent, ASecondRequestCancelsTheFirstAndEachIsAnsweredOnce) {
    becomeAllGood();
    *script.add("fetchCertificate", {.waitMilliseconds = 5000});
    const auto first = request({{"requestType", "fetchCert"}, {"velmarID", ann}, {"certificateToken", "one"}});
    const auto second = request({{"requestType", "fetchCert"}, {"velmarID", ann}, {"certificateToken", "two"}});
    world.advance(1min);
    EXPECT_EQ(*first, Texts{"-6723"});
    ASSERT_EQ(second->size(), 1u);
    EXPECT_TRUE(second->front().starts_with("Server Task Type: 1\nResponse Info: ") && holds(second->front(), "two"));
}

TEST_F(Agent, AnswersEveryKindOfRequestAndLeavesNoKeysBehind) {
    const std::pair<Dictionary, const char*> cases[] = {
        {{}, "-6705"},
        {{{"requestType", "createCert"}}, "-6705"},
        {{{"requestType", "createCert"}, {"velmarID", ann}}, "Server Task Type: 0"},
        {{{"requestType", "createCert"}, {"velmarID", "nobody"}}, "201220"},
        {{{"requestType", "fetchCert"}, {"velmarID", ann}}, "-6705"},
        {{{"requestType", "getMyInfo"}, {"velmarID", "ANN@example.com"}}, "Server Task Type: 2"},
        {{{"requestType", "findPerson"}}, "-6705"},
        {{{"requestType", "findPerson"}, {"emails", Array{}}}, "-6762"},
        {{{"requestType", "findPerson"}, {"emails", Array{bob, ann}}}, "-6705"},
        {{{"requestType", "findPerson"}, {"emails", Array{bob}}, {"phones", Array{bobsNumber}}}, "-6705"},
        {{{"requestType", "findPerson"}, {"phones", Array{bobsNumber}}}, "Server Task Type: 3"},
        {{{"requestType", "createAndFetchCert"}, {"velmarID", ann}}, "SFVelmarIDIdentity"},
        {{{"requestType", "setMetaInfo"}}, "-6705"},
        {{{"requestType", "setMetaInfo"}, {"key", "a"}, {"value", archive(Error{"b"})}}, "-6705"},
        {{{"requestType", "triggerVerify"}}, "Done"},
    };
    becomeAllGood();
    const SFVelmarIDAccount before = account();
    for (const auto& [info, beginning] : cases) {
        SCOPED_TRACE(info.description());
        const auto answers = request(info);
        world.advance(1s);
        ASSERT_EQ(answers->size(), 1u);
        EXPECT_TRUE(answers->front().starts_with(beginning)) << answers->front();
    }
    EXPECT_EQ(account(), before);
    EXPECT_EQ(std::pair(count(privateKey), count(certificate)), std::pair(1ul, 2ul));

    request({{"requestType", "removeVelmarID"}});
    EXPECT_EQ(state(), SFVelmarIDAccountState::noAccount);
    EXPECT_EQ(count(privateKey) + count(certificate), 0u);
}

TEST_F(Agent, DescribesItselfWithoutSecrets) {
    const auto description = [&] { return withAgent(&SDVelmarIDAgent::detailedDescription); };
    const auto log = std::make_shared<MemoryLog>(LogOptions{logLevel::verbose, true});
    phone.publishInEachProgram<LogSink>(log);
    daemon->restart();
    world.settle();
    signIn(ann);
    const std::string token = account().certificateToken;
    EXPECT_TRUE(holds(description(), "\nCertificate Token:                   yes\n"));
    daemon->restart();
    world.settle();
    request({{"requestType", "setMetaInfo"}, {"key", "OldAgentIdentityWasUsed"}, {"value", 1}});
    daemon->restart();
    world.settle();

    const std::string hash = account().validationRecord.value().validatedEmailHashes.at(0);
    EXPECT_TRUE(holds(description(), " " + hash.substr(0, 5) + "..." + hash.substr(59) + "\n"));
    EXPECT_TRUE(holds(description(), "\nOld Agent Certificate Serial Number: (null)\n"));
    EXPECT_TRUE(description().ends_with("\nAccount state:                       All Good\n"));
    EXPECT_TRUE(log->contains(std::string("Request identity for ") + ann + ", certificate token yes"));
    EXPECT_FALSE(log->contains(token) || log->contains(*Keychain(phone.device).token(ann, pnqServiceIdentifier)));

    request({{"requestType", "setMetaInfo"}, {"key", "OldAgentIdentityWasUsed"}, {"value", Value()}});
    EXPECT_FALSE(holds(description(), "Old Agent Certificate Serial Number:"));
}

TEST_F(Agent, FollowsItsPreferences) {
    phone.setPreference("vxaPushEnvironment", "DEVELOPMENT");
    EXPECT_TRUE(phone.log->contains("Started push agent with environment development"));
    phone.setPreference("vxaEnabled", 0);
    signIn(ann);
    world.advance(2h);
    EXPECT_EQ(takeRequests(), Texts{});
    EXPECT_TRUE(
        withAgent(&SDVelmarIDAgent::detailedDescription).ends_with("Edu Mode Enabled:                    no\n"));

    phone.setPreference("vxaEnabled", {});
    world.advance(1s);
    EXPECT_EQ(state(), SFVelmarIDAccountState::allGood);
    phone.log->clear();
    phone.setPreference("vxaLinkIdentityEnabled", false);
    EXPECT_EQ(phone.log->count("Verifying state"), 1);
}

TEST_F(Agent, EmptiesTheKeychainOfADeviceThatPupilsShare) {
    becomeAllGood();
    phone.setFact(facts::eduMode, true);
    daemon->restart();
    world.advance(2h);
    EXPECT_EQ(count(privateKey) + count(certificate), 0u);
    EXPECT_EQ(takeRequests(), Texts{});
}

TEST_F(Agent, ServesClients) {
    becomeAllGood();
    std::vector<Value> records;
    TestProgram& app = entitledClient(phone);
    app.run([&] {
        SFAccountRequests& requests = app.keep(std::make_shared<SFClient>())->account();
        const auto keep = [&](Value record, Error) { records.push_back(record); };
        requests.myAccount(keep);
        requests.personInfoWithEmailOrPhone(bob, keep);
    });
    world.settle();
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(unarchive<SFVelmarIDAccount>(records[0]), account());
    EXPECT_EQ(unarchive<SFVelmarIDPersonInfo>(records[1]).value().altQSID, directory.named(bob)->altQSID);
}

}  // namespace
