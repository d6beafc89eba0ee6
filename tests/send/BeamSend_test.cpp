#include <sys/stat.h>

#include <fstream>

#include "Daemon/flicket/sender/TestSender.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/archive/TestArchives.h"
#include "platform/contacts/ContactStore.h"
#include "platform/conversion/FakeConverter.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"
#include "tools/beam/Batch.h"
#include "tools/beam/Command.h"
#include "tools/cli/ScriptedTerminal.h"

namespace {

// The ends of `beam send` that take long to come, against conveyd in virtual time.
class BeamSend : public TestSender {
protected:
    void beamSend(Arguments arguments) {
        for (std::string& word : arguments) word = pathOfFileURL(word).value_or(word).native();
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

TEST_F(BeamSend, ContactsWhoseNamesBeginAlikeAreShownWhole) {
    signIn("max@example.com");
    for (const std::string address : {"alexander.smith@example.com", "alexander.smith@example.net"}) {
        saveContact(
            {.identifier = address, .givenName = "Alexander", .familyName = "Smith", .emailAddresses = {address}});
        addScripted("Phone-" + address.substr(24), plainFlags, address);
    }
    beamSend({file, "--to", "Alexander Smith (alexander.smith@example..."});
    expectOutput(3s,
                 "1  'Alexander Smith (alexander.smith@example.com)'\n2  'Alexander Smith "
                 "(alexander.smith@example.net)'\nTo whom? [1-2] ");
}

TEST_F(BeamSend, AMarkInADevicesOwnNameIsAnsweredByTheRealOne) {
    sofa.answers["/Discover"].body =
        *plist::write(Dictionary{{kSFOperationReceiverComputerNameKey, "Sofa (your own device)"}});
    sofa.answers["/Ask"].held = true;
    beamSend({file});
    expectOutput(10s, "Asking Sofa (your own device) (not a contact) to accept a.txt (7 bytes).\n");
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
    signIn("max@example.com");
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    saveContact({.identifier = "E", .givenName = "Eve", .emailAddresses = {"eve@example.com"}});
    const auto& eve = addScripted("ANN", plainFlags, "eve@example.com");
    beamSend({file, "--to", "ann"});
    type("n");
    expectOutput(10s, "Send to Eve? [y/n] n\nbeam: nothing was sent; --to Eve asks nothing\n");

    const auto &stranger = addScripted("Ann"), &ann = addScripted("Phone", plainFlags, "ann@example.com");
    beamSend({file, "--to", "ann"});
    world.advance(10s);
    EXPECT_EQ(stranger.count("/Ask") + eve.count("/Ask"), 0u);
    EXPECT_EQ(ann.count("/Upload"), 1u);
}

TEST_F(BeamSend, ACardThatIsCorrectedDuringTheQuestionCounts) {
    signIn("max@example.com");
    saveContact({.identifier = "C", .givenName = "Carl", .emailAddresses = {"eve@example.com"}});
    const auto& eve = addScripted("Phone", plainFlags, "eve@example.com");
    beamSend({file, "--to", "Phone"});
    world.advance(10s);
    saveContact({.identifier = "C", .givenName = "Carl", .emailAddresses = {"carl@example.com"}});
    type("y");
    expectFailure(10s,
                  "Send to Carl? [y/n] y\nYour contacts have changed meanwhile: send again.\nNot offered: a.txt\n");
    EXPECT_EQ(eve.count("/Ask"), 0u);
}

TEST_F(BeamSend, WhoHasOnlyALaterAddressOfACardDoesNotGetWhatIsForItsName) {
    signIn("max@example.com");
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com", "lee@example.com"}});
    const auto& brother = addScripted("Brother", plainFlags, "lee@example.com");
    beamSend({file, "--to", "Ann"});
    expectFailure(
        30s,
        "Looking for devices nearby. Press Ctrl-C to end.\nbeam: found no device called Ann nearby, only 'Sofa "
        "(not a contact)', 'Ann (lee@example.com)'. Is \"beam receive\" running there? If it is, a firewall may "
        "block UDP 5353 or TCP 8770.\n");
    beamSend({file, "--to", "Ann (lee@example.com)"});
    world.advance(10s);
    EXPECT_EQ(brother.count("/Upload"), 1u);
}

TEST_F(BeamSend, WhereThereAreAccountsAStrangerGetsNothingWithoutAQuestion) {
    signIn("max@example.com");
    for (const Arguments& arguments : {Arguments{file}, {file, "--to", "Sofa"}, {"https://example.com/"}}) {
        beamSend(arguments);
        type(std::nullopt);
        expectFailure(10s,
                      "Send to Sofa (not a contact)? [y/n] \n"
                      "beam: nothing was sent; --to 'Sofa (not a contact)' asks nothing\n");
    }
    EXPECT_EQ(sofa.count("/Ask"), 0u);
    beamSend({file, "--to", "Sofa (not a contact)"});
    outputWithin(10s);
    EXPECT_EQ(sofa.count("/Upload"), 1u);

    addScripted("Twin");
    beamSend({file});
    type("sofa");
    expectOutput(10s,
                 "1  'Sofa (not a contact)'\n2  'Twin (not a contact)'\nTo whom? [1-2] sofa\n"
                 "Send to Sofa (not a contact)? [y/n] ");
}

TEST_F(BeamSend, ASendThatWaitsForAContactEndsAtTheSignOut) {
    signIn("max@example.com");
    beamSend({file, "--to", "Bob"});
    world.advance(3s);
    *AccountServerBag(phone.device).setServer({});
    addScripted("Bob");
    expectFailure(3s, "beam: this device was signed out; send again\n");
}

TEST_F(BeamSend, ABlockedContactIsAStranger) {
    signIn("max@example.com");
    phone.run([] {
        *ContactStore().save({.identifier = "M", .givenName = "Mal", .emailAddresses = {"mal@example.com"}},
                             ContactStore::Blocked::yes);
    });
    addScripted("Bob", plainFlags, "mal@example.com");
    beamSend({file});
    expectOutput(3s, "1  'Sofa (not a contact)'\n2  'Bob (not a contact)'\nTo whom? [1-2] ");
    type("2");
    expectOutput(1s, "2\nSend to Bob (not a contact)? [y/n] ");
}

TEST_F(BeamSend, TheQuickerOfTwoWithOneNameIsNotTakenWithoutAQuestion) {
    signIn("max@example.com");
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    beamSend({file, "--to", "Sofa"});
    addScripted("sofa", plainFlags, "ann@example.com");
    expectOutput(2s, "1  'Sofa (not a contact)'\n2  Ann\nTo whom? [1-2] ");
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
    // It may have been lost, and renamed like her.
    beamSend({file, "--to", "ann"});
    type("y");
    EXPECT_TRUE(outputWithin(10s).starts_with("Send to ANN (your own device)? [y/n] y\n"));
    EXPECT_EQ(own.count("/Upload"), 1u);

    const auto& ann = addScripted("Phone", plainFlags, "ann@example.com");
    for (const std::size_t round : {1, 2}) {
        beamSend({file, "--to", "Ann"});
        type(std::nullopt);
        expectFailure(
            10s,
            "1  'ANN (your own device)'\n2  'Ann (contact)'\nTo whom? [1-2] \nbeam: several devices are called "
            "Ann; name one with --to 'ANN (your own device)' or --to 'Ann (contact)'\n");
        sendTo("Ann (your own device)");
        sendTo("ann (Contact)");
        EXPECT_EQ(own.count("/Upload"), 1 + round);
        EXPECT_EQ(ann.count("/Upload"), round);

        // With a card of his own the user's devices are shown by his name.
        saveContact({.identifier = "M", .givenName = "Max", .emailAddresses = {me}});
        phone.run([] { *ContactStore().setMeCard("M"); });
    }
    phone.run([] { *ContactStore().save({.identifier = "A", .givenName = "Ann"}); });
    beamSend({file, "--to", "Ann"});
    type("n");
    expectFailure(3s, "Send to Max (Model)? [y/n] n\nbeam: nothing was sent; --to 'Max (Model)' asks nothing\n");
    sendTo("Max");
    EXPECT_EQ(stranger.count("/Ask") + pretender.count("/Ask"), 0u);
}

TEST_F(BeamSend, AnOwnDeviceThatIsCalledLikeAContactWithAnAddressGetsNothingWithoutAQuestion) {
    signIn("max@example.com");
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    addScripted("Lost", plainFlags, "max@example.com").answers["/Discover"].body =
        *plist::write(Dictionary{{kSFOperationReceiverComputerNameKey, "Ann (ann@example.com)"}});
    beamSend({file, "--to", "Ann (ann@example.com)"});
    expectOutput(10s, "Send to Ann (ann@example.com) (your own device)? [y/n] ");
}

TEST_F(BeamSend, TheNameOfADeviceMeansThatOneOfAContactsDevicesAndRunsNothingWhenItIsPasted) {
    saveContact({.identifier = "A", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    auto &first = addScripted("Phone", plainFlags, "ann@example.com"),
         &second = addScripted("Pad`id`", plainFlags, "ann@example.com");
    beamSend({file, "--to", "Pad`id`"});
    type("y");
    EXPECT_TRUE(outputWithin(10s).starts_with("Send to Ann (Pad_id_)? [y/n] y\n"));
    beamSend({file, "--to", "Ann (Pad_id_)"});
    world.advance(10s);
    EXPECT_EQ(first.count("/Ask"), 0u);
    EXPECT_EQ(second.count("/Upload"), 2u);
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

TEST_F(BeamSend, NoLinkLeadsToAFile) {
    std::filesystem::create_directories(files / "https:/maps.example");
    const Path before = std::filesystem::current_path();
    std::filesystem::current_path(files);
    EXPECT_EQ((*batchesOf({"https://maps.example/../../a.txt"}))[0].files.size(), 0u);
    EXPECT_EQ((*batchesOf({"a.txt"}))[0].files.size(), 1u);
    EXPECT_FALSE(batchesOf({"file:///etc/hostname"})) << "others' lists of links may have one";
    std::filesystem::current_path(before);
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
                  "Sofa has only a part of trip. 1 item could not be sent: trip/pipe\n" +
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
                  "Sofa has only a part of 8 items. 7 items could not be sent: "
                  "b.txt, c.txt, d.txt, e.txt, f.txt and 2 more\n");
}

}  // namespace
