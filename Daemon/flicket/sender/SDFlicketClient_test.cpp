/*
 * Runs whole sends against scripted receivers on a network and a clock which the tests control,
 * and checks what either side saw. A test mostly adds a receiver, changes its prepared answers,
 * lets send() run for a while and compares events() with a row of numbers. There 6, 5, 7, 9, 10
 * and 4 are Preprocess, Started, Progress, Finished, ErrorOccurred and Cancelled; 11 comes before
 * the receiver is reached and 3 while its answer is awaited. Repeated progress shows once.
 * Answers, preferences and broken links stay in force for later sends of the same test, so the
 * order of steps matters.
 */
#include <algorithm>

#include "Daemon/browsing/FakeGathery.h"
#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/SDLessonetBrowser.h"
#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/flicket/sender/ProbeTurns.h"
#include "Daemon/flicket/sender/ReceiverAnswers.h"
#include "Daemon/flicket/sender/TestSender.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/TestMonitor.h"
#include "Daemon/status/images/ImageHelpers.h"
#include "platform/crypto/CertificateAuthority.h"
#include "platform/metrics/Interactions.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/values/Archive.h"
#include "platform/values/Json.h"
#include "platform/values/PropertyList.h"

namespace {

// Events start afresh with each send, whereas browsing and the recorded metrics go on, so lists
// and counts build up over a whole test.
class Client : public TestSender {
protected:
    std::vector<std::int64_t> bytesReported() const {
        std::vector<std::int64_t> bytes;
        // A progress report without a byte count shows up as -1, so that a comparison fails
        // instead of passing over it.
        for (const auto& [event, results] : reported)
            if (event == kSFOperationEventProgress) bytes.push_back(results.get(kSFOperationBytesCopiedKey, -1));
        return bytes;
    }

    // Random bytes hardly compress, so the archive stays above 8 MiB and cannot be gone in a
    // single piece.
    Value bigFile() { return makeFile("big", asText(phone.device.random.bytes(8 << 20))); }

    // The names that the browser lists once it has run for that long.
    Texts listedAfter(Duration time) {
        // Browsing starts with the first call alone. Later calls continue it, so their times add
        // up.
        if (!std::exchange(browsing_, true))
            daemon.run([] { SDServerBrowser::sharedBrowser()->startFlicketBrowsing("local", {}, "session"); });
        world.advance(time);
        Texts names;
        for (const auto& node : listed()) names.push_back(node->displayName);
        return names;
    }

    SFNodeList listed() {
        return daemon.run([] { return SDServerBrowser::sharedBrowser()->flicketNodesForDomain("local"); });
    }

    std::size_t peopleInTransfer() {
        return daemon.run([] { return SDConnectedBrowser::sharedBrowser()->flicketNodes().size(); });
    }

    std::ptrdiff_t counted(std::string_view counter) const {
        // Reads the file that the phone has written, so this counts what was really recorded, over
        // all sends so far.
        const auto lines = RecordedMetrics(phone.folder).lines(metrics::aggregatesFile);
        return std::ranges::count(lines, counter, [](auto& line) { return line.get("counter", ""); });
    }

