#include <sys/stat.h>

#include <csignal>
#include <fstream>

#include "Daemon/flicket/sender/TestSender.h"
#include "platform/archive/TestArchives.h"
#include "platform/contacts/ContactStore.h"
#include "platform/conversion/FakeConverter.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/PropertyList.h"
#include "tools/beam/Batch.h"
#include "tools/beam/Command.h"
#include "tools/cli/ScriptedTerminal.h"

namespace {

// The ends of `beam send` that take long to come, against conveyd in virtual time.
class BeamSend : public TestSender {
protected:
    void beamSend(Arguments arguments) {
        arguments.insert(arguments.begin(), "send");
        const Task begin = std::get<Task>(parseBeamCommandLine(arguments));
        beam_ = &phone.client(builtManifest("com.velmar.beam"), [this, terminal = terminal_, begin] {
            Program::current().publish<Terminal>(terminal);
            Program::current().publish<Network>(network.host("phone"));
            begin();
        });
        world.advance(1s);
    }

    void expectFailure(Duration within, const std::string& output) {
        expectOutput(within, output);
        EXPECT_EQ(beam_->exitStatuses(), std::vector{1});
    }

    void expectOutput(Duration within, const std::string& output) { EXPECT_EQ(outputWithin(within), output); }

    std::string outputWithin(Duration time) {
        world.advance(time);
        return terminal_->takeOutput();
    }

    void type(std::optional<std::string> line) { terminal_->type(std::move(line)); }
    void interrupt() { beam_->signal(SIGINT); }

