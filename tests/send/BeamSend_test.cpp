#include <sys/stat.h>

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
                  "Looking for devices nearby. Press Ctrl-C to end.\n"
                  "beam: found no device called Sofaa nearby, only Sofa. Did you mean Sofa?\n");
}

TEST_F(BeamSend, SaysThatThisDeviceHasNoNetwork) {
    for (const auto link : {"lan0", "zplk0"}) network.setLinkUp("phone", link, false);
    beamSend({file, "--to", "Couch"});
    const std::string output = outputWithin(30s);
    EXPECT_TRUE(output.ends_with(" This device has no network.\n")) << output;
}

TEST_F(BeamSend, ALongNameIsTakenAsItIsShownToo) {
    ScriptedReceiver& receiver = addScripted("a-host-whose-name-has-more-than-forty-letters");
    beamSend({file, "--to", "a-host-whose-name-has-more-than-forty-le..."});
    world.advance(10s);
    EXPECT_EQ(receiver.count("/Upload"), 1u);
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
                  "Looking for devices nearby. Press Ctrl-C to end.\n"
                  "Managed configuration has switched beaming off.\n");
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

TEST_F(BeamSend, AContactsNameIsNotSentToThoseWhoOnlyCallTheirDeviceSo) {
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    saveContact({.identifier = "E", .givenName = "Eve", .emailAddresses = {"eve@example.com"}});
    auto &stranger = addScripted("Ann"), &eve = addScripted("ANN", plainFlags, "eve@example.com");
    beamSend({file, "--to", "ann"});
    world.advance(10s);
    auto& ann = addScripted("Phone", plainFlags, "ann@example.com");
    world.advance(10s);
    EXPECT_EQ(stranger.count("/Ask") + eve.count("/Ask"), 0u);
    EXPECT_EQ(ann.count("/Upload"), 1u);
}

TEST_F(BeamSend, ToAStrangerWithAContactsNameItSendsOnlyAfterAQuestion) {
    saveContact({.identifier = "S", .givenName = "Sofa"});
    beamSend({file});
    type("n");
    expectFailure(10s,
                  "Only Sofa (not a contact) is near. Send there? [y/n] n\n"
                  "beam: nothing was sent; --to \"Sofa (not a contact)\" names that device\n");
    beamSend({file, "--to", "Sofa (not a contact)"});
    world.advance(10s);
    EXPECT_EQ(sofa.count("/Upload"), 1u);
}

TEST_F(BeamSend, TheQuickerOfTwoWithOneNameIsNotTakenWithoutAQuestion) {
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    beamSend({file, "--to", "Sofa"});
    addScripted("sofa", plainFlags, "ann@example.com");
    expectOutput(2s, "1  Sofa (not a contact)\n2  Ann\nTo whom? [1-2] ");
}

TEST_F(BeamSend, AnOwnDeviceThatIsCalledLikeAContactIsFoundAndToldFromHim) {
    const std::string me = "max@example.com";
    signIn(me);
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    auto &stranger = addScripted("Ann"), &pretender = addScripted("Eve"), &own = addScripted("ANN", plainFlags, me);
    pretender.answers["/Discover"].body =
        *plist::write(Dictionary{{kSFOperationReceiverComputerNameKey, "Ann (your own device)"}});
    const auto sendTo = [&](const std::string& name) {
        beamSend({file, "--to", name});
        EXPECT_TRUE(outputWithin(10s).ends_with(" has a.txt (7 bytes in 1 second).\n"));
    };
    sendTo("ann");
    EXPECT_EQ(own.count("/Upload"), 1u);

    const auto& ann = addScripted("Phone", plainFlags, "ann@example.com");
    for (const std::size_t round : {1, 2}) {
        beamSend({file, "--to", "Ann"});
        type(std::nullopt);
        expectFailure(10s,
                      "1  ANN (your own device)\n2  Ann (contact)\nTo whom? [1-2] \nbeam: several devices are called "
                      "Ann; name one with --to \"ANN (your own device)\" or --to \"Ann (contact)\"\n");
        sendTo("Ann (your own device)");
        sendTo("ann (Contact)");
        EXPECT_EQ(own.count("/Upload"), 1 + round);
        EXPECT_EQ(ann.count("/Upload"), round);

        // With a card of his own the user's devices are shown by his name.
        saveContact({.identifier = "M", .givenName = "Max", .emailAddresses = {me}});
        phone.run([] { *ContactStore().setMeCard("M"); });
    }
    EXPECT_EQ(stranger.count("/Ask") + pretender.count("/Ask"), 0u);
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

TEST_F(BeamSend, AQuestionIsGivenUpWhenNobodyAnswers) {
    sofa.answers["/Ask"].held = true;
    beamSend({file});
    expectFailure(125s, asking + "Sofa did not answer.\n");
}

TEST_F(BeamSend, AReceiverThatAnswersNonsenseHoldsNobodyForLong) {
    sofa.answers["/Ask"].body = toBytes("nonsense");
    beamSend({file});
    expectFailure(5min, asking + "Sofa did not answer.\n");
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
