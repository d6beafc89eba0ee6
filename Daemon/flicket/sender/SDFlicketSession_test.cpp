#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/flicket/sender/TestSender.h"
#include "platform/settings/ManagedFacts.h"

namespace {

class Session : public TestSender {
protected:
    ScriptedReceiver& waitingDevice(const std::string& name, const std::string& address = {}) {
        auto& device = addScripted(name, plainFlags, address);
        device.answers["/Ask"].held = true;
        return device;
    }

    static SFNode personWith(std::initializer_list<const ScriptedReceiver*> devices) {
        SFNode person;
        person.realName = "ann";
        person.siblingNodes.emplace();
        for (const auto* device : devices) person.siblingNodes->push_back(SFNodeCreateCopy(device->node));
        return person;
    }

    std::shared_ptr<Progress> onlyProgress() {
        const auto published = daemon.run(Progress::allPublished);
        EXPECT_EQ(published.size(), 1u);
        return published.at(0);
    }
};

TEST_F(Session, TheFirstDeviceThatAcceptsGetsTheFiles) {
    auto &first = waitingDevice("First"), &second = waitingDevice("Second"), &third = waitingDevice("Third");
    send(personWith({&first, &second, &third}), {makeFile("a")});
    EXPECT_EQ(onlyProgress()->subject()->personID, "ann");
    EXPECT_EQ(onlyProgress()->transferState(), Progress::TransferState::waiting);
    answer(second, "/Ask");
    EXPECT_EQ(events(), "11 11 11 3 3 3 6 5 7 9");
    EXPECT_EQ(first.closedConnections + third.closedConnections, 2);
    EXPECT_EQ(first.count("/Upload") + third.count("/Upload"), 0u);
    EXPECT_EQ(onlyProgress()->transferState(), Progress::TransferState::finished);
    EXPECT_EQ(onlyProgress()->completedUnitCount(), 100);
}

TEST_F(Session, ADeclineCountsForAllButAFailureOnlyWhenItIsTheLast) {
    auto &first = addScripted("First"), &second = waitingDevice("Second");
    const SFNode person = personWith({&first, &second});
    first.answers["/Ask"] = {500};
    second.answers["/Ask"] = {.status = 507, .held = true};
    send(person, {makeFile("a")});
    EXPECT_EQ(events(), "11 11 3 3");
    EXPECT_EQ(onlyProgress()->transferState(), Progress::TransferState::waiting);
    answer(second, "/Ask");
    EXPECT_EQ(events() + " " + errorText(), "11 11 3 3 10 -2");
    EXPECT_EQ(onlyProgress()->transferState(), Progress::TransferState::failed);

    send(person, {"no scheme"});
    EXPECT_EQ(events(), "10");

    send(personWith({}), {makeFile("a")});
    EXPECT_EQ(events(), "10");

    first.answers["/Ask"] = {401};
    send(person, {makeFile("a")}, 200s);
    EXPECT_EQ(events(), "11 11 3 3 4");
}

TEST_F(Session, WhereBeamingIsForbiddenNothingIsAskedButWhatWasAcceptedArrives) {
    auto& device = waitingDevice("Sofa");
    device.answers["/Upload"].held = true;
    for (const bool isAccepted : {false, true}) {
        send(device.node, {makeFile("a")});
        if (isAccepted) answer(device, "/Ask");
        phone.setFact(facts::beamingAllowed, false);
        if (isAccepted) answer(device, "/Upload");
        world.advance(10s);
        EXPECT_EQ(events(), isAccepted ? "11 3 6 5 7 9" : "11 3 10");
        if (!isAccepted) {
            EXPECT_EQ(errorText(), "-1 POSIX 1");
        }

        send(device.node, {makeFile("a")});
        EXPECT_EQ(events(), "10");
        EXPECT_EQ(device.count("/Ask"), isAccepted ? 2u : 1u);
        phone.setFact(facts::beamingAllowed, true);
    }
}

TEST_F(Session, ADeviceThatAppearsIsAskedOnlyWhileNoneHasAnswered) {
    saveContact({.identifier = "ann", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    auto& first = waitingDevice("First", "ann@example.com");
    daemon.run([] { SDServerBrowser::sharedBrowser()->startFlicketBrowsing("local", {}, "session"); });
    world.advance(1s);
    const auto listed = daemon.run([] { return SDServerBrowser::sharedBrowser()->flicketNodesForDomain("local"); });
    first.answers["/Upload"].held = true;
    send(*listed.at(0), {makeFile("a")});

    auto &second = waitingDevice("Second", "ann@example.com"), &stranger = waitingDevice("Stranger");
    world.advance(10s);
    answer(first, "/Ask");
    auto& late = waitingDevice("Late", "ann@example.com");
    world.advance(10s);
    EXPECT_EQ(first.count("/Ask"), 1u);
    EXPECT_EQ(second.count("/Ask"), 1u);
    EXPECT_EQ(stranger.count("/Ask") + late.count("/Ask"), 0u);
    EXPECT_EQ(events(), "11 3 11 3 6 5 7");
}

TEST_F(Session, CancellingTheProgressHangsUp) {
    auto& sofa = waitingDevice("Sofa");
    send(sofa.node, {makeFile("a")});
    EXPECT_EQ(onlyProgress()->subject()->personID, sofa.node.realName);
    onlyProgress()->cancel();
    world.advance(200s);
    EXPECT_EQ(sofa.closedConnections, 1);
    EXPECT_EQ(events(), "11 3");
}

}  // namespace
