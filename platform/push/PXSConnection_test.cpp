/*
 * Installs a program with one delegate on a simulated phone and checks what that delegate hears
 * across sign-in, restarts, a cut phone and killed services. Events collect in the fixture, so
 * they outlast the program's separate lives, and take() lets the world settle before it empties
 * them.
 */
#include "platform/push/PXSConnection.h"

#include <gtest/gtest.h>

#include "platform/settings/AccountFacts.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Texts = std::vector<std::string>;

// The constructor's body already uses the connection, which its member initialiser has built by
// then.
struct Hearer final : PXSConnectionDelegate {
    explicit Hearer(Texts& events) : events(events) {
        connection.setDelegate(this);
        connection.setEnabledTopics({"albums"});
    }
    void didReceivePublicToken(PXSConnection&, const std::string&) override { events.push_back("token"); }
    void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) override {
        events.push_back(message.topic + " " + message.userInfo.get("r", ""));
    }

    Texts& events;
    PXSConnection connection{PXSEnvironmentProduction, "port", Program::current().mainQueue};
};

struct Pushes : testing::Test, TestNeighbourhood {
    void push(const std::string& topic, const std::string& person) {
        ether.pushToAccount("ann", topic, {{"r", person}});
        world.settle();
    }
    std::optional<std::string> token() {
        return program.run([] { return Program::current().find<Hearer>()->connection.publicToken(); });
    }
    Texts take() {
        world.settle();
        return std::exchange(events, {});
    }

    Texts events;
    TestDevice& phone = addDevice("Phone");
    TestProgram& program = phone.install({.identifier = "lumend", .notifyNames = {"port"}}, [this] {
        // Runs at each start of the program, so each life has a new Hearer that is told the token
        // anew.
        Program::current().publish<Hearer>(std::make_shared<Hearer>(events));
    });
};

TEST_F(Pushes, TheTokenComesWithTheAccountAndStaysTheSame) {
    EXPECT_FALSE(token());
    EXPECT_EQ(take(), Texts{});
    EXPECT_EQ(courierOf(phone).starts(), 1);
    phone.setFact(facts::accountName, "ann");
    EXPECT_EQ(take(), Texts{"token"});
    const std::optional<std::string> first = token();
    program.restart();
    EXPECT_TRUE(first && token() == first);
}

TEST_F(Pushes, WaitMergedAndBoundedAndStartTheProgramThatHasEnabledTheirTopic) {
    phone.setFact(facts::accountName, "ann");
    program.start();
    program.kill();
    events.clear();
    // Only "albums" is enabled, so this topic does not start the program.
    push("others", "x");
    EXPECT_FALSE(program.running());

    cut(phone);
    // The waiting pushes start the program again, and its new delegate hears of the token first.
    Texts expected{"token"};
    for (int number = 0; number < 70; ++number) {
        // The second of two equal pushes replaces the first, so 70 different ones remain. The
        // limit of 64 for a topic then drops numbers 0 to 5 and leaves 6 to 69.
        for (int twice = 0; twice < 2; ++twice) push("albums", std::to_string(number));
        if (number >= 6) expected.push_back("albums " + std::to_string(number));
    }
    ether.kill();
    world.advance(1s);
    EXPECT_EQ(take(), Texts{});
    joinAll();
    EXPECT_EQ(take(), expected);

    courierOf(phone).kill();
    push("albums", "after the crash");
    world.advance(5s);
    // Five seconds outlast the pause of one second before reconnecting. No second token comes, as
    // the program and its delegate have lived on.
    EXPECT_EQ(take(), Texts{"albums after the crash"});
}

}  // namespace
