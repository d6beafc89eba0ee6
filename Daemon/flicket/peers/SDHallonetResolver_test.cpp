#include "Daemon/flicket/peers/SDHallonetResolver.h"

#include <gtest/gtest.h>

#include "Daemon/flicket/peers/DomainLabels.h"
#include "Daemon/flicket/peers/TestPeers.h"

namespace {

using Timeout = SDHallonetResolver::Timeout;
using Answers = std::vector<std::string>;

const ServiceInstance receiver{"abcdef012345", "_flicket._tcp.", "local"}, disc{"Den", "_optdisc._tcp.", "local"};
constexpr unsigned lan = 2, zplk = 3;

class Resolver : public testing::Test, protected TestPeers {
protected:
    SDHallonetResolver& resolve(const ServiceInstance& service, Timeout timeout, const std::string& path = {}) {
        auto& resolver = *program.run([&] {
            auto made = std::make_unique<SDHallonetResolver>(service.name, service.type, service.domain, path, timeout);
            made->setDelegate([this](SDHallonetResolver& done) {
                answers.push_back(done.error() ? std::to_string(done.error()) : done.url());
            });
            made->resolve();
            return program.keep(std::move(made)).get();
        });
        world.settle();
        return resolver;
    }

    Answers answers;
    TestProgram& program = phone.client();
};

TEST_F(Resolver, AnswersOnceForEachResolveWithAddressAndPath) {
    publish(disc, {{"path", "/disk1"}});
    SDHallonetResolver& resolver = resolve(disc, Timeout::limited);
    resolve(disc, Timeout::none, "preset");
    setTxtRecord(disc.name, disc.type, {});
    world.advance(60s);
    EXPECT_EQ(answers, (Answers{"http://others.local:8080/disk1", "http://others.local:8080/preset"}));
    EXPECT_EQ(resolver.addresses(), (std::vector<NetworkAddress>{{"others", 8080, ""}}));
    EXPECT_EQ(discovery.lookupCount(), 0u);

    program.run([&] { resolver.resolve(); });
    world.settle();
    EXPECT_EQ(answers.size(), 3u);
}

TEST_F(Resolver, FindsAReceiverOnlyOnThePeerToPeerLink) {
    publish(receiver, {}, lan);
    resolve(receiver, Timeout::limited);
    resolve(receiver, Timeout::none);
    SDHallonetResolver& cancelled = resolve(receiver, Timeout::limited);
    program.run([&] { cancelled.cancel(); });
    world.advance(15s - 1ms);
    EXPECT_EQ(answers, Answers{});
    world.advance(1h);
    withdraw(receiver.name);
    publish(receiver, {}, zplk);
    EXPECT_EQ(answers, (Answers{"-65568", "https://others.local:8080"}));
}

TEST_F(Resolver, InDemoModeFindsItAnywhere) {
    phone.setPreference("EnableDemoMode", true);
    const ServiceInstance demo{receiver.name, "_flicket-demo._tcp.", "local"};
    publish(demo, {}, lan);
    resolve(demo, Timeout::limited);
    phoneDiscovery->fail(discoveryError::make(discoveryError::notRunning));
    resolve(demo, Timeout::limited);
    EXPECT_EQ(answers, (Answers{"https://others.local:8080", "-65563"}));
}

TEST(DomainLabels, ReadEscapesAndStopAtWhatIsNoLabel) {
    const std::string longest(63, 'a');
    const struct {
        std::string text, label;
        std::optional<std::string> rest;
    } cases[] = {
        {"a.b", "a", "b"},
        {R"(a\032b\000\999\.\\)", R"(a b-999.\)", ""},
        {R"(a\12.b)", "a12", "b"},
        {"a\\", "a\\", ""},
        {".a", "", {}},
        {longest + ".b", longest, "b"},
        {longest + "a.b", longest, {}},
    };
    for (const auto& c : cases) {
        std::string label;
        EXPECT_EQ(GetNextLabel(c.text, label), c.rest) << c.text;
        EXPECT_EQ(label, c.label);
    }
}

TEST(DomainLabels, SortByDepthAndThenByLetters) {
    EXPECT_EQ(CountLabels(""), 0);
    EXPECT_EQ(CountLabels(R"(a\.b.c.)"), 2);
    EXPECT_TRUE(DomainComparatorFunction("z.z.", "a.a.a.") < 0);
    EXPECT_TRUE(DomainComparatorFunction("B.com.", "a.com.") > 0);
    EXPECT_TRUE(DomainComparatorFunction("A.com.", "a.com.") == 0);
}

}  // namespace
