#include <gmock/gmock.h>

#include <csignal>

#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/flicket-receive/TestWorkspace.h"
#include "Daemon/flicket/receiver/ReceiverRows.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/Providers.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/TestMonitor.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/net/MemoryNetwork.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/urls/Urls.h"
#include "tools/beam/Command.h"
#include "tools/cli/ScriptedTerminal.h"

namespace {

const std::string banner = "Devices nearby can see this one as \"Sofa\". Press Ctrl-C to end.\n";

// `beam receive` against conveyd with its real controller; the test plays the sender and the person.
struct BeamReceive : TestReceiving {
    BeamReceive() {
        moreRows = addReceiverRows;
        phone.setFact(facts::deviceName, "Sofa");
        phone.publishInEachProgram<Network>(network.host("phone"));
    }

    void beamReceive(Arguments arguments = {}) {
        if (!daemon) start();
        arguments.insert(arguments.begin(), "receive");
        terminal = std::make_shared<ScriptedTerminal>();
        beam = &phone.client(builtManifest("com.velmar.beam"),
                             [terminal = terminal, begin = std::get<Task>(parseBeamCommandLine(arguments))] {
                                 Program::current().publish<Terminal>(terminal);
                                 begin();
                             });
        world.settle();
    }

    void type(std::optional<std::string> line) {
        terminal->type(std::move(line));
        world.settle();
    }
    std::string output() { return terminal->takeOutput(); }
    std::string shown(const std::string& name) { return downloads / name; }
    std::string mode() {
        return daemon->run([] { return SDStatusMonitor::sharedMonitor()->discoverableMode(); });
    }
    Value storedMode() { return Defaults(daemonDefaultsDomain, phone.device).value(kSFOperationDiscoverableModeKey); }

