#include "Daemon/browsing/SDLessonetBrowser.h"

#include "Daemon/browsing/FakeGathery.h"
#include "Daemon/browsing/TestBrowsing.h"
#include "platform/settings/ManagedFacts.h"

namespace {

class Lessonet : public TestBrowsing {
protected:
    Lessonet() {
        phone.setFact(facts::lessonetEnabled, true);
        root = &open(kSFBrowserKindFlicket);
        teacher->isInstructor = true;
        kit->find(teacher);
        world.advance(1s);
    }

    void send(const std::string& person, const std::string& session = "session", const std::string& subject = "") {
        daemon.run([&] {
            SDLessonetBrowser::sharedBrowser()->startSendingItems(
                {"file:///a", 5},
                {{kSFOperationSessionIDKey, session},
                 {kSFOperationItemsDescriptionKey, subject},
                 {kSFOperationFileIconKey, Bytes{1}}},
                person, "com.example.app", [this](SFOperationEvent event, const Dictionary& given) {
                    events += formatText(" %d", event);
                    results = given;
                });
        });
        world.settle();
    }

    const std::shared_ptr<FakeGathery> kit = FakeGathery::publishIn(daemon.program());
    const std::shared_ptr<GYKShareTarget> teacher = kit->target("t", "Teacher");
    OpenBrowser* root = nullptr;
    std::string events;
    Dictionary results;
};

TEST_F(Lessonet, EachTargetIsOneNode) {
    const auto group = kit->target("g", "Group");
    group->isGroup = true;
    group->iconImageData = {1};
    for (const auto& target : {group, kit->target("t", "Ms Lee"), kit->target("p", "Pupil")}) kit->find(target);
    for (const char* identifier : {"p", "never found"}) kit->lose(kit->target(identifier));
    world.advance(1s);
    EXPECT_EQ(root->list(), "Group,Ms Lee");
    EXPECT_EQ(root->child("Group")->kinds, (SFNameSet{"Flicket", "Lessonet", "LessonetGroup"}));
    EXPECT_EQ(root->child("Ms Lee")->kinds, (SFNameSet{"Flicket", "Lessonet", "Monogram", "Person"}));
    EXPECT_FALSE(root->child("Ms Lee")->iconData.empty());
}

TEST_F(Lessonet, ASendEndsAsTheKitSays) {
    using enum Progress::TransferState;
    const struct {
        std::optional<GYKError> error;
        std::string event;
        Progress::TransferState state;
    } cases[] = {{{}, "9", finished}, {{{404}}, "9", finished}, {{{18}}, "4", cancelled}, {{{7}}, "10", failed}};
    for (const auto& c : cases) {
        send("t");
        const auto progress = daemon.run(Progress::allPublished).at(0);
        for (const int units : {10, 60}) kit->sends.back()->progress(units);
        kit->sends.back()->end(c.error);
        kit->sends.back()->progress(100);
        world.settle();
        EXPECT_EQ(std::exchange(events, {}), " 11 3 6 5 7 7 " + c.event);
        EXPECT_EQ(results.get(kSFOperationTotalBytesKey, 0), 100);
        EXPECT_EQ(results.get(kSFOperationReceiverCompositeNameKey, ""), "Teacher");
        EXPECT_FALSE(results.contains(kSFOperationFileIconKey));  // it would travel with every event
        EXPECT_EQ(progress->transferState(), c.state);
        EXPECT_FALSE(progress->subject());
    }
    EXPECT_EQ(kit->sends.back()->urls, Texts{"file:///a"});
    send("nobody");
    EXPECT_EQ(events, " 10");
    EXPECT_TRUE(phone.log->contains("failed send via lessonet: shareTarget no, items.count yes"));
}

TEST_F(Lessonet, OnlyATeacherGetsTheMainSubjectAlone) {
    kit->find(kit->target("p"));
    world.settle();
    const std::string advanced = R"({"SFFlicketActivitySubjectMain": "Essay"})";
    const std::tuple<const char*, std::string, std::optional<std::string>> cases[] = {
        {"t", advanced, "Essay"}, {"t", "An essay", "An essay"}, {"t", "[1]", {}}, {"p", advanced, advanced}};
    for (const auto& [person, given, sent] : cases) {
        send(person, "session", given);
        EXPECT_EQ(kit->sends.back()->description, sent) << given;
    }
}

TEST_F(Lessonet, SendsOutliveTheLastClientAndAreCancelledOneByOne) {
    send("t", "first");
    send("t", "second");
    app.kill();
    daemon.run(
        [] { SDLessonetBrowser::sharedBrowser()->cancelSendingItemsToPersonWithID("t", "first", "com.example.app"); });
    world.settle();
    EXPECT_EQ(events, " 11 3 6 11 3 6 9");
    EXPECT_FALSE(kit->sends[1]->error());
    EXPECT_EQ(kit->runningBrowsers(), 1u);

    daemon.run(Progress::allPublished).at(0)->cancel();
    world.settle();
    EXPECT_EQ(kit->runningBrowsers(), 0u);
}

TEST_F(Lessonet, AfterAnInterruptionTheNextClientGetsANewBrowserThatOlderOnesCannotEnd) {
    send("t");
    kit->interrupt();
    kit->find(teacher);  // already on its way
    world.advance(1s);
    EXPECT_EQ(root->list(), "");

    OpenBrowser& newer = open(kSFBrowserKindFlicket);
    app.run([&] { root->browser->closeNode(); });
    kit->sends[0]->end({});
    kit->find(teacher);
    world.advance(1s);
    EXPECT_EQ(newer.list(), "Teacher");
    EXPECT_EQ(events, " 11 3 6 9");
}

}  // namespace
