/*
 * Sends requests through the server task to a scripted account server in a simulated world and
 * compares the error code that comes back. Further tests go straight to the server's directory, to
 * sign-in and to the parsers of its answers. errorOf() carries a request from activation to its
 * answer, and takeRequests() then shows what reached the server. Steps within a test build on one
 * another, because passwords, tokens and the simulated clock keep their state until the test ends.
 * The parser tests need no world, just a fixed time.
 */
#include "VelmarIDAgent/AgentTestWorld.h"
#include "platform/testing/RecordedMetrics.h"

namespace {

using Type = SDVelmarIDServerTask::Type;

struct ServerTasks : AgentTestWorld {
    ServerTasks() { becomeAllGood(); }

    // A success counts as code 0. The local pointer to the task goes when the block ends, so for a
    // later answer the task has to be kept alive by its own pending work. The handler writes to a
    // local vector, hence the clock is advanced before returning.
    Error errorOf(Type type, const Dictionary& body) {
        std::vector<Error> answers;
        daemon->run([&] {
            const auto task = std::make_shared<SDVelmarIDServerTask>(type, ann, body);
            task->responseHandler = [&](const Result<Dictionary>& info) { answers.push_back(info.error()); };
            task->activate();
            // The second activation must have no effect; a second answer would make the count
            // below 2.
            task->activate();
        });
        world.advance(1s);
        EXPECT_EQ(answers.size(), 1u);
        return answers.at(0);
    }
};

TEST_F(ServerTasks, MapWhatTheServerSays) {
    const auto code = [](int number) { return Dictionary{{"responseCode", number}}; };
    // The HTTP status outweighs the body: 401 gives 201215 even with code 0, and 503 gives -6712
    // although its body says -22413, which under 200 means 201217. Two matches are an error by
    // their number alone, while a single one that is no dictionary still passes. The last body has
    // 2 << 20 = 2097152 characters, which is too long.
    const std::pair<ScriptedAnswer, int> cases[] = {
        {{200}, 0},
        {{200, code(-22413)}, 201217},
        {{200, code(-22412)}, 201215},
        {{200, code(-22409)}, 201215},
        {{200, code(-20209)}, 201215},
        {{200, code(-22408)}, 201200},
        {{200, code(-1)}, 201221},
        {{401, code(0)}, 201215},
        {{401}, 201215},
        {{503, code(-22413)}, -6712},
        {{204}, -6712},
        {{200, {{"matches", Array{1, 2}}}}, 201228},
        {{200, {{"matches", Array{"no dictionary"}}}}, 0},
        {{200, {{"padding", std::string(2 << 20, 'x')}}}, posix::messageTooLong},
    };
    // A real hash from the account's own record lets the body pass the check made before sending,
    // so that the scripted answers are reached.
    const Dictionary search{{"emails", Array{account().validationRecord->validatedEmailHashes.at(0)}}};
    for (const auto& [answer, wanted] : cases) {
        *script.add("findPerson", answer);
        EXPECT_EQ(errorOf(Type::findPerson, search).code, wanted) << answer.status;
        // Exactly one request per case also shows that a failure such as 503 is not tried again
        // within the second that errorOf() lets pass.
        EXPECT_EQ(takeRequests(), Texts{"findPerson"});
    }
    const std::string events(asText(*readFile(phone.folder / metrics::folderName / metrics::eventsFile)));
    // Type 3 is findPerson's value in the enum. Neither 401 answer above carries -1, so that
    // number is filled in on the device.
    EXPECT_NE(events.find(R"("errorCode":-1,"httpStatusCode":401,"krdsEnv":0,"type":3)"), events.npos);

    // A number as clientElbonId is refused before anything is sent, so the list of requests stays
    // empty.
    EXPECT_EQ(errorOf(Type::getMyInfo, {{"serialNumber", ""}, {"clientElbonId", 5}}).code, -6705);
    EXPECT_EQ(takeRequests(), Texts{});
}

TEST_F(ServerTasks, SendTheTokenToNobodyButTheAccountServer) {
    AccountAuthority accountHolder = authority;
    // Issued by the genuine issuer, but on the terms of bob's account certificate. A check that
    // looked at the issuer alone would accept it as the server.
    accountHolder.server =
        authority.issuer.issueIdentity(directory.named(bob)->certificateTerms(world.engine.wallTime()));
    for (const AccountAuthority& impostor : {accountHolder, AccountAuthority::found(world.engine.wallTime())}) {
        serve(impostor);
        EXPECT_EQ(errorOf(Type::getMyInfo, getMyInfoBody("", "")).code, urlError::serverCertificateUntrusted);
        // The token travels in the request, so the connection has to fail before the request is
        // sent.
        EXPECT_EQ(takeRequests(), Texts{});
    }
}

TEST_F(ServerTasks, AreRefusedOnceThePasswordWasSetAgain) {
    const std::string identifier = directory.named(ann)->altQSID;
    *directory.set(*directory.named(ann), "another");
    // The device still holds a token from before the change, and the server turns it down.
    EXPECT_EQ(errorOf(Type::getMyInfo, getMyInfoBody("", "")).code, 201215);
    // Naming ann empties the keychain entry as well as the cache. The next request therefore has
    // to ask the authenticator for a token, and ends with a different code.
    daemon->run([] { SDVelmarIDClearPNQTokenCache(ann); });
    EXPECT_EQ(errorOf(Type::getMyInfo, getMyInfoBody("", "")).code, 201220);
    EXPECT_EQ(phone.run([] { return signInAccount(ann, password).error().code; }), authenticationError::refused);
    phone.run([] { *signInAccount(ann, "another"); });
    EXPECT_FALSE(errorOf(Type::getMyInfo, getMyInfoBody("", "")));
    EXPECT_EQ(directory.named(ann)->altQSID, identifier);  // or its certificates would be nobody's
}

TEST_F(ServerTasks, AreRefusedWithTheTokenOfAnotherService) {
    // A genuine token of ann's, issued for another service and then stored under the name of the
    // expected one.
    const std::string token = *directory.token(*directory.named(ann), "com.velmar.krds.account");
    *Keychain(phone.device).setToken(ann, pnqServiceIdentifier, token);
    // The empty name clears the cache and leaves the keychain alone, so the planted token is the
    // next one found. Passing ann here would remove it.
    daemon->run([] { SDVelmarIDClearPNQTokenCache(""); });
    EXPECT_EQ(errorOf(Type::getMyInfo, getMyInfoBody("", "")).code, 201215);
}

TEST_F(ServerTasks, OneAddressIsVouchedForInOneAccountOnly) {
    // Both the address and the number are bob's, written in another way, so they must be compared
    // in a common form. A refused account leaves nothing behind, and bob may still be set again
    // with what is his.
    EXPECT_FALSE(directory.set(*AccountHolder::with("carol@example.com", {"Bob@Example.com"}, {}), password));
    EXPECT_FALSE(directory.set(*AccountHolder::with("carol@example.com", {}, {"+1 (555) 010-0002"}), password));
    EXPECT_FALSE(directory.named("carol@example.com"));
    EXPECT_TRUE(directory.set(*directory.named(bob), password));
}

TEST_F(ServerTasks, AnAddressNamesItsAccountHoweverItIsWritten) {
    const std::string identifier = directory.named(ann)->altQSID;
    phone.run([] { *signInAccount("Ann@Example.COM", password); });
    // The account keeps the user name as the directory has it, not as it was typed.
    EXPECT_EQ(phone.run([] { return AccountStore().primaryAccount()->username; }), ann);
    *directory.set(*AccountHolder::with("ANN@example.com", {}, {}), "another");
    // The other spelling changed ann's password and made no third account.
    EXPECT_EQ(directory.named(ann)->altQSID, identifier);
    EXPECT_EQ(directory.all().size(), 2u);
    EXPECT_FALSE(AccountHolder::with("carol", {"carol@example.com"}, {}));
    // Invisible direction marks can come along with pasted text. They are dropped, as are the
    // spaces in the number.
    const AccountHolder pasted =
        *AccountHolder::with("\u202ADan@example.com\u202C", {}, {"\u202A+1 555 010 0003\u202C"});
    EXPECT_EQ(pasted.emails, std::vector<std::string>{"dan@example.com"});
    EXPECT_EQ(pasted.phones, std::vector<std::string>{"+15550100003"});
}

TEST_F(ServerTasks, ADamagedFileOfAccountsIsNotReplaced) {
    // Writing a new file over one that can't be read would lose the accounts in it, so the change
    // must fail and leave the bytes as they were.
    const Path file = home.device.folder / "accounts.plist";
    *replaceFile(file, toBytes("<plist"));
    EXPECT_FALSE(directory.set(*AccountHolder::with("carol@example.com", {}, {}), password));
    EXPECT_EQ(asText(*readFile(file)), "<plist");
}

TEST_F(ServerTasks, WrongPasswordsSlowDownWhoeverTriesThem) {
    TestDevice& stranger = world.addDevice("stranger");
    // A host of its own lets the server tell this device's attempts from the phone's.
    stranger.publishInEachProgram<Network>(network.host("stranger"));
    const auto signInFrom = [&](TestDevice& device, const auto& name, const auto& tried) {
        return device.run([&] { return signInAccount(name, tried, server).error().text; });
    };
    const auto signIn = [&](const auto& name, const auto& tried) { return signInFrom(phone, name, tried); };
    const std::string wrong = signIn(ann, "guess 1");
    EXPECT_EQ(signIn(ann, "guess 2"), wrong);
    EXPECT_EQ(signIn(ann, "guess 3"), wrong);
    // After three misses even the right password is refused. The wait applies to this name from
    // this device: bob from the phone and ann from elsewhere get in.
    EXPECT_EQ(signIn(ann, password), "too many wrong passwords were tried; wait a while");
    EXPECT_EQ(signIn(bob, password), "");
    EXPECT_EQ(signInFrom(stranger, ann, password), "");
    world.advance(5s);
    EXPECT_EQ(signIn(ann, "guess 4"), wrong);
    world.advance(5s);
    // Five seconds were enough after guess 3 but are not after guess 4, so the wait grows with
    // further misses.
    EXPECT_NE(signIn(ann, password), "");
    world.advance(5s);
    EXPECT_EQ(signIn(ann, password), "");
}

constexpr Date now{1'800'000'000};

TEST(ServerAnswers, CutDelaysToSecondsWithinBounds) {
    // Milliseconds are cut, not rounded: 1999 gives 1. What is missing, negative or no number
    // gives 60, and the upper bound is 600. 1e300 has to be bounded before it becomes an int, as
    // that conversion would be undefined.
    const std::pair<Value, int> cases[] = {{{}, 60},   {0, 0},           {999, 0},  {1999, 1},   {-5000, 60},
                                           {true, 60}, {3'000'000, 600}, {"5", 60}, {1e300, 600}};
    for (const auto& [delay, seconds] : cases) {
        const Dictionary answer{{"altQsId", "a"},
                                {"certificate", Dictionary{{"certificateToken", "t"}, {"status", "Pending"}}},
                                {"delay", delay}};
        EXPECT_EQ(parseCreateCertificateAnswer(answer, now)->get(infoKey::delay, -1), seconds) << delay.description();
        EXPECT_EQ(parseFetchCertificateAnswer(answer, now)->get(infoKey::delay, -1), seconds) << delay.description();
    }
    // Without altQsId and status there is no result here, whereas the fetch parser accepts answers
    // that lack both, as the next test shows.
    EXPECT_FALSE(parseCreateCertificateAnswer({{"certificate", Dictionary{{"certificateToken", "t"}}}}, now));
}

TEST(ServerAnswers, KeepDatesWithinBounds) {
    const auto ahead = [](const std::optional<Dictionary>& info, std::string_view key) {
        return info->get(key, Date()).secondsSince(now);
    };
    // Expiry is a point in time in milliseconds. 4e8 s ahead is cut to 155520000 s, which is 1800
    // days; a missing or negative date becomes 180 days from now.
    const std::pair<Value, double> expiries[] = {{(now.since1970 + 5) * 1000, 5},
                                                 {(now.since1970 + 4e8) * 1000, 155'520'000},
                                                 {{}, 15'552'000},
                                                 {-1, 15'552'000}};
    for (const auto& [expiry, seconds] : expiries) {
        const auto info = parseFetchCertificateAnswer({{"certificate", Dictionary{{"expiryDate", expiry}}}}, now);
        EXPECT_EQ(ahead(info, infoKey::certificateExpirationDate), seconds);
    }
    // These are spans from now, not dates. 10'000'000'000 ms would be 10000000 s and is cut to 30
    // days, which is also the default.
    const std::pair<Value, double> intervals[] = {
        {5000, 5}, {{}, 2'592'000}, {-5000, 2'592'000}, {10'000'000'000, 2'592'000}};
    for (const auto& [interval, seconds] : intervals) {
        // The line break and the space inside the base64 text must be skipped for it to decode to
        // "abcd".
        const auto info = parseGetMyInfoAnswer({{"msUntilNextCheck", interval}, {"elbon", "YW\r\nJj ZA=="}}, now);
        EXPECT_EQ(ahead(info, infoKey::validationRecordNextCheckDate), seconds);
        EXPECT_EQ(info->get(infoKey::validationRecordData, Bytes()), toBytes("abcd"));
    }
}

}  // namespace