    MemoryNetwork network{world.engine};
    std::shared_ptr<ScriptedTerminal> terminal;
    TestProgram* beam = nullptr;
};

TEST_F(BeamReceive, AsksOneQuestionAtATimeAndSaysWhereTheItemsLie) {
    beamReceive();
    EXPECT_EQ(output(), banner);
    Incoming trip = ask({"trip.mp4"});
    Incoming unwanted = ask({"a\x1b[2J\n.txt"}, {{kSFOperationSenderCompositeNameKey, "Ann Lee"}});
    type("perhaps");
    type("Y");
    type("n");
    upload(trip);
    EXPECT_EQ(output(),
              "Desk wants to send you a video. Accept? [y/n] perhaps\n"
              "Desk wants to send you a video. Accept? [y/n] Y\n"
              "Ann Lee wants to send you a [2J .txt. Accept? [y/n] n\n"
              "Declined. Nothing was kept.\n"
              "Receiving a video from Desk.\n"
              "Done. Added to Framehall, and saved as " +
                  shown("trip.mp4") + "\n");
    EXPECT_EQ(filesIn(downloads), Texts{"trip.mp4"});
    EXPECT_TRUE(unwanted.worker.expired());
}

TEST_F(BeamReceive, SaysAtItsStartWhatHidesTheDevice) {
    phone.setFact(facts::screenOn, false);
    beamReceive();
    EXPECT_EQ(output(), "Nobody nearby can see this device until its screen is on. Press Ctrl-C to end.\n");
    phone.setFact(facts::screenOn, true);
    for (const auto link : {"lan0", "zplk0"}) network.setLinkUp("phone", link, false);
    beamReceive();
    EXPECT_EQ(output(),
              "Only devices on this computer can see this one until there is a network. Press Ctrl-C to end.\n");
}

TEST_F(BeamReceive, GoesOnWhereTheDeviceMayYetBeSeen) {
    struct Hotspot : HotspotProvider {
        bool hotspotInUse() override { return inUse; }
        void disableTethering() override {}
        bool inUse = true;
    };
    const auto hotspot = std::make_shared<Hotspot>();
    phone.publishInEachProgram<HotspotProvider>(hotspot);
    const auto saidAtTheStart = [&] {
        beamReceive();
        world.advance(5s);
        return output();
    };
    EXPECT_EQ(saidAtTheStart(),
              "Nobody nearby can see this device until its hotspot is off; its screen asks about that. "
              "Press Ctrl-C to end.\n");
    phone.setFact(facts::receivingAllowed, false);
    hotspot->inUse = false;
    EXPECT_EQ(saidAtTheStart(),
              "Nobody can see this device now: its radios, its hotspot, its management or its account forbid it. "
              "`device account show` tells about the account. Press Ctrl-C to end.\n");
    phone.setFact(facts::receivingAllowed, true);
    world.advance(5s);
    EXPECT_EQ(output(), "This device can be seen again.\n");
}

TEST_F(BeamReceive, SaysWhenNobodyCanSeeTheDeviceForAWhile) {
    beamReceive();
    output();
    const auto said = [&](const Fact<bool>& fact, bool value, Duration wait) {
        phone.setFact(fact, value);
        world.advance(wait);
        return output();
    };
    EXPECT_EQ(said(facts::wifi, false, 10s),
              "Nobody can see this device now: its radios, its hotspot, its management or its account forbid it. "
              "`device account show` tells about the account.\n");
    EXPECT_EQ(said(facts::wifi, true, 10s), "This device can be seen again.\n");
    EXPECT_EQ(said(facts::receivingAllowed, false, 1s) + said(facts::receivingAllowed, true, 10s), "");
    daemon->restart();
    world.advance(10s);
    EXPECT_EQ(output(), "");
}

TEST_F(BeamReceive, WithYesItKeepsFilesInDownloadsAndPrintsLinks) {
    apps = {{.bundleIdentifier = "viewer", .documentTypes = {"text.plain"}}};
    const auto workspace = std::make_shared<NotingWorkspace>();
    phone.publishInEachProgram<Workspace>(workspace);
    beamReceive({"--yes"});
    Incoming files = ask({"a.txt", "b.txt"});
    upload(files);
    Incoming link = ask({"https://example.com/a?b"});
    upload(link);
    ask({"unknown:1"});
    EXPECT_EQ(output(), banner + "Desk wants to send you 2 files.\nReceiving 2 files from Desk.\nDone. Saved as\n  " +
                            shown("a.txt") + "\n  " + shown("b.txt") + "\n" +
                            "Desk wants to send you a link to example.com/a.\n"
                            "Receiving a link to example.com/a from Desk.\n"
                            "Done. Received https://example.com/a?b\n"
                            "Desk wants to send you a link that no app here opens.\n"
                            "Declined. Nothing was kept.\n");
    EXPECT_EQ(workspace->opened, Texts{});
}

TEST_F(BeamReceive, AsksWhetherAnAppShallOpenTheFilesAndElseOnlyKeepsThem) {
    apps = {{.bundleIdentifier = "viewer", .localizedName = "Viewer", .documentTypes = {"text.plain"}},
            {.bundleIdentifier = "editor", .localizedName = "Editor", .documentTypes = {"text.plain"}}};
    beamReceive();
    const struct {
        std::string name;
        Texts answers;
        std::string opened;  // by which app
    } cases[] = {{"a.txt", {"y"}, "viewer"}, {"b.txt", {"n", "y"}, "editor"}, {"c.txt", {"n", "n"}, ""}};
    for (const auto& [name, answers, opened] : cases) {
        output();
        Incoming incoming = ask({name});
        type("y");
        upload(incoming);
        std::string said = "Desk wants to send you " + name + ". Accept? [y/n] y\nReceiving " + name + " from Desk.\n";
        for (std::size_t index = 0; index < answers.size(); ++index) {
            said += "Open " + name + " with " + (index == 0 ? "Viewer" : "Editor") + "? [y/n] " + answers[index] + "\n";
            type(answers[index]);
        }
        EXPECT_EQ(output(), said + "Done. Saved as " + shown(name) + "\n");
        const Path apps = phone.device.libraryFolder() / "Apps";
        EXPECT_EQ(filesIn(apps / opened), opened.empty() ? filesIn(apps) : Texts{"Inbox/" + name});
    }
    Incoming unanswered = ask({"d.txt"});
    type("y");
    upload(unanswered);
    beam->signal(SIGINT);
    world.settle();
    EXPECT_EQ(filesIn(downloads), (Texts{"a.txt", "b.txt", "c.txt", "d.txt"}));
    EXPECT_EQ(filesIn(phone.device.libraryFolder() / "Apps").size(), 2u);
}

TEST_F(BeamReceive, PhotosThatCameBehindTheLockScreenAreToldOfOnce) {
    phone.setFact(facts::displayLayout, Array{"lock-screen"});
    start();
    Incoming photo = ask({"a.jpg"}, {{kSFOperationAutoAcceptKey, true}});
    upload(photo);
    beamReceive();
    EXPECT_EQ(output(), banner + "Done. Added to Framehall, and saved as " + shown("a.jpg") + "\n");
    EXPECT_EQ(removals.size(), 1u);
}

TEST_F(BeamReceive, SaysWhatWaitsForTheUnlockAndThatItGoesOnAfterTheEnd) {
    phone.setFact(facts::uiLocked, true);
    beamReceive({"--yes"});
    Incoming incoming = ask({"a.txt"});
    upload(incoming);
    EXPECT_TRUE(output().ends_with("Receiving a.txt from Desk.\nIt has arrived, and waits for `device unlock`.\n"));
    beam->signal(SIGINT);
    world.advance(5s);
    EXPECT_EQ(output(), "What has arrived is not in its place yet. That goes on without this command.\n");
    EXPECT_EQ(beam->exitStatuses(), std::vector{0});

    phone.setFact(facts::uiLocked, false);
    world.settle();
    EXPECT_EQ(filesIn(downloads), Texts{"a.txt"});
}

TEST_F(BeamReceive, AnImportCountsAlsoWhenItsAppCannotShowIt) {
    apps = {{.bundleIdentifier = "com.velmar.Framehall", .installed = false}};
    beamReceive({"--yes"});
    Incoming photo = ask({"a.jpg"});
    upload(photo);
    EXPECT_EQ(filesIn(phone.device.libraryFolder() / "Photos").size(), 1u);
    EXPECT_TRUE(output().ends_with("Done. Added to Framehall, and saved as " + shown("a.jpg") + "\n"));
}

TEST_F(BeamReceive, DismissesWhatHasFailedAndSaysWhy) {
    start();
    ask({"a.txt", "b.zip"});
    beamReceive();
    EXPECT_EQ(output(), banner +
                            "The transfer from Desk failed. Items of different kinds must be sent one kind at a time. "
                            "Nothing was kept.\n");

    Incoming withdrawn = ask({"a.txt"});
    report(withdrawn, kSFOperationEventCancelled);
    EXPECT_EQ(
        output(),
        "Desk wants to send you a.txt. Accept? [y/n] \nThe transfer from Desk was cancelled. Nothing was kept.\n");

    Incoming first = ask({"a.txt"}), next = ask({"b.txt"});
    report(first, kSFOperationEventCancelled);
    EXPECT_EQ(output(),
              "Desk wants to send you a.txt. Accept? [y/n] \nThe transfer from Desk was cancelled. Nothing was kept.\n"
              "Desk wants to send you b.txt. Accept? [y/n] ");
    type("n");
    output();

    Incoming large = ask({"trip.mp4"}, {{kSFOperationTotalBytesKey, 734'003'200}});
    type("y");
    output();
    fail(large, {std::string(SFOperationErrorDomain), kSFOperationErrorNotEnoughSpace});
    EXPECT_EQ(output(), "Too little free space for trip.mp4 (734 MB). Nothing was kept.\n");

    Incoming homeless = ask({"a.txt"});
    type("y");
    output();
    phone.setFact(facts::downloadsFolder, "/dev/null/in");
    fail(homeless, {std::string(SFOperationErrorDomain), kSFOperationErrorTransferFailed});
    EXPECT_EQ(output(),
              "The transfer from Desk failed. Nothing was kept.\nThis device cannot write into /dev/null/in: Not a "
              "directory. `device set downloads FOLDER` chooses another place.\n");
    EXPECT_EQ(removals.size(), 6u);
}

TEST_F(BeamReceive, FilesThatCannotBeSavedAreSavedOnceTheyCan) {
    beamReceive({"--yes"});
    Incoming incoming = ask({"a.txt"});
    phone.setFact(facts::downloadsFolder, "/dev/null/gone");
    upload(incoming);
    world.advance(60s);
    EXPECT_TRUE(output().ends_with(
        "\nIt has arrived, and is saved as soon as that is possible: /dev/null/gone: Not a directory.\n"));
    phone.setFact(facts::downloadsFolder, downloads.native());
    world.advance(60s);
    EXPECT_EQ(output(), "Done. Saved as " + shown("a.txt") + "\n");
}

TEST_F(BeamReceive, AnEndAfterTheSenderWasToldOfSuccessKeepsTheFiles) {
    beamReceive({"--yes"});
    Incoming incoming = ask({"a.txt"});
    arrive(incoming);
    beam->signal(SIGTERM);
    EXPECT_EQ(filesIn(downloads), Texts{"a.txt"});
    EXPECT_TRUE(output().ends_with("Done. Saved as " + shown("a.txt") + "\n"));
}

TEST_F(BeamReceive, EveryEndPutsTheOldModeBackAndDeclinesWhatIsOpen) {
    const struct {
        const char* name;
        std::function<void()> end;
        int status;
    } cases[] = {
        {"Ctrl-C", [&] { beam->signal(SIGINT); }, 0},
        {"terminal closed", [&] { beam->signal(SIGHUP); }, 0},
        {"killed", [&] { beam->signal(SIGTERM); }, 0},
        {"no input", [&] { type(std::nullopt); }, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        beamReceive();
        EXPECT_EQ(mode(), "Everyone");
        const Incoming running = ask({"a.txt"});
        type("y");
        const Incoming asked = ask({"b.txt"});
        c.end();
        EXPECT_EQ(beam->exitStatuses(), std::vector{c.status});
        EXPECT_EQ(mode(), "Off");
        EXPECT_TRUE(storedMode().isNull());
        EXPECT_TRUE(running.worker.expired() && asked.worker.expired());
    }
}

TEST_F(BeamReceive, GoesOnAfterARestartOfTheDaemon) {
    beamReceive({"--yes"});
    ask({"lost.txt"});
    output();
    daemon->restart();
    world.advance(5s);
    EXPECT_EQ(output(), "Stopped: conveyd has ended. What had arrived whole is saved at its next start.\n");
    EXPECT_EQ(mode(), "Everyone");
    Incoming incoming = ask({"a.txt"});
    upload(incoming);
    EXPECT_EQ(filesIn(downloads), Texts{"a.txt"});
    beam->signal(SIGINT);
    EXPECT_EQ(mode(), "Off");
}

TEST_F(BeamReceive, TheModeLastsUntilTheLastOneEndsHoweverItEndsAndIsNeverStored) {
    beamReceive();
    TestProgram& first = *beam;
    beamReceive();
    EXPECT_TRUE(storedMode().isNull());
    first.signal(SIGINT);
    EXPECT_EQ(mode(), "Everyone");
    beam->kill();
    world.settle();
    EXPECT_EQ(mode(), "Off");
}

TEST_F(BeamReceive, OneThatEndsLeavesToAnotherWhatThatCanAnswer) {
    const std::string question = "Desk wants to send you a.txt. Accept? [y/n] ";
    beamReceive();
    TestProgram& first = *beam;
    const auto firstTerminal = terminal;
    beamReceive();
    Incoming running = ask({"running.txt"});
    type("y");
    Incoming asked = ask({"a.txt"});
    firstTerminal->takeOutput();
    output();

    first.signal(SIGINT);
    EXPECT_EQ(first.exitStatuses(), std::vector{0});
    EXPECT_EQ(firstTerminal->takeOutput(), "\nAnother \"beam receive\" of this device still asks.\n");
    EXPECT_EQ(output(), "");
    type("y");
    upload(running);
    upload(asked);
    EXPECT_EQ(filesIn(downloads), (Texts{"a.txt", "running.txt"}));

    const Incoming last = ask({"b.txt"});
    beam->signal(SIGINT);
    EXPECT_TRUE(last.worker.expired());
}

TEST_F(BeamReceive, SaysAtItsStartWhatIsWrongWithTheFolder) {
    *makeFolders(downloads);
    *replaceFile(downloads / "com.velmar.Flicket", {});
    const std::pair<std::string, std::string> cases[] = {
        {"/dev/null/in", "/dev/null/in: Not a directory"},
        {"/proc", "/proc: No such file or directory"},
        {"rel", "rel: The path is not absolute"},
        {downloads, shown("com.velmar.Flicket") + ": Not a directory"}};
    for (const auto& [folder, complaint] : cases) {
        phone.setFact(facts::downloadsFolder, folder);
        beamReceive();
        EXPECT_EQ(output(),
                  "beam: cannot write into " + complaint + ". `device set downloads FOLDER` chooses another place\n");
        EXPECT_EQ(beam->exitStatuses(), std::vector{1});
    }
}

TEST_F(BeamReceive, ShowsSizeFoldersAndProgressAndNamesWhatDidNotCome) {
    beamReceive({"--yes"});
    output();
    const Array folders{Dictionary{{"FileName", "a"}, {"FileType", "base.folder"}, {"FileIsDirectory", true}},
                        Dictionary{{"FileName", "b"}, {"FileType", "base.folder"}, {"FileIsDirectory", true}}};
    Incoming incoming = ask({}, {{"Files", folders}, {"AnnouncedBytes", 80'000'000}});
    for (const int bytes : {1, 30'000'000, 31'000'000, 40'000'000})
        report(incoming, kSFOperationEventProgress,
               {{"TotalBytes", 80'000'000}, {"BytesCopied", bytes}, {"TimeRemaining", 3}});
    incoming.results.merge({{"LeftOut", Dictionary{{"count", 1}, {"firstNames", Array{std::string(200, 'b')}}}}});
    *makeFolders(incoming.folder / "Files/a");
    report(incoming, kSFOperationEventFinished, {{"Items", Array{fileURLForPath(incoming.folder / "Files/a")}}});
    EXPECT_EQ(output(),
              "Desk wants to send you 2 files (folders, 80 MB).\nReceiving 2 files from Desk.\n"
              "25 % received, 3 seconds left\n50 % received, 3 seconds left\n"
              "Only a part has come. Saved as " +
                  shown("a") + "\n1 item was announced, but did not come: " + std::string(200, 'b') + "\n");
    beam->signal(SIGINT);
    EXPECT_EQ(beam->exitStatuses(), std::vector{1});
}

TEST_F(BeamReceive, SaysThatTheConnectionIsLost) {
    beamReceive({"--yes"});
    Incoming trip = ask({"trip.mp4"});
    output();
    report(trip, kSFOperationEventProgress,
           {{"TotalBytes", 80'000'000}, {"BytesCopied", 16'000'000}, {"TimeRemaining", 3}});
    world.advance(6s);
    EXPECT_EQ(output(),
              "Receiving a video from Desk.\n20 % received. The connection seems to be lost; trying again.\n");
    upload(trip);
    world.advance(6s);
    EXPECT_EQ(output(), "Done. Added to Framehall, and saved as " + shown("trip.mp4") + "\n");
}

TEST_F(BeamReceive, NoAddressFillsTheTerminal) {
    beamReceive({"--yes"});
    Incoming link = ask({"https://example.com/" + std::string(300'000, 'x')});
    upload(link);
    EXPECT_LT(output().size(), 7000u);
}

TEST_F(BeamReceive, AsksFirstAboutTheAddressWithTheFewestQuestions) {
    beamReceive();
    for (int count = 0; count < 3; ++count) ask({"spam.txt"}, {{"SenderAddress", "192.0.2.6"}});
    ask({"real.txt"}, {{"SenderAddress", "192.0.2.7"}});
    type("n");
    EXPECT_NE(output().find("n\nDesk wants to send you real.txt. Accept?"), std::string::npos);
}

TEST_F(BeamReceive, KnownSendersComeFirstAndOneAnswerDeclinesAllStrangers) {
    beamReceive();
    output();
    std::vector<Incoming> strangers;
    for (const char* last : {"1", "2", "3"})
        strangers.push_back(ask({"spam.txt"}, {{"SenderAddress", std::string("192.0.2.") + last}}));
    const Incoming contacts = ask({"ann.txt"}, {{"SenderAddress", "192.0.2.1"}, {"VerifiableIdentity", true}});
    const Incoming own = ask({"own.txt"}, {{"SenderAddress", "192.0.2.1"}, {"SenderIsMe", true}});
    for (const char* answer : {"n", "y", "y", "None"}) type(answer);
    EXPECT_EQ(output(),
              "Desk wants to send you spam.txt. Accept? [y/n] n\n"
              "Desk wants to send you ann.txt. Accept? [y/n] \nDeclined. Nothing was kept.\n"
              "Desk wants to send you ann.txt. Accept? [y/n] y\n"
              "Desk wants to send you own.txt. Accept? [y/n] y\n"
              "Desk wants to send you spam.txt. Accept? [y/n, or \"none\" to all strangers] None\n"
              "Declined 2 questions. Nothing was kept.\n");
    for (const Incoming& stranger : strangers) EXPECT_TRUE(stranger.worker.expired());
    EXPECT_FALSE(contacts.worker.expired() || own.worker.expired());
    EXPECT_EQ(removals.size(), 3u);

    ask({"next.txt"});
    ask({"last.txt"}, {{"SenderAddress", "192.0.2.9"}});
    type("none");
    EXPECT_EQ(output(),
              "Desk wants to send you next.txt. Accept? [y/n] none\nDeclined 2 questions. Nothing was kept.\n");
}

TEST_F(BeamReceive, WhoeverLeavesBeforeHisTurnCostsNoLine) {
    start();
    Incoming early = ask({"early.txt"}, {{"VerifiableIdentity", true}});
    report(early, kSFOperationEventCancelled);
    beamReceive();
    EXPECT_EQ(output(), banner);
    ask({"first.txt"});
    output();
    Incoming next = ask({"next.txt"});
    report(next, kSFOperationEventCancelled);
    EXPECT_EQ(output(), "");
}

TEST_F(BeamReceive, WhoeverAcceptsHearsThatAnotherHasDeclined) {
    const std::string declined = "Declined by another \"beam receive\" of this device. Nothing was kept.\n";
    beamReceive();
    const auto other = terminal;
    beamReceive();
    for (const bool otherAnswers : {true, false}) {
        ask({"a.txt"});
        other->takeOutput();
        output();
        if (otherAnswers) other->type("y");  // both at once
        type("n");
        EXPECT_TRUE(output().ends_with("n\nDeclined. Nothing was kept.\n"));
        EXPECT_EQ(other->takeOutput(), (otherAnswers ? "y\n" : "\n") + declined);
    }
}

TEST_F(BeamReceive, WithAnAccountContactsOnlyIsSetAndPutBack) {
    const auto agent = std::make_shared<FakeAccountAgent>();
    phone.publishInEachProgram<AccountIdentityProvider>(agent);
    phone.setFact(facts::accountName, "ann@example.com");
    ASSERT_TRUE(AccountServerBag(phone.device).setServer({"https://localhost", "an anchor"}));
    beamReceive();
    EXPECT_EQ(mode(), "Everyone");
    beam->signal(SIGINT);
    EXPECT_EQ(mode(), "ContactsOnly");

    daemon->run([] { SDStatusMonitor::sharedMonitor()->setDiscoverableMode("Everyone"); });
    beamReceive({"--from-contacts"});
    EXPECT_EQ(output(), "Your contacts nearby can see this one as \"Sofa\". Press Ctrl-C to end.\n");
    EXPECT_EQ(mode(), "ContactsOnly");
    beam->signal(SIGINT);
    EXPECT_EQ(mode(), "Everyone");
}

TEST_F(BeamReceive, FromContactsFailsWithoutAnAccount) {
    phone.setFact(facts::accountName, "ann@example.com");  // as without a server, and so without a certificate
    beamReceive({"--from-contacts"});
    EXPECT_THAT(output(), testing::HasSubstr("`device account sign-in ADDRESS`"));  // at once
    EXPECT_EQ(beam->exitStatuses(), std::vector{1});
}

}  // namespace
