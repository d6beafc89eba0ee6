/*
 * Drives the receiver through whole transfers, as a sender and a user would. Tests write raw
 * requests to a simulated connection, accept or decline through the operation, and move the
 * simulated time on where something has to run out. They then compare what the sender was
 * answered, which events the client got, what lies in the receive folder and what the metrics say.
 * In the event strings 2 is the question, 6 the acceptance, 5 the start, 7 progress, 9 the finish,
 * 4 a sender who left and 10 an error, followed by its code.
 */
#include <algorithm>

#include "Daemon/flicket/archive/SpaceBudget.h"
#include "Daemon/flicket/receiver/TestReceiver.h"
#include "Daemon/flicket/support/CurrentPeers.h"
#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/metrics/FlicketRecords.h"
#include "Daemon/metrics/MetricIdentifiers.h"
#include "Daemon/status/images/ImageHelpers.h"
#include "platform/power/PowerAssertions.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/SFLeftOutItems.h"

namespace {

using testArchives::Tree;

// Starts the daemon and keeps the requests that most transfers here are made of. The order of the
// fields matters: upload is built from archive and has to come after it.
struct Connection : TestReceiver {
    Connection() { startDaemon(); }

    // The transfers that are in the metrics, as "1" or the error's code.
    std::string reported() const {
        // Each result is followed by a space, so two successes read "1 1 ".
        std::string results;
        for (const Dictionary& result :
             RecordedMetrics(phone.folder).records<QMTSharingFlicketTransferResult>(metricID::flicketTransferResult))
            results += result.get("success", false) ? "1 " : std::to_string(result.get("errorCode", 0)) + " ";
        return results;
    }

    // Whatever way a transfer has ended.
    void expectAllReleased() {
        // Gives delayed work time to end. Afterwards the beaming queue must run again, no peer may
        // be listed as current and nothing may keep the device awake.
        world.advance(4s);
        EXPECT_TRUE(beamingQueueRuns());
        EXPECT_FALSE(daemon->run(copyCurrentPeerInfo));
        EXPECT_TRUE(daemon->run([] { return PowerAssertions::current()->held().empty(); }));
    }

    // The host stays set for later connections. One that is ended on arrival gets no bytes, so
    // callers can go on to look at its statuses.
    Sender& sendFrom(const std::string& host, const std::string& bytes) {
        senderHost = host;
        Sender& sender = connect();
        if (!sender.ended) sender.write(bytes);
        return sender;
    }

    // Each transfer has a folder named after its session, with the items under "Files".
    Value urlOfReceived(const std::string& name) {
        return fileURLForPath(canonical(phone.folder) / "Downloads/com.velmar.Flicket" / transfer().sessionID /
                              "Files" / name);
    }

