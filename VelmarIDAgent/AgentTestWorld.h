/*
 * Gives agent tests a simulated phone and account server, together with helpers to sign in, send
 * requests, read the agent's state and look at what the server was asked. Construction sets up the
 * network and accounts, starts the server, tells the phone its address and only then installs the
 * daemon. Time passes only when the world is advanced or settled, so helpers that wait do that
 * themselves. The requests heard by the server pile up in one list until a test takes them.
 */
#pragma once

#include <gtest/gtest.h>

#include "Daemon/core/TestConveyd.h"
#include "VelmarIDAgent/AccountAgentRows.h"
#include "VelmarIDAgent/SDVelmarIDAgent.h"
#include "account-service/AccountServer.h"
#include "platform/accounts/AccountAuthenticator.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/net/MemoryNetwork.h"

using Texts = std::vector<std::string>;

// A phone with conveyd, and the real account server with two accounts, on a network in memory. Nobody is signed in.
struct AgentTestWorld : testing::Test {
    static constexpr const char *ann = "ann@example.com", *bob = "bob@example.com", *bobsNumber = "+15550100002";
    static constexpr const char* password = "open sesame";

    // The time is the engine's, so pauses are measured in simulated seconds.
    struct Heard {
        AccountRequest request;
        Instant at;
    };

    explicit AgentTestWorld(std::uint64_t seed = 0) : world(seed) {
        phone.publishInEachProgram<Network>(network.host("phone"));
        home.publishInEachProgram<Network>(network.host("accounts"));
        *directory.set(*AccountHolder::with(ann, {}, {}), password);
        *directory.set(*AccountHolder::with(bob, {}, {bobsNumber}), password);
        serve(authority);
        *bag.setServer(server);
        daemon = &installConveyd(phone, {addAccountAgentRows});
        world.settle();
    }

    // May be called again with other keys to replace the running server. Publishing null first
    // lets go of the old one before its successor is made for the same port.
    void serve(const AccountAuthority& keys) {
        const auto note = [this](const AccountRequest& request, int) {
            // Signing in and authenticating are left out, so that tests can compare just the
            // agent's own steps.
            if (request.name != "signIn" && request.name != "authenticate")
                heard.push_back({request, world.engine.now()});
        };
        home.run([&] {
            Program::current().publish<AccountServer>(nullptr);
            Program::current().publish<AccountServer>(
                std::make_shared<AccountServer>(keys, AccountServer::Options{HttpUrl::usualPort, "", note}));
        });
    }

    // Runs inside the daemon's program and returns what the function returns. Thanks to
    // std::invoke, a pointer to a member function will do, as in state().
    template <class Function>
    auto withAgent(Function function) {
        return daemon->run([&] { return std::invoke(function, *SDVelmarIDAgent::sharedAgent()); });
    }

    // Its answers, once the world has run long enough: the text, or the error's code.
    std::shared_ptr<Texts> request(Dictionary info) {
        // Shared with the completion, which may run after this method has returned. A test can
        // keep the result, advance the world and look again.
        const auto answers = std::make_shared<Texts>();
        withAgent([&](SDVelmarIDAgent& agent) {
            agent.requestWithInfo(info, [answers](const Result<std::string>& answer) {
                answers->push_back(answer ? *answer : std::to_string(answer.error().code));
            });
        });
        world.settle();
        return answers;
    }
    void verify() { request({{"requestType", "triggerVerify"}}); }

    // The agent has begun on the account when this returns.
    void signIn(const std::string& name) {
        phone.run([&] { *signInAccount(name, password, server); });
        world.advance(15s);
    }
    // Signing in takes 15 seconds and one more is added, by which time the three requests must
    // have been heard in this order. Taking them leaves the list empty for the test. A failed
    // ASSERT only leaves this helper, and the test itself goes on.
    void becomeAllGood() {
        signIn(ann);
        world.advance(1s);
        ASSERT_EQ(takeRequests(), (Texts{"createCertificate", "fetchCertificate", "getMyInfo"}));
    }

    SFVelmarIDAccountState state() {
        return SFVelmarIDAccountState{withAgent(&SDVelmarIDAgent::statusInfo).get("AccountState", 0)};
    }
    SFVelmarIDAccount account() { return withAgent(&SDVelmarIDAgent::myAccount).value_or(SFVelmarIDAccount()); }
    std::string serialNumber() { return account().identity.value_or(SFVelmarIDIdentity()).serialNumber; }
    std::size_t count(Keychain::Kind kind) { return Keychain(phone.device).find(kind)->size(); }

    // Empties the list as it reads it, so a second call returns only what came in between. Call
    // pauses() first if the times matter.
    Texts takeRequests() {
        Texts names;
        for (const Heard& each : std::exchange(heard, {})) names.push_back(each.request.name);
        return names;
    }
    // The seconds between each request and the next.
    std::vector<int> pauses() const {
        // Requests at 0, 60 and 180.5 seconds give 60 and 120, as fractions are cut off. With
        // fewer than two requests the result is empty.
        std::vector<int> seconds;
        for (std::size_t index = 1; index < heard.size(); ++index)
            seconds.push_back(static_cast<int>((heard[index].at - heard[index - 1].at) / 1s));
        return seconds;
    }

    // The order of these members matters, since they are built from top to bottom and destroyed in
    // reverse. This list outlives the world whose server writes to it, the network needs the
    // world's engine, and the server address needs the authority's anchor.
    std::vector<Heard> heard;
    TestWorld world;
    MemoryNetwork network{world.engine};
    TestDevice &phone = world.addDevice("phone"), &home = world.addDevice("accounts");
    const AccountServerBag bag{phone.device};
    const AccountAuthority authority = AccountAuthority::found(world.engine.wallTime());
    const AccountServerAddress server{"https://accounts", authority.anchor.pem()};
    const AccountDirectory directory{home.device};
    const AnswerScript script{home.folder};
    // Set at the end of the constructor, so withAgent and the helpers built on it can't be used
    // before then.
    TestProgram* daemon;
};