    const Value link = "https://example.com/a";

private:
    bool browsing_ = false;
};

// Holding the answer splits the send in two. Before it there must be no upload, and afterwards the
// upload has to reuse the connection, which the equal client ports show.
TEST_F(Client, FilesAreOfferedAndThenUploadedOnTheSameConnection) {
    auto& sofa = addScripted("Sofa");
    sofa.answers["/Ask"].held = true;
    auto& session = send(sofa.node, {makeFile("a.txt", "hello"), makeFile("in/b.pdf", "abc")});
    EXPECT_EQ(events(), "11 3");
    EXPECT_EQ(sofa.count("/Upload"), 0u);
    // A session that is under way refuses to be sent again.
    EXPECT_FALSE(daemon.run([&] { return session.send(); }));
    EXPECT_EQ(daemon.run([] { return PowerAssertions::current()->held().size(); }), 1u);
    EXPECT_EQ(peopleInTransfer(), 1u);
    answer(sofa, "/Ask");
    EXPECT_EQ(events(), "11 3 6 5 7 9");
    EXPECT_EQ(lastResults().get(kSFOperationReceiverModelNameKey, ""), "Model");
    EXPECT_TRUE(daemon.run([] { return PowerAssertions::current()->held().empty(); }));

    const Dictionary ask = sofa.bodyOf("/Ask");
    EXPECT_EQ(ask.get(kSFOperationSenderComputerNameKey, ""), "Desk");
    EXPECT_EQ(ask.get(kSFOperationSenderIDKey, "").size(), 12u);
    EXPECT_EQ(ask.get(kSFOperationBundleIDKey, ""), "com.example.app");
    EXPECT_EQ(ask.at(kSFOperationItemsKey), Value(Array()));
    EXPECT_EQ(ask.get(kSFOperationFilesKey, Array()).at(1), Value(Dictionary{{"FileName", "b.pdf"},
                                                                             {"FileType", "document.pdf"},
                                                                             {"FileIsDirectory", false},
                                                                             {"FileQuelbPath", "./in/b.pdf"},
                                                                             {"ConvertMediaFormats", false}}));
    const auto& upload = sofa.request("/Upload");
    EXPECT_EQ(upload.clientPort, sofa.request("/Ask").clientPort);
    // The sizes of both files together: 5 bytes of "hello" and 3 of "abc".
    EXPECT_EQ(upload.headers.find("TotalBytes"), "8");
    EXPECT_EQ(upload.headers.find("Content-Type"), "application/x-cpio");
    EXPECT_TRUE(upload.headers.expectsContinue() && upload.headers.asksToClose());

    EXPECT_EQ(counted(kSDSenderSucceeded), 1);
    stop(session);
    // The receiver counts as in transfer until the session is stopped, not just until it has
    // finished.
    EXPECT_EQ(peopleInTransfer(), 0u);
}

TEST_F(Client, APipelinedUploadDoesNotWaitForTheAnswer) {
    auto& sofa = addScripted("Sofa", pipeliningFlags);
    sofa.answers["/Ask"].held = true;
    send(sofa.node, {makeFile("a", "0123456789")});
    // The upload has already arrived by now, yet nothing of it may be reported while the receiver
    // has not agreed.
    EXPECT_EQ(events(), "11 3");
    EXPECT_FALSE(sofa.request("/Upload").headers.expectsContinue());
    EXPECT_EQ(sofa.request("/Upload").headers.find("Content-Type"), "application/x-blockzip");
    answer(sofa, "/Ask");
    EXPECT_EQ(events(), "11 3 6 5 7 9");
    // The archive was whole before the answer, so no real progress was reported. The 10 bytes are
    // told afterwards in five equal steps.
    EXPECT_EQ(bytesReported(), (std::vector<std::int64_t>{2, 4, 6, 8, 10}));

    sofa.answers["/Ask"].held = false;
    // This time the file is large and the answer comes at once, and the row of events has to be
    // the same.
    send(sofa.node, {bigFile()});
    EXPECT_EQ(events(), "11 3 6 5 7 9");
    EXPECT_GT(sofa.request("/Upload").body.size(), 8u << 20);

    // The preferences win over what the receiver offers: its flags still allow pipelining, but the
    // upload waits for a confirmation again.
    for (const auto key : {"DisablePipelining", "EnableXML"}) phone.setPreference(key, true);
    phone.setPreference("EnableBlockZip", false);
    send(sofa.node, {makeFile("a")});
    EXPECT_EQ(sofa.request("/Ask").headers.find("Content-Type"), "text/xml");
    EXPECT_TRUE(sofa.request("/Upload").headers.expectsContinue());
    EXPECT_EQ(sofa.request("/Upload").headers.find("Content-Type"), "application/x-cpio");
}

TEST_F(Client, AZipArchiveIsDeclaredAsOne) {
    phone.setPreference("EnableZip", true);
    auto& sofa = addScripted("Sofa", pipeliningFlags);
    send(sofa.node, {makeFile("a")});
    EXPECT_EQ(reported.back().first, kSFOperationEventFinished);
    EXPECT_EQ(sofa.request("/Upload").headers.find("Content-Type"), "application/zip");
    // Zip files begin with these two letters, so the body itself is checked and not just its
    // header.
    EXPECT_TRUE(asText(sofa.request("/Upload").body).starts_with("PK"));
}

TEST_F(Client, IconsTravelOnlyWithTheAsk) {
    // A real image is needed, because an icon that cannot be decoded is dropped from the "Ask".
    const Bytes icon = *copyImageData(Image::blank(8, 8));
    for (const auto key : {kSFOperationFileIconKey, kSFOperationSmallFileIconKey}) properties[key] = icon;
    properties[kSFOperationAnnouncedBytesKey] = 734;
    auto& sofa = addScripted("Sofa");
    send(sofa.node, {link});
    const Dictionary ask = sofa.bodyOf("/Ask");
    EXPECT_EQ(ask.get(kSFOperationAnnouncedBytesKey, 0), 734);
    for (const auto key : {kSFOperationFileIconKey, kSFOperationSmallFileIconKey}) {
        // The icon has to arrive as JPEG 2000, and it must not come back with the results.
        EXPECT_TRUE(createImageWithJPEG2000Data(ask.get(key, Bytes{})));
        EXPECT_FALSE(lastResults().contains(key));
    }
}

TEST_F(Client, NothingTakesAnotherLinkThanThePeerToPeerOne) {
    // With this link down the send stays at its first event: it neither fails nor takes another
    // way.
    network.setLinkUp("phone", "zplk0", false);
    send(addScripted("Sofa").node, {link});
    EXPECT_EQ(events(), "11");
}

TEST_F(Client, WhoBrowsesAllInterfacesStillSendsNothingOverTheInfrastructure) {
    // The preference widens browsing; this shows that it does not widen sending.
    phone.setPreference("BrowseAllInterfaces", true);
    network.setLinkUp("phone", "zplk0", false);
    send(addScripted("Sofa").node, {link});
    EXPECT_EQ(events(), "11");
}

TEST_F(Client, LinksNeedNoUpload) {
    // Pipelining is offered on purpose: without files it must not start an archive.
    auto& sofa = addScripted("Sofa", pipeliningFlags);
    send(sofa.node, {link, 5});
    EXPECT_EQ(events(), "11 3 6 5 7 9");
    // Fifths of 128, rounded down: 25.6 gives 25, 51.2 gives 51, 76.8 gives 76 and 102.4 gives
    // 102.
    EXPECT_EQ(bytesReported(), (std::vector<std::int64_t>{25, 51, 76, 102, 128}));
    EXPECT_EQ(sofa.bodyOf("/Ask").at(kSFOperationItemsKey), Value(Array{link, 5}));
    EXPECT_EQ(sofa.count("/Upload"), 0u);
}

// Goes through the statuses with and without pipelining, since the upload may be under way when
// the "Ask" is turned down. An empty error stands for an end without one.
TEST_F(Client, EachStatusHasItsEnd) {
    struct Case {
        const char* path;
        int status;
        std::string lastEvent, error;
    };
    const Case cases[] = {
        {"/Ask", 401, "4", ""},
        {"/Ask", 417, "10", "-2"},
        {"/Ask", 507, "10", "-2"},
        {"/Ask", 500, "10", "-1 POSIX 32"},
        {"/Ask", 400, "10", "-1 POSIX 94"},
        {"/Ask", 204, "10", "-1 POSIX 94"},
        {"/Ask", 403, "10", "-1 POSIX 100"},
        {"/Upload", 204, "9", ""},
        {"/Upload", 417, "10", "-2"},
        {"/Upload", 500, "10", "-1 POSIX 32"},
    };
    for (const int flags : {plainFlags, pipeliningFlags}) {
        auto& sofa = addScripted("Sofa" + std::to_string(flags), flags);
        // A copy, from which each case starts, so that the status set for one does not reach the
        // next.
        const auto usual = sofa.answers;
        for (const Case& c : cases) {
            SCOPED_TRACE(testing::Message() << flags << c.path << c.status);
            sofa.answers = usual;
            sofa.answers[c.path] = {c.status};
            const int closedBefore = sofa.closedConnections;
            send(sofa.node, {makeFile("a")}, 60s);
            EXPECT_EQ(std::to_string(reported.back().first), c.lastEvent);
            // A pipelined send has two requests that can fail, but just one end may be reported.
            EXPECT_EQ(std::ranges::count_if(reported, [](auto& e) { return SFOperationEventIsTerminal(e.first); }), 1);
            EXPECT_EQ(errorText(), c.error);
            // No connection may be left open, whichever way the send ends.
            EXPECT_EQ(sofa.closedConnections, closedBefore + 1);
            if (c.status == 401) {
                EXPECT_EQ(events(), "11 3 4");
            }
        }
    }
    // Eight of the ten cases end in an error, so both rounds together record 16 failures. A
    // refusal is not counted as one.
    EXPECT_EQ(counted(kSDSenderFailed), 2 * std::ranges::count(cases, "10", &Case::lastEvent));
}

TEST_F(Client, OnlyTheReceiversAnswerMakesASuccess) {
    auto& sofa = addScripted("Sofa");
    sofa.answers["/Upload"].held = true;
    // Stops just short of the time limit for an unanswered upload. The file has long been sent,
    // but that alone is no success; two seconds later the send times out.
    send(sofa.node, {makeFile("a")}, 119s);
    EXPECT_EQ(events(), "11 3 6 5 7");
    world.advance(2s);
    EXPECT_EQ(errorText(), "-1 URLLoading -1001");

    sofa.readsUploads = false;
    send(sofa.node, {bigFile()});
    // A connection that breaks in the middle of an upload ends the send as Cancelled and not as an
    // error.
    network.resetConnections("Sofa");
    world.advance(10s);
    EXPECT_EQ(events(), "11 3 6 5 7 4");

    send(sofa.node, {bigFile()});
    // An answer that comes before the archive is whole must not pass for a success, whatever its
    // status.
    answer(sofa, "/Upload");  // long before it has everything
    EXPECT_EQ(events(), "11 3 6 5 7 10");
}

TEST_F(Client, AnAnswerIsBoundedAndReadOnItsOwn) {
    auto& sofa = addScripted("Sofa");
    const Bytes good = sofa.answers["/Ask"].body;
    // One byte above the limit. This ends the send for good, unlike the unreadable answers below.
    sofa.answers["/Ask"].body = Bytes((1 << 20) + 1, 'x');
    send(sofa.node, {link});
    EXPECT_EQ(errorText(), "-1 POSIX 27");

    // A valid and fairly small property list, but it holds more values than an answer may.
    const Dictionary tooMany{{"a", Array(kFlicketValuesMax, true)}};
    // The first body has exactly the permitted size, so it passes the size check and fails on
    // being read.
    for (const Bytes& unreadable : {Bytes(1 << 20, 'x'), *plist::write(tooMany)}) {
        sofa.answers["/Ask"].body = unreadable;
        // Short enough to look before the next attempt. The answer is then exchanged, and the same
        // send has to succeed with it.
        send(sofa.node, {link}, 100ms);
        EXPECT_EQ(events(), "11 3");
        sofa.answers["/Ask"].body = good;
        world.advance(10s);
        EXPECT_EQ(events(), "11 3 6 5 7 9");
    }
}

TEST_F(Client, AQuestionThatNobodyWouldReadIsNotAskedAndTheReasonIsTold) {
    const auto& sofa = addScripted("Sofa");
    // Each link has 1020 characters, so 1100 of them come to 1,122,000 bytes, above the 1,048,576
    // that a body may have.
    send(sofa.node, Array(1100, "https://example.com/" + std::string(1000, 'a')));
    // The event for a waiting question is missing, because the send fails before anything is
    // asked.
    EXPECT_EQ(events() + " " + errorText(), "11 10 -1 POSIX 27");
    EXPECT_EQ(unarchive<Error>(lastResults().at(kSFOperationErrorKey))->text,
              "These are too many items, or too long names, for one transfer.");
    EXPECT_EQ(sofa.count("/Ask"), 0u);
}

TEST_F(Client, NobodyIsAskedAgainOnceTheArchiveIsOnItsWay) {
    auto& sofa = addScripted("Sofa", pipeliningFlags);
    // A property list, but not a dictionary, so it cannot serve as an answer. With a link it would
    // be asked for again; here the archive has already been started, so the send fails after a
    // single "Ask".
    sofa.answers["/Ask"].body = *plist::write(Array());
    send(sofa.node, {makeFile("a")});
    EXPECT_EQ(events(), "11 3 10");
    EXPECT_EQ(sofa.count("/Ask"), 1u);
}

TEST_F(Client, TheTenthFailureIsTheLast) {
    auto& sofa = addScripted("Sofa");
    network.setRefusing("Sofa", true);
    // The attempts go on for more than 1600 seconds without a word to the user, and the last
    // refusal becomes the error two seconds later.
    send(sofa.node, {link}, 1601s);
    EXPECT_EQ(events(), "11");
    world.advance(2s);
    EXPECT_EQ(errorText(), "-1 URLLoading -1004");

    // Refusals that stop in time leave no trace in the events.
    send(sofa.node, {link}, 2s);
    network.setRefusing("Sofa", false);
    world.advance(10s);
    EXPECT_EQ(events(), "11 3 6 5 7 9");

    // With the changed service name there is no connection to be refused, and the send ends in a
    // time-out.
    sofa.node.serviceName = "000000000000";
    send(sofa.node, {link}, 1800s);
    EXPECT_EQ(errorText(), "-1 POSIX 60");
}

TEST_F(Client, AnAddressThatRefusesOrStaysSilentGivesWayToTheNext) {
    auto& sofa = addScripted("Sofa", pipeliningFlags);
    addScripted("Refusing");
    addScripted("Silent");
    network.setRefusing("Refusing", true);
    // Slow connections give the test time to step in while the addresses are tried.
    network.setLatency(1s);
    phoneDiscovery->earlierAddresses = {"Refusing", "Silent"};
    send(sofa.node, {makeFile("a")}, 2500ms);
    // The connection is silenced while the attempts are still going on, so the client has to give
    // it up by itself.
    network.silenceConnections("Silent");
    world.advance(20s);
    EXPECT_EQ(events(), "11 3 6 5 7 9");
    // Moving on to another address must not send the files twice.
    EXPECT_EQ(sofa.count("/Upload"), 1u);

    network.setLatency(0s);
    // An address that ignores the client from the start must not hold up the send: two seconds
    // have to be enough.
    network.setIgnoring("Silent", true);
    send(sofa.node, {makeFile("a")}, 2s);
    EXPECT_TRUE(events().ends_with(" 9")) << events();
}

TEST_F(Client, SleepAndWirelessOffEndASend) {
    auto& sofa = addScripted("Sofa");
    sofa.answers["/Ask"].held = true;
    send(sofa.node, {link});
    // Switching the wireless off ends the send at once, though the question is still open. It is
    // switched on again for the second half, so that sleep alone is the cause there.
    phone.setFact(facts::wifi, false);
    EXPECT_EQ(errorText(), "-7");
    phone.setFact(facts::wifi, true);
    send(sofa.node, {link});
    phone.setFact(facts::asleep, true);
    EXPECT_EQ(errorText(), "-8");
}

TEST_F(Client, AContactMustShowTheCertificateOfItsAccount) {
    saveContact({.identifier = "ann", .givenName = "Ann", .emailAddresses = {"ann@example.com"}});
    auto& sofa = addScripted("Sofa", plainFlags, "ann@example.com");
    ASSERT_EQ(listedAfter(1s), Texts{"Ann"});
    EXPECT_TRUE(sofa.request("/Discover").headers.asksToClose());
    // The contact's entry stands for a person; the receiver to send to is one of its siblings.
    const SFNode ann = *listed().at(0)->siblingNodes.value().at(0);
    send(ann, {link});
    EXPECT_EQ(events(), "11 3 6 5 7 9");
    EXPECT_TRUE(lastResults().get(kSFOperationVerifiableIdentityKey, false));
    EXPECT_EQ(lastResults().get(kSFOperationReceiverFirstNameKey, ""), "Ann");

    // Both claim the contact's account, one without showing any account and one with another's
    // certificate. They must be turned away before the question, which would already tell them
    // what is to be sent.
    for (auto* impostor : {&addScripted("Anonymous"), &addScripted("Other", plainFlags, "bo@example.com")}) {
        impostor->node.velmarID = ann.velmarID;
        send(impostor->node, {link});
        EXPECT_EQ(events() + " " + errorText(), "11 10 -3");
        EXPECT_EQ(impostor->count("/Ask"), 0u);
    }
    // The same receiver as before, but its node now names another account than its certificate.
    sofa.node.velmarID = "unverified@example.com";
    send(sofa.node, {link}, 15s);
    EXPECT_EQ(errorText(), "-3");
}

TEST_F(Client, TheSenderProvesItsOwnAccount) {
    const auto terms = CertificateTerms::lasting("me", world.engine.wallTime(), 1);
    const auto agent = std::make_shared<FakeAccountAgent>();
    agent->identity = CertificateAuthority::root(terms).intermediate(terms).issueIdentity(terms);
    // The record's content does not matter, as long as it arrives unchanged.
    agent->recordInfo = {{kVelmarIDAccountValidationRecordData, Bytes{1, 2}}};
    daemon.run([&] { publishProvider<AccountIdentityProvider>(agent); });
    signIn("me@example.com");
    auto& sofa = addScripted("Sofa");
    // Browsing causes the probe that is examined below.
    listedAfter(1s);
    send(sofa.node, {link});
    for (const auto path : {"/Discover", "/Ask"}) {
        EXPECT_EQ(sofa.bodyOf(path).at(kSFOperationSenderRecordDataKey), Value(Bytes{1, 2}));
        // The record is worth something only if the handshake shows the certificate it belongs to,
        // so both are checked for either request.
        EXPECT_EQ(sofa.request(path).clientChain, agent->identity->chain);
    }
}

TEST_F(Client, AProbeIsTriedAgainAndARefusingReceiverIsGone) {
    auto& sofa = addScripted("Sofa");
    sofa.answers["/Discover"].held = true;
    EXPECT_EQ(listedAfter(1s), Texts());
    sofa.answers["/Discover"].held = false;
    // Breaking the connection ends the probe that got no answer, and the next one finds the
    // receiver.
    network.resetConnections("Sofa");
    EXPECT_EQ(listedAfter(1s), Texts{"Sofa"});

    auto& silent = addScripted("Lamp");
    silent.answers["/Discover"].held = true;
    EXPECT_EQ(listedAfter(1s), Texts{"Sofa"});
    silent.answers["/Discover"].held = false;
    // Nothing breaks the connection this time, so the probe has to run out by itself before
    // another is made.
    EXPECT_EQ(listedAfter(16s), (Texts{"Sofa", "Lamp"}));

    network.setRefusing("Sofa", true);
    // The refused send is what makes the client doubt a receiver that it has already listed.
    stop(send(sofa.node, {link}));
    EXPECT_EQ(listedAfter(100s), Texts{"Lamp"});
    network.setRefusing("Sofa", false);
    // The receiver is not forgotten for good: once it accepts connections again, it returns to the
    // list.
    EXPECT_EQ(listedAfter(6s).size(), 2u);
}

TEST_F(Client, ACrowdIsProbedAFewAtATimeAndItsSilenceHoldsUpNobody) {
    std::vector<const ScriptedReceiver*> silent;
    // Twice as many silent receivers as may be probed at once, so the second half and the one that
    // answers have to wait for a turn.
    for (std::size_t count = 0; count < 2 * ProbeTurns::atOnceMax; ++count) {
        auto& added = addScripted("Silent" + std::to_string(count));
        added.answers["/Discover"].held = true;
        silent.push_back(&added);
    }
    addScripted("Sofa");
    const auto probed = [&] {
        return std::ranges::count_if(silent, [](auto* receiver) { return receiver->count("/Discover") > 0; });
    };
    // One millisecond before the first turns run out, when no place can have become free through
    // silence.
    listedAfter(ProbeTurns::turnMax - 1ms);
    EXPECT_EQ(probed(), ProbeTurns::atOnceMax);
    EXPECT_EQ(listedAfter(2 * ProbeTurns::turnMax), Texts{"Sofa"});
    EXPECT_EQ(probed(), silent.size());
}

TEST_F(Client, AnIntroductionHoldsNoMoreThanItMay) {
    auto& sofa = addScripted("Sofa");
    const Bytes good = std::exchange(sofa.answers["/Discover"].body, Bytes(discoverAnswerSizeMax + 1, 'x'));
    EXPECT_EQ(listedAfter(4s), Texts());
    // An introduction that is too long is not asked for again right away, though a later probe may
    // still succeed.
    EXPECT_EQ(sofa.count("/Discover"), 1u);
    sofa.answers["/Discover"].body = good;
    EXPECT_EQ(listedAfter(2s), Texts{"Sofa"});
}

TEST_F(Client, OnlyShortTextsAreRememberedWithTheInteraction) {
    send(addScripted("Sofa").node, {makeFile("short.txt", "note"), makeFile("long.txt", std::string(5000, 'x')), link});
    const Dictionary entry = *json::readDictionary(asText(*readFile(phone.folder / interactionsFile)));
    Texts contents;
    // A text and a link are kept under different keys, so joining the two gives whichever is
    // there. The long text leaves an empty entry: the file is remembered, but not what it says.
    for (const Value& attachment : entry.get("attachments", Array()))
        contents.push_back(attachment.as<Dictionary>()->get("contentText", "") +
                           attachment.as<Dictionary>()->get("contentURL", ""));
    EXPECT_EQ(contents, (Texts{"note", "", "https://example.com/a"}));
}

TEST_F(Client, AClassIsReachedThroughItsKitAndAStopCancelsTheSend) {
    auto& group = addScripted("Class");
    SFNodeAddKind(group.node, kSFNodeKindLessonet);
    const Value file = makeFile("a");
    send(group.node, {file});
    // Without its kit the class cannot be reached, and the send fails at once.
    EXPECT_EQ(events(), "10");

    const auto kit = FakeGathery::publishIn(daemon.program());
    daemon.run([] { SDLessonetBrowser::sharedBrowser()->start(); });
    // The kit has to have found the class under the same name before a send can be handed to it.
    kit->find(kit->target(group.node.realName));
    world.settle();
    auto& session = send(group.node, {file});
    ASSERT_EQ(kit->sends.size(), 1u);
    EXPECT_EQ(toArray(kit->sends[0]->urls), Array{file});
    EXPECT_FALSE(daemon.run([&] { return session.send(); }));
    stop(session);
    // Stopping the session has to reach the kit, which would otherwise go on sending.
    EXPECT_EQ(kit->sends[0]->error()->code, GYKError::cancelledBySender);
    EXPECT_EQ(events(), "11 3 6");
    // The receiver itself was never contacted; everything went through the kit.
    EXPECT_TRUE(group.requests.empty());
}

}  // namespace