    const std::string ask = message("/Ask", askFor({"a.txt"}));
    const std::string archive = archiveOf({{"a.txt", "alpha"}});
    // The total is the size of "alpha", five bytes, and not that of the archive.
    const std::string upload =
        request("/Upload", archive, {{"Content-Type", "application%2Fx-cpio"}, {"TotalBytes", "5"}});
    // Both hold the same files; the "Accepted" mark is what tells a kept transfer from one that
    // merely arrived.
    const Tree arrived{{"Files", "/"}, {"Files/a.txt", "alpha"}};
    const Tree kept{{"Accepted", ""}, {"Files", "/"}, {"Files/a.txt", "alpha"}};
};

TEST_F(Connection, FilesArriveAfterTheUserHasAccepted) {
    Sender& sender = connect();
    sender.write(ask);
    EXPECT_EQ(transfer().events, "2");
    // While the user is being asked the sender hears nothing, and the beaming queue is suspended.
    EXPECT_EQ(sender.statuses(), "");
    EXPECT_FALSE(beamingQueueRuns());
    const Dictionary asked = transfer().resultsOf[2];
    EXPECT_EQ(asked.at("SenderCompositeName"), "Desk");
    EXPECT_EQ(asked.at("SenderIsMe"), false);
    EXPECT_TRUE(asked.find<Bytes>("SenderIcon"));
    // Nothing marks the sender as the user's own device, so accepting is left to the user.
    EXPECT_FALSE(asked.contains("AutoAccept") || asked.contains("VerifiableIdentity"));

    accept({{"ReceiverUserReplyData", Bytes{7}}});
    EXPECT_EQ(sender.message(), (Dictionary{{"ReceiverComputerName", "Sofa"},
                                            {"ReceiverModelName", "Linux computer"},
                                            {"ReceiverUserReplyData", Bytes{7}}}));
    sender.write(request("/Upload", archive, {{"Expect", "100-continue"}, {"TotalBytes", "5"}}));

    EXPECT_EQ(transfer().events, "2 6 5 7 9");
    // One 200 for the "Ask", the 100 that the upload waits for, and one 200 for the upload.
    EXPECT_EQ(sender.statuses(), "200 100 200 end");
    EXPECT_EQ(transfer().resultsOf[7].get("BytesCopied", 0), 5);
    EXPECT_EQ(transfer().resultsOf[9].at("Items"), Array{urlOfReceived("a.txt")});
    EXPECT_EQ(received(), kept);
    EXPECT_EQ(reported(), "1 ");
    expectAllReleased();
}

TEST_F(Connection, APipelinedUploadIsCompleteBeforeTheAnswerAndWaitsBehindIt) {
    Sender& sender = connect();
    sender.write(ask + upload);
    // The archive is unpacked already, but no mark is set and no answer may leave before that to
    // the "Ask".
    EXPECT_EQ(sender.statuses(), "");
    EXPECT_EQ(received(), arrived);

    accept();
    // There is no 7: the archive was through before the transfer had started, and progress from
    // before the start is not announced.
    EXPECT_EQ(transfer().events, "2 6 5 9");
    EXPECT_EQ(sender.statuses(), "200 200 end");
    EXPECT_EQ(transfer().resultsOf[9].at("Content-Type"), "application/x-cpio");
    EXPECT_EQ(received(), kept);
    expectAllReleased();
}

TEST_F(Connection, WhatIsWholeAndAcceptedIsKeptThoughTheSenderCannotHearOfIt) {
    connect().write(ask + upload);
    network.silenceConnections("desk");
    accept({{"ReceiverUserReplyData", Bytes(1 << 20)}});  // more than can leave unread
    // The start is reported once the answer to the "Ask" has left, and this one is stuck. The
    // acceptance itself is reported at once.
    EXPECT_EQ(transfer().events, "2 6");
    world.advance(30s);
    // The connection is given up after the silence, but the items were whole and accepted, so the
    // transfer finishes instead of failing.
    EXPECT_EQ(transfer().events, "2 6 9");
    EXPECT_EQ(received(), kept);
    expectAllReleased();
}

TEST_F(Connection, LinksFinishWithSimulatedProgressThoughWirelessAndSenderHaveGone) {
    Sender& sender = connect();
    // Of the five entries just the https address is fit to be taken: the others are a word, an
    // address without a usable scheme, a number and a file URL.
    sender.write(
        message("/Ask", askFor({}, {"word", "example.com/a:b", 5, "https://example.com/", "FILE:///etc/passwd"})));
    daemon->run([&] { transfer().operation->resume(); });
    // Half of one simulated pause, so that Wi-Fi and sender go before the first step of progress.
    world.advance(50ms);
    phone.setFact(facts::wifi, false);
    sender.hangUp();

    EXPECT_EQ(transfer().events, "2 6 5 7 7 7 7 7 9");
    std::vector<std::pair<int, int>> steps;
    for (const Dictionary& step : transfer().progress)
        steps.emplace_back(step.get("BytesCopied", -1), step.get("TimeRemaining", -1));
    // The remainder of 128 / 5 is spread over the steps, which is why they grow by 25 or 26.
    EXPECT_EQ(steps, (decltype(steps){{25, 1}, {51, 1}, {76, 1}, {102, 0}, {128, 0}}));
    EXPECT_EQ(transfer().resultsOf[5].get("TotalBytes", 0), 128);
    EXPECT_EQ(transfer().resultsOf[9].at("Items"), Array{"https://example.com/"});
    expectAllReleased();
}

TEST_F(Connection, NothingStaysOfATransferThatWasNotAccepted) {
    struct Ending {
        const char* name;
        std::function<void(Sender&)> happen;
        std::string events, statuses;
    };
    const Ending endings[] = {
        {"declined", [&](Sender&) { decline(); }, "2", "401 end"},
        {"the sender hangs up", [](Sender& sender) { sender.hangUp(); }, "2 4", "end"},
        {"the sender falls silent", [&](Sender&) { world.advance(301s); }, "2 10:-1", "end"},
        {"Wi-Fi is switched off",
         [&](Sender&) {
             // Switched on again so that the next round has a network to connect through.
             phone.setFact(facts::wifi, false);
             world.advance(1s);
             phone.setFact(facts::wifi, true);
         },
         "2 10:-7", "401 end"},
    };
    for (const Ending& ending : endings) {
        // Each ending is tried with no upload, with one that lacks its last 90 bytes and with a
        // complete one, which makes twelve rounds. What has been unpacked by then must be gone in
        // each of them.
        for (const std::string& behind : {std::string(), upload.substr(0, upload.size() - 90), upload}) {
            SCOPED_TRACE(ending.name + (" after " + std::to_string(behind.size())));
            Sender& sender = connect();
            sender.write(ask + behind);
            ending.happen(sender);
            EXPECT_EQ(transfer().events, ending.events);
            EXPECT_EQ(sender.statuses(), ending.statuses);
            EXPECT_EQ(received(), Tree{});
            expectAllReleased();
        }
    }
}

TEST_F(Connection, TheMainQueueDoesNotWaitUntilManyUnwantedFilesAreDeleted) {
    connect().write(ask + upload);
    EXPECT_EQ(received(), arrived);
    daemon->run([&] {
        // Checked within the same call on the daemon, before other work can run: the folder has
        // merely been renamed by then. The deleting happens later, and settle() waits for it.
        std::exchange(transfer().operation, nullptr)->invalidate();
        EXPECT_EQ(received()[transfer().sessionID + ".discarded/Files/a.txt"], "alpha");
    });
    world.settle();
    EXPECT_EQ(received(), Tree{});
}

TEST_F(Connection, WhatIsOutOfOrderOrUnfitNeverReachesTheUser) {
    // A null value takes the key out of the body, so that one helper covers both wrong and missing
    // values.
    const auto askWith = [&](std::string_view key, Value value) {
        Dictionary body = askFor({"a.txt"});
        body[key] = value;
        if (value.isNull()) body.erase(key);
        return message("/Ask", body);
    };
    // Exactly as long as a body may be. One more "x" has to be answered as a failure to read, with
    // 500 and error -1, not as a refusal.
    const std::string largest(kFlicketBodySizeMax, 'x');
    struct Case {
        const char* name;
        // For requests that are turned away in the ordinary way. Bodies that are too large report
        // -1 instead.
        std::string bytes, statuses, events = "10:89";
    };
    // Where an upload is pipelined behind a bad "Ask", a single answer goes out: the refusal ends
    // the connection before the upload gets one.
    const Case cases[] = {
        {"another method", request("/Discover", "", {}, "GET"), "400 end"},
        {"other letter case", request("/discover", ""), "400 end"},
        {"no name", request("/", ""), "400 end"},
        {"upload first", upload, "400 end"},
        {"ask behind discover", request("/Discover", "") + ask, "200 end"},
        {"the largest discover", request("/Discover", largest), "200 end"},
        {"a larger discover", request("/Discover", largest + "x"), "500 end", "10:-1"},
        {"a larger ask", request("/Ask", largest + "x"), "500 end", "10:-1"},
        {"no property list", request("/Ask", "nonsense") + upload, "401 end"},
        {"no sender", askWith("SenderID", {}) + upload, "401 end"},
        {"a short identifier", askWith("SenderID", "abc"), "401 end"},
        {"a number for a name", askWith("SenderComputerName", 5), "401 end"},
        {"an empty name", askWith("SenderComputerName", ""), "401 end"},
        {"an endless name", askWith("SenderComputerName", std::string(20'000, 'x')), "401 end"},
        {"only unfit entries", askWith("Files", Array{5, Dictionary{}, Dictionary{{"FileName", 5}}}), "401 end"},
        {"only a file URL", message("/Ask", askFor({}, {"file:///etc/passwd"})), "401 end"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Sender& sender = connect();
        sender.write(c.bytes);
        EXPECT_EQ(sender.statuses(), c.statuses);
        EXPECT_EQ(transfer().events, c.events);
        EXPECT_EQ(received(), Tree{});
    }

    // The last five bytes of the question are missing when the sender leaves, so there is no
    // question to show and the refusal is the only event.
    Sender& halfway = connect();
    halfway.write(ask.substr(0, ask.size() - 5));
    halfway.hangUp();
    EXPECT_EQ(transfer().events, "10:89");
    EXPECT_EQ(received(), Tree{});
    expectAllReleased();
}

TEST_F(Connection, AnAcceptanceCoversOnlyTheFirstAsk) {
    // Either kind of second request ends a transfer that was accepted already, and the upload
    // behind it is not taken.
    for (const std::string& further : {message("/Ask", askFor({"b.txt"})), request("/Discover", "")}) {
        Sender& sender = connect();
        sender.write(ask);
        accept();
        sender.write(further + upload);
        EXPECT_EQ(sender.statuses(), "200 400 end");
        EXPECT_EQ(transfer().events, "2 6 5 10:89");
    }
}

TEST_F(Connection, AnAcceptanceBeforeTheQuestionCountsForNothing) {
    Sender& sender = connect();
    // The state is not yet at shown, so handleAcceptance() has to ignore this. Otherwise the
    // question would be answered before the user has seen it.
    accept();
    sender.write(ask);
    EXPECT_EQ(transfer().events, "2");
    EXPECT_EQ(sender.statuses(), "");
}

TEST_F(Connection, OnlyAClientGetsIconsThatCanBeDrawnAndThoseOfFilesOnlyUntilTheTransferHasStarted) {
    // The event of the listener supplies the properties from which the receiving client is started
    // below.
    const Client& listening = runOperation(kSFOperationKindListener, {}, "com.velmar.filewell");
    for (const bool files : {true, false}) {
        Dictionary body = files ? askFor({"a.txt"}) : askFor({}, {"https://example.com/"});
        // The first icon is a real image; the second is three bytes that no decoder can draw and
        // has to be left out of all events.
        body.merge({{"FileIcon", *copyImageData(Image::blank(8, 8))}, {"SmallFileIcon", Bytes{1, 2, 3}}});
        Sender& sender = connect();
        Dictionary incoming = listening.events.back().second;
        incoming.merge({{"BundleID", "com.velmar.filewell"}, {"SessionID", "895618A1-F511-4479-8410-52A05627C575"}});
        const Client& client = runOperation(kSFOperationKindReceiver, incoming);
        // Used twice: before the question comes and again as its acceptance.
        const auto resume = [&] { client.operation->resume(); };
        daemon->run(resume);
        sender.write(message("/Ask", body) + (files ? upload : ""));
        daemon->run(resume);
        world.advance(2s);

        std::map<int, std::string> icons;
        // Collects for each event number which icon keys its results carried.
        for (const auto& [event, results] : client.events)
            for (const auto key : {"FileIcon", "SmallFileIcon"})
                if (results.contains(key)) icons[event] += key;
        EXPECT_EQ(icons[2], "FileIcon");
        EXPECT_EQ(icons[5], "FileIcon");
        // Files lose their icons right after the start, whereas links keep them to the finish.
        EXPECT_EQ(icons[9], files ? "" : "FileIcon");
    }
}

TEST_F(Connection, AnItemThatIsNamedAgainAndAgainIsNotOffered) {
    EXPECT_EQ(sendFrom("desk", message("/Ask", askFor({}, Array(10'001, "tel:1")))).statuses(), "401 end");
    EXPECT_EQ(transfer().events, "10:89");
}

TEST_F(Connection, OnlyFilesKeepTheDeviceAwakeUntilTheAnswer) {
    for (const bool files : {true, false}) {
        connect().write(files ? ask : message("/Ask", askFor({}, {"https://example.com/"})));
        // Long enough for the device to fall asleep if nothing held it. With files one assertion
        // is held while the user decides, with links none.
        world.advance(10s);
        EXPECT_EQ(transfer().events, "2");
        EXPECT_EQ(daemon->run([] { return PowerAssertions::current()->held().size(); }), files ? 1u : 0u);
        decline();
        expectAllReleased();
    }
}

TEST_F(Connection, PreferencesForTestsChangeTheAnswers) {
    // The preferences show in turn in the XML answer to the "Ask", in the 417 although there is
    // room, and in its empty body, which would otherwise be one zero byte.
    for (const auto key : {"EnableXML", "TestDiskFull", "EnableBugs"}) phone.setPreference(key, true);
    Sender& sender = connect();
    sender.write(ask);
    accept();
    EXPECT_TRUE(sender.answers().at(0).body.starts_with("<?xml"));
    sender.write(request("/Upload", archive, {{"Expect", "100-continue"}}));
    EXPECT_EQ(sender.statuses(), "200 417 end");
    EXPECT_EQ(sender.answers().back().body, "");
}

TEST_F(Connection, OnlyKnownKeysWithValuesOfTheirTypeAreTaken) {
    Dictionary body = askFor({});
    // One entry of four survives, without its type, since 1 is no string, and with "no" read as
    // false. A number, a name of 256 characters and a name with a slash are dropped.
    body.merge({{"Files", Array{5, Dictionary{{"FileName", "a"}, {"FileType", 1}, {"FileIsDirectory", "no"}},
                                Dictionary{{"FileName", std::string(256, 'a')}}, Dictionary{{"FileName", "a/a"}}}},
                {"AutoAccept", true},
                {"VerifiableIdentity", true},
                {"BundleID", 5},
                {"FileIcon", *copyImageData(Image::blank(8, 8))}});
    connect().write(request("/Ask", asText(*plist::write(body, plist::Format::xml))));

    const Dictionary asked = transfer().resultsOf[2];
    EXPECT_EQ(asked.at("Files"), (Array{Dictionary{{"FileName", "a"}, {"FileIsDirectory", false}}}));
    // The first two are for the receiver to decide and are not taken from a sender. The bundle
    // identifier has the wrong type, and the icon is left out because no client has asked for it.
    for (const auto key : {"AutoAccept", "VerifiableIdentity", "BundleID", "FileIcon"})
        EXPECT_FALSE(asked.contains(key)) << key;
}

TEST_F(Connection, ATypeThatTheNameBeliesIsNotBelieved) {
    // A told type holds if the name agrees with it, as "base.data" does for "a.jpg", or if the
    // name has no extension to contradict it. The ending of "a.sh" outweighs a claim to be an
    // image, an unknown ending leads to "base.data", and a folder is a folder whatever was told.
    const struct {
        std::string name, told;
        bool isFolder;
        std::string taken;
    } cases[] = {
        {"a.jpg", "image.jpeg", false, "image.jpeg"},
        {"a.jpg", "base.data", false, "base.data"},
        {"a.sh", "image.jpeg", false, "text.shell-script"},
        {"a.unknown", "image.jpeg", false, "base.data"},
        {"a", "base.folder", true, "base.folder"},
        {"a", "image.jpeg", false, "image.jpeg"},
        {"a", "com.velmar.codeyard-item", false, "base.data"},
        {"a.jpg", "image.jpeg", true, "base.folder"},
        {"a", "com.example.own", false, "com.example.own"},
    };
    Array files;
    for (const auto& c : cases)
        files.push_back(Dictionary{{"FileName", c.name}, {"FileType", c.told}, {"FileIsDirectory", c.isFolder}});
    Dictionary body = askFor({});
    body["Files"] = files;
    connect().write(message("/Ask", body));
    const Array taken = transfer().resultsOf[2].get("Files", Array{});
    // Compared by position, so this also requires that the order of the files is kept.
    for (std::size_t index = 0; index < std::size(cases); ++index)
        EXPECT_EQ(taken.at(index).as<Dictionary>()->at("FileType"), cases[index].taken) << cases[index].name;
}

TEST_F(Connection, AnUploadNeedsRoomAndAWholeArchive) {
    // No disk has this much room. With another "0" behind it the number no longer fits, is taken
    // as the largest one and has to fail in the same way.
    const std::string huge = std::to_string(INT64_MAX);
    struct Case {
        std::string upload, statuses, events;
    };
    const Case cases[] = {
        {request("/Upload", archive, {{"TotalBytes", huge}, {"Expect", "100-continue"}}), "200 417 end", "2 6 5 10:-2"},
        {request("/Upload", archive, {{"TotalBytes", huge}}), "200 507 end", "2 6 5 10:-2"},
        {request("/Upload", archive, {{"TotalBytes", huge + "0"}}), "200 507 end", "2 6 5 10:-2"},
        {request("/Upload", archive.substr(0, 20)), "200 500 end", "2 6 5 10:-1"},
    };
    for (const Case& c : cases) {
        for (const bool pipelined : {false, true}) {
            SCOPED_TRACE(c.statuses + (pipelined ? ", pipelined" : ""));
            Sender& sender = connect();
            sender.write(pipelined ? ask + c.upload : ask);
            EXPECT_EQ(transfer().events, "2");
            accept();
            if (!pipelined) sender.write(c.upload);
            EXPECT_EQ(sender.statuses(), c.statuses);
            // The length comes from the comparison: one zero byte for the 417 and no body for the
            // other answers.
            EXPECT_EQ(sender.answers().back().body, std::string(c.statuses == "200 417 end", '\0'));
            // A pipelined upload has failed before the start could be reported, so the 5 is
            // missing: "2 6 5 10:-2" becomes "2 6 10:-2".
            EXPECT_EQ(transfer().events, pipelined ? "2 6 10" + c.events.substr(c.events.find(':')) : c.events);
            EXPECT_FALSE(received().contains("Files/a.txt"));
        }
    }
    // Three uploads without room and one cut archive, each sent in both ways. The cut archive
    // counts as 5 here, though its event carries -1.
    EXPECT_EQ(reported(), "-2 -2 -2 -2 -2 -2 5 5 ");
    expectAllReleased();
}

TEST_F(Connection, ATotalThatIsNegativeOrNoNumberIsNone) {
    for (const char* total : {"-5", "many"}) {
        // Sent without "Expect" and pipelined, so the total could be seen in the results of the
        // finish if it had been taken.
        connect().write(ask + request("/Upload", archive, {{"TotalBytes", total}}));
        accept();
        EXPECT_EQ(transfer().events, "2 6 5 9");
        EXPECT_FALSE(transfer().resultsOf[9].contains("TotalBytes"));
    }
}

TEST_F(Connection, WhoeverHoldsMostOfAnAllowanceGivesWay) {
    // Small allowances in place of the usual ones, so that two senders are enough to exceed them.
    daemon->run([] {
        Program::current().publish<UnacceptedAllowance>(std::make_shared<UnacceptedAllowance>(300'000));
        Program::current().publish<AskAllowance>(std::make_shared<AskAllowance>(15'000));
    });
    // The announced total is a single byte, so what counts has to be the size that really arrives.
    const auto onDisk = [&](std::size_t size) {
        return ask + request("/Upload", archiveOf({{"a.txt", std::string(size, 'x')}}), {{"TotalBytes", "1"}});
    };
    const auto inMemory = [&](std::size_t size) {
        Dictionary body = askFor({"a.txt"});
        body[kSFOperationItemsDescriptionKey] = std::string(size, 'x');
        return message("/Ask", body);
    };
    // On disk 250'000 and 60'000 bytes exceed 300'000, and the stranger gives way as the one who
    // holds more. A second try with 260'000 fails against the same 60'000. In memory 13'000 and
    // 3'000 exceed 15'000 likewise.
    const struct {
        std::string large, small, tooLarge, refusal;
    } cases[] = {{onDisk(250'000), onDisk(60'000), onDisk(260'000), "2 10:-2"},
                 {inMemory(13'000), inMemory(3'000), inMemory(13'000), "10:89"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.refusal);
        Sender &greedy = sendFrom("stranger", c.large), &modest = sendFrom("desk", c.small);
        EXPECT_EQ(greedy.statuses(), "401 end");
        EXPECT_EQ(sendFrom("stranger", c.tooLarge).statuses(), "401 end");
        EXPECT_EQ(transfer().events, c.refusal);
        EXPECT_EQ(modest.statuses(), "");

        // The last but one is the modest sender's transfer. Accepting it frees its share, and the
        // large request that failed before now fits.
        daemon->run([&] { transfers[transfers.size() - 2]->operation->resume(); });
        EXPECT_EQ(sendFrom("stranger", c.large).statuses(), "") << "what is accepted counts no more";
        decline();
    }
}

TEST_F(Connection, WhatIsAcceptedHalfwayMayBecomeLargerThanTheAllowance) {
    daemon->run(
        [] { Program::current().publish<UnacceptedAllowance>(std::make_shared<UnacceptedAllowance>(300'000)); });
    const std::string large = ask + request("/Upload", archiveOf({{"a.txt", std::string(400'000, 'x')}}));
    Sender& sender = connect();
    // Half of the content stays below the 300'000 that are allowed before an acceptance; the whole
    // would not.
    sender.write(large.substr(0, 200'000));
    accept();
    sender.write(large.substr(200'000));
    EXPECT_EQ(sender.statuses(), "200 200 end");
}

// A transfer in progress and an open question have to survive two floods, one from a single
// address and one from 130 addresses, and a real sender has to get through each time.
TEST_F(Connection, SilentAsksKeepNobodyOutAndEndNoRunningTransfer) {
    Sender& running = sendFrom("desk", ask);
    accept();
    running.write(upload.substr(0, upload.size() - 90));
    Sender& asked = sendFrom("friend", ask);

    const auto flood = [&](int addresses) {
        std::vector<Sender*> senders;
        for (int number = 0; number < 130; ++number) {
            // With one address all 130 connections share a host; with 130 each has its own.
            senderHost = "stranger" + std::to_string(number % addresses);
            senders.push_back(&connect());
            // Written straight to the stream, so that the questions pile up and are worked through
            // together in the second below.
            if (!senders.back()->ended) senders.back()->stream->write(toBytes(ask));
        }
        world.advance(1s);
        const auto waiting = std::ranges::count(senders, false, &Sender::ended);
        Sender& real = sendFrom("laptop", ask + upload);
        EXPECT_EQ(transfer().events, "2");
        if (transfer().operation) accept();
        EXPECT_EQ(real.statuses(), "200 200 end");
        return waiting;
    };
    // One address may keep 16 questions waiting. Spread over many addresses it is 63, and even so
    // the sender at "laptop" is heard.
    EXPECT_EQ(flood(1), 16);
    EXPECT_EQ(flood(130), 63);
    EXPECT_EQ(asked.statuses(), "") << "a question that was open before the flood stays open";

    running.write(upload.substr(upload.size() - 90));
    EXPECT_EQ(running.statuses(), "200 200 end");
}

TEST_F(Connection, AnAcceptedAskWhoseUploadDoesNotBeginEndsSoon) {
    Sender& silent = sendFrom("desk", ask);
    accept();
    // This is uploadDelayMax. The sender has had its 200 for the "Ask" and sent nothing since.
    world.advance(30s);
    EXPECT_EQ(silent.statuses(), "200 end");
    EXPECT_EQ(transfer().events, "2 6 5 10:-1");

    Sender& slow = sendFrom("desk", ask);
    accept();
    slow.write(upload.substr(0, upload.size() - 90));
    // Far beyond the limit, which covers the beginning of an upload and not its pauses.
    world.advance(200s);
    slow.write(upload.substr(upload.size() - 90));
    EXPECT_EQ(slow.statuses(), "200 200 end");
}

TEST_F(Connection, OnceTheModeIsOffOnlyWhatWasAcceptedGoesOn) {
    Sender& accepted = sendFrom("desk", ask);
    accept();
    // Three stages at once: one question is before the user, and two senders are connected but
    // have not said yet what they want.
    Sender &waiting = sendFrom("desk", ask + upload), &asking = connect(), &looking = connect();
    // Taken by its index, because later connections add transfers of their own behind it.
    const auto waitingTransfer = transfers[1];
    setMode(kSFOperationDiscoverableModeOff);
    asking.write(ask + upload);
    looking.write(request("/Discover", ""));
    accepted.write(upload);

    // The open question is withdrawn, and to the client it looks as if the sender had left.
    EXPECT_EQ(waiting.statuses() + ", " + waitingTransfer->events, "401 end, 2 4");
    EXPECT_EQ(asking.statuses(), "401 end");
    EXPECT_EQ(looking.statuses(), "401 end");
    EXPECT_EQ(accepted.statuses(), "200 200 end");
}

TEST_F(Connection, AnnouncedItemsThatDidNotComeAreNamed) {
    Dictionary body = askFor({"a.txt", "b.txt"});
    // The folder "d" is announced together with the file inside it, but the archive carries just
    // the file. The folder must not be named as left out, since its content brings it along.
    for (const auto& [name, path, isFolder] : {std::tuple("d", "./d", true), std::tuple("in", "./d/in", false)})
        body["Files"].as<Array>()->push_back(
            Dictionary{{"FileName", name}, {"FileQuelbPath", path}, {"FileIsDirectory", isFolder}});
    connect().write(message("/Ask", body) + request("/Upload", archiveOf({{"a.txt", ""}, {"d/in", ""}})));
    accept();
    const auto leftOut = SFLeftOutItems::decode(transfer().resultsOf[9].get("LeftOut", Dictionary{}));
    EXPECT_EQ(leftOut.count, 1u);
    EXPECT_EQ(leftOut.firstNames, std::vector<std::string>{"b.txt"});
}

TEST_F(Connection, ItemsGoToTheFolderThatTheUserChose) {
    const Path chosen = canonical(phone.folder) / "chosen";
    testArchives::writeTree(chosen, {{"a.txt", "older"}});
    // A pipelined upload has arrived before the folder is chosen, the other comes afterwards; both
    // have to end up there. The older "a.txt" stays as it is, and the newcomers get numbers 2 and
    // 3.
    for (const bool pipelined : {false, true}) {
        Sender& sender = connect();
        sender.write(pipelined ? ask + upload : ask);
        accept({{"DestinationURL", fileURLForPath(chosen)}});
        if (!pipelined) sender.write(upload);
        EXPECT_EQ(transfer().resultsOf[9].at("Items"),
                  Array{fileURLForPath(chosen / (pipelined ? "a 3.txt" : "a 2.txt"))});
    }
    EXPECT_EQ(testArchives::readTree(chosen), (Tree{{"a.txt", "older"}, {"a 2.txt", "alpha"}, {"a 3.txt", "alpha"}}));
}

TEST_F(Connection, TheSenderHearsOfNoSuccessWhenTheItemsCannotBeKept) {
    for (const bool pipelined : {false, true}) {
        Sender& sender = connect();
        sender.write(pipelined ? ask + upload : ask);
        // Where the mark belongs that keeps a later start from deleting them.
        *makeFolders(phone.folder / "Downloads/com.velmar.Flicket" / transfer().sessionID / "Accepted");
        accept();
        if (!pipelined) sender.write(upload);
        // With a pipelined upload the items are whole when the user accepts, so the marking fails
        // within the acceptance and the "Ask" itself gets the 500. Otherwise the "Ask" has its 200
        // already, and the upload is told of the failure.
        EXPECT_EQ(sender.statuses(), pipelined ? "500 end" : "200 500 end");
        EXPECT_EQ(transfer().events, pipelined ? "2 10:-1" : "2 6 5 7 10:-1");
    }
}

TEST_F(Connection, WithoutAReceiveFolderTheAcceptanceFails) {
    // A file in the place of the folder keeps the folder from being made. The user is still asked,
    // and the failure shows at the acceptance.
    testArchives::writeTree(phone.folder, {{"Downloads/com.velmar.Flicket", "a file"}});
    Sender& sender = connect();
    sender.write(ask);
    accept();
    EXPECT_EQ(sender.statuses(), "500 end");
    EXPECT_EQ(transfer().events, "2 10:-1");
}

TEST_F(Connection, ATransferOutlivesTheScreenAndTheListener) {
    Sender& sender = connect();
    sender.write(ask);
    // The screen goes off between the question and its answer, which must not disturb the
    // transfer.
    phone.setFact(facts::screenOn, false);
    accept();
    sender.write(upload);
    EXPECT_EQ(transfer().events, "2 6 5 7 9");

    phone.setFact(facts::screenOn, true);
    Sender& leaving = connect();
    leaving.write(ask);
    // The open question does not depend on the listener: it ends because the sender hangs up.
    daemon->run([&] { listener->stop(); });
    leaving.hangUp();
    EXPECT_EQ(transfer().events, "2 4");
}

}  // namespace