    ScriptedReceiver& sofa = addScripted("Sofa");
    const std::string file = *makeFile("a.txt").as<std::string>();
    const std::string asking = "Asking Sofa to accept a.txt (7 bytes).\n";

private:
    const std::shared_ptr<ScriptedTerminal> terminal_ = std::make_shared<ScriptedTerminal>();
    TestProgram* beam_ = nullptr;
};

TEST_F(BeamSend, ANameThatNobodyHasIsNotSentToTheOnlyDevice) {
    beamSend({file, "--to", "Couch"});
    expectFailure(
        30s,
        "Looking for devices nearby. Press Ctrl-C to end.\n"
        "beam: found no device called Couch nearby, only Sofa. Is \"beam receive\" running there? If it is, a "
        "firewall may block UDP 5353 or TCP 8770.\n");
    beamSend({"--to=Sofaa", "--", file});
    expectFailure(30s,
                  "Did you mean Sofa? Looking for devices nearby. Press Ctrl-C to end.\n"
                  "beam: found no device called Sofaa nearby, only Sofa. Did you mean Sofa?\n");
}

TEST_F(BeamSend, SaysThatThisDeviceHasNoNetwork) {
    for (const auto link : {"lan0", "zplk0"}) network.setLinkUp("phone", link, false);
    beamSend({file, "--to", "Couch"});
    expectOutput(5s, "This device has no network. Looking for devices nearby. Press Ctrl-C to end.\n");
    expectFailure(25s, "beam: found no device called Couch nearby. This device has no network.\n");
}

TEST_F(BeamSend, SaysThatTheConnectionIsLost) {
    sofa.readsUploads = false;
    beamSend({*makeFile("a.bin", testArchives::randomText(5'000'000)).as<std::string>()});
    const std::string output = outputWithin(20s);
    EXPECT_TRUE(output.ends_with("% sent. The connection seems to be lost; trying again.\n")) << output;
    const std::string end = outputWithin(120s);
    EXPECT_TRUE(end.starts_with("Stopped at ") && end.ends_with("The connection was lost.\n")) << end;
}

TEST_F(BeamSend, AForbiddenSearchNamesItsReason) {
    phone.setFact(facts::beamingAllowed, false);
    beamSend({file});
    expectFailure(30s,
                  "Managed configuration has switched beaming off. Looking for devices nearby. Press Ctrl-C to end.\n"
                  "beam: found no device nearby. Managed configuration has switched beaming off.\n");
}

TEST_F(BeamSend, ToWhomTakesANameThatOnlyOneHas) {
    addScripted("Twin");
    addScripted("twin");
    beamSend({file});
    type("twin");
    type("SOFA");
    world.advance(10s);
    EXPECT_EQ(sofa.count("/Upload"), 1u);
    EXPECT_EQ(sofa.bodyOf("/Ask").at("AnnouncedBytes"), 7);
}

TEST_F(BeamSend, ALongConversionIsNotTakenForAReceiverOutOfReach) {
    daemon.program().publish<MediaConversionManager>(std::make_shared<FakeConverter>(100s));
    sofa.answers["/Ask"].status = 401;
    beamSend({*makeFile("a.heic").as<std::string>()});
    expectOutput(90s, "Converting a.heic, since Sofa cannot show it.\n");
    expectFailure(20s, "Asking Sofa to accept a.jpg (7 bytes).\nSofa did not accept a.jpg.\n");
}

TEST_F(BeamSend, WhatWasNotOfferedIsNamed) {
    sofa.answers["/Ask"].status = 401;
    beamSend({file, *makeFile("b.pdf").as<std::string>(), "https://example.com/"});
    expectFailure(10s, asking + "Sofa did not accept a.txt.\nNot offered: b.pdf, https://example.com/\n");
}

TEST_F(BeamSend, AContactsNameMeansADeviceThatProvesIt) {
    signIn("me@example.com");
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@work.example", "ann@example.com"}});
    saveContact({.identifier = "E", .givenName = "Eve", .emailAddresses = {"eve@example.com"}});
    auto &stranger = addScripted("Ann"), &eve = addScripted("ANN", plainFlags, "eve@example.com");
    beamSend({file, "--to", "ann"});
    world.advance(10s);
    EXPECT_EQ(stranger.count("/Ask") + eve.count("/Ask"), 0u);
    const auto& ann = addScripted("Phone", plainFlags, "ann@example.com");
    world.advance(10s);
    EXPECT_EQ(ann.count("/Upload"), 1u);

    beamSend({file, "--to", "Ann (not a contact)"});
    world.advance(10s);
    EXPECT_EQ(stranger.count("/Upload"), 1u);
    EXPECT_EQ(eve.count("/Ask"), 0u);
}

TEST_F(BeamSend, AnyOtherNameMeansWhoHasItAndNeedsNoAnswer) {
    signIn("me@example.com");
    saveContact({.identifier = "C", .givenName = "Carla", .emailAddresses = {"carla@example.com"}});
    const auto& laptop = addScripted("Carlas-laptop");
    beamSend({file, "--to", "Carlas-laptop"});
    world.advance(10s);
    EXPECT_EQ(laptop.count("/Upload"), 1u);
    beamSend({file});
    type("2");
    world.advance(10s);
    EXPECT_EQ(laptop.count("/Upload"), 2u);
}

TEST_F(BeamSend, OnlyWithAnAccountItAsksAboutALoneStranger) {
    saveContact({.identifier = "S", .givenName = "Sofa"});
    beamSend({file});
    outputWithin(10s);
    EXPECT_EQ(sofa.count("/Upload"), 1u);

    signIn("me@example.com");
    beamSend({file});
    type(std::nullopt);
    expectFailure(10s,
                  "Only Sofa (not a contact) is near. Send there? [y/n] \n"
                  "beam: nothing was sent; --to \"Sofa (not a contact)\" names that device\n");
    EXPECT_EQ(sofa.count("/Upload"), 1u);
}

TEST_F(BeamSend, TheQuickerOfTwoWithOneNameIsNotTakenWithoutAQuestion) {
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    beamSend({file, "--to", "Sofa"});
    addScripted("sofa", plainFlags, "ann@example.com");
    expectOutput(2s, "1  Sofa\n2  Ann\nTo whom? [1-2] ");
}

TEST_F(BeamSend, AnOwnDeviceIsFoundByItsNameAlsoWhenAContactIsCalledSo) {
    const std::string me = "max@example.com";
    signIn(me);
    saveContact({.identifier = "M", .givenName = "Max", .emailAddresses = {me}});
    phone.run([] { *ContactStore().setMeCard("M"); });
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    auto &stranger = addScripted("Ann"), &own = addScripted("ANN", plainFlags, me);
    beamSend({file, "--to", "ann"});
    world.advance(10s);
    EXPECT_EQ(own.count("/Upload"), 1u);

    addScripted("Phone", plainFlags, "ann@example.com");
    outputWithin(0s);
    beamSend({file, "--to", "Ann"});
    type(std::nullopt);
    expectFailure(10s,
                  "1  Max (Model)\n2  Ann\nTo whom? [1-2] \n"
                  "beam: several devices nearby are called Ann; rename one there with \"device set name\"\n");
    EXPECT_EQ(stranger.count("/Ask"), 0u);
}

TEST_F(BeamSend, TheNameOfADeviceMeansThatOneOfAContactsDevices) {
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    auto &first = addScripted("Phone", plainFlags, "ann@example.com"),
         &second = addScripted("Pad", plainFlags, "ann@example.com");
    beamSend({file, "--to", "Pad"});
    world.advance(10s);
    EXPECT_EQ(first.count("/Ask"), 0u);
    EXPECT_EQ(second.count("/Upload"), 1u);
}

TEST_F(BeamSend, StrangersWithHugeNamesHideNobody) {
    for (char last = 'a'; last <= 'i'; ++last)
        addScripted(std::string("Loud") + last).answers["/Discover"].body =
            *plist::write(Dictionary{{kSFOperationReceiverComputerNameKey, std::string(1'000'000, last)}});
    beamSend({file, "--to", "Sofa"});
    world.advance(10s);
    EXPECT_EQ(sofa.count("/Upload"), 1u);
}

TEST(Batches, HoldNoMoreItemsThanOneOfferCanName) {
    std::vector<std::string> words(4002, "https://example.com/");
    words[1] = "mailto:ann@example.com";
    const std::vector<Batch> batches = *batchesOf(words);
    std::vector<std::size_t> sizes;
    for (const Batch& batch : batches) sizes.push_back(batch.links.size());
    EXPECT_EQ(sizes, (std::vector<std::size_t>{4000, 1, 1}));
}

TEST(Batches, AreCalledByWhatTheyHold) {
    const std::string password = "SharablePassword://ann:secret@example.";
    EXPECT_EQ(batchesOf({password + "org", password + "com"})->front().text(), "2 passwords");
    EXPECT_EQ(batchesOf({"https://a.example", "https://b.example"})->front().text(), "2 links");
}

TEST_F(BeamSend, ManyLongNamesGoInOffersThatAReceiverTakes) {
    Arguments arguments{"--to", "Sofa"};
    for (const std::string letters : {"xx", "\u0436"})
        for (int number = 100; number < 800; ++number) {
            std::string name = std::to_string(number);
            while (name.size() < 245) name += letters;
            std::ofstream(arguments.emplace_back(files / (name + ".txt")));
        }
    beamSend(arguments);
    world.advance(30s);
    std::vector<std::size_t> sizes;
    std::size_t fileCount = 0;
    for (const auto& request : sofa.requests) {
        if (request->path != "/Ask") continue;
        sizes.push_back(request->body.size());
        fileCount += plist::readDictionary(request->body)->get("Files", Array{}).size();
    }
    EXPECT_EQ(fileCount, 1400u);
    ASSERT_EQ(sizes.size(), 2u);
    EXPECT_TRUE(sizes[0] > 800'000 && sizes[0] < 1'000'000) << sizes[0];
}

TEST_F(BeamSend, WhatCannotBeSentOfAFolderKeepsNothingElseBack) {
    sofa.answers["/Ask"].held = true;
    makeFile("trip/kept", "");
    mkfifo((files / "trip/pipe").c_str(), ownerOnlyFile);
    beamSend({files / "trip", file, "--to", "Sofa"});
    world.advance(2s);
    sofa.answers["/Ask"] = {.status = 401};
    answer(sofa, "/Ask");
    expectFailure(0s,
                  "Asking Sofa to accept trip (0 bytes).\nSofa accepted.\n"
                  "Sofa has only a part of trip. 1 item could not be read: trip/pipe\n" +
                      asking + "Sofa did not accept a.txt.\n");
}

TEST_F(BeamSend, AReceiverThatCannotBeReachedIsGivenUp) {
    beamSend({file});
    network.setLinkUp("Sofa", "zplk0", false);
    expectFailure(35s, asking + "Sofa could not be reached.\n");
}

TEST_F(BeamSend, AReceiverThatHasLeftIsGivenUpSoon) {
    addScripted("Twin");
    beamSend({file});
    expectOutput(3s, "1  Sofa\n2  Twin\nTo whom? [1-2] ");
    sofa.program->kill();
    type("1");
    expectFailure(6s, "1\n" + asking + "Sofa did not get a.txt. The device is not there any more.\n");
}

TEST_F(BeamSend, AContactWhoDoesNotAnswerMayHaveNobodyAsking) {
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    addScripted("Phone", plainFlags, "ann@example.com").answers["/Ask"].held = true;
    beamSend({file, "--to", "Ann"});
    expectOutput(15s,
                 "Asking Ann to accept a.txt (7 bytes).\n"
                 "Ann has not answered yet. Is \"beam receive\" running there?\n");
}

TEST_F(BeamSend, CtrlCTellsWhenItComesTooLate) {
    addScripted("Pad", pipeliningFlags);
    for (ScriptedReceiver& receiver : scripted) {
        const std::string& name = receiver.node.displayName;
        SCOPED_TRACE(name);
        receiver.answers["/Ask"].held = true;
        for (const bool isAnswered : {false, true}) {
            beamSend({file, "--to", name});
            world.advance(5s);
            if (isAnswered) receiver.program->run(receiver.request("/Ask").respond);
            outputWithin(200ms);
            interrupt();
            expectOutput(0s, isAnswered ? "Too late: " + name + " has a.txt already.\n" : "Cancelled.\n");
        }
    }
}

TEST_F(BeamSend, AQuestionIsGivenUpWhenNobodyAnswers) {
    sofa.answers["/Ask"].held = true;
    beamSend({file});
    expectFailure(125s, asking + "No answer came from Sofa.\n");
}

TEST_F(BeamSend, AReceiverThatAnswersNonsenseHoldsNobodyForLong) {
    sofa.answers["/Ask"].body = toBytes("nonsense");
    beamSend({file});
    expectFailure(5min, asking + "No answer came from Sofa.\n");
}

TEST_F(BeamSend, AFileThatWentMissingMeanwhileIsNoSuccess) {
    sofa.answers["/Ask"].held = true;
    makeFile("trip/kept", "");
    makeFile("trip/lost", "");
    beamSend({files / "trip", "--to", "Sofa"});
    world.advance(2s);
    std::filesystem::remove(files / "trip/lost");
    answer(sofa, "/Ask");
    expectFailure(1s,
                  "Asking Sofa to accept trip (0 bytes).\nSofa accepted.\n"
                  "Sofa may have only a part of trip, which changed while it was sent.\n");
}

TEST_F(BeamSend, AFileThatIsMovedAwayOnceItHasLeftHasArrived) {
    addScripted("Pad", pipeliningFlags);
    scripted.back().answers["/Ask"].held = true;
    beamSend({file, "--to", "Pad"});
    world.advance(5s);
    std::filesystem::remove(files / "a.txt");
    answer(scripted.back(), "/Ask");
    EXPECT_TRUE(outputWithin(5s).ends_with("Done. Pad has a.txt (7 bytes in 1 second).\n"));
}

TEST_F(BeamSend, WhatTheDaemonLeftOutIsNamedThoughItIsBack) {
    sofa.answers["/Ask"].held = true;
    Arguments arguments{file, "--to", "Sofa"};
    for (char name = 'b'; name <= 'h'; ++name)
        arguments.push_back(*makeFile(name + std::string(".txt"), "").as<std::string>());
    const auto renameOthers = [&](const std::string& from, const std::string& to) {
        for (char name = 'b'; name <= 'h'; ++name) std::filesystem::rename(files / (name + from), files / (name + to));
    };
    beamSend(arguments);
    world.advance(2s);
    renameOthers(".txt", ".away");
    sofa.program->run(sofa.request("/Ask").respond);
    world.advance(100ms);
    renameOthers(".away", ".txt");
    expectFailure(2s,
                  "Asking Sofa to accept 8 items (7 bytes).\nSofa accepted.\n"
                  "25 % sent, 0 seconds left\n50 % sent, 0 seconds left\n75 % sent, 0 seconds left\n"
                  "Sofa has only a part of 8 items. 7 items could not be read: "
                  "b.txt, c.txt, d.txt, e.txt, f.txt and 2 more\n");
}

}  // namespace
