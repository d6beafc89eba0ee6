/*
 * Plays programs that report Lessonet transfers over a connection to the running daemon, and
 * checks four things: the record that the user would see, the published progress, the files in the
 * downloads folder and what the client hears back. The fixture starts the daemon with the Lessonet
 * service as a source and connects one client, the teacher; tests connect more where it matters
 * whose transfer it is. Reports go through update(), which settles the test world before it
 * returns, so the checks after it see the outcome.
 */
#include "Daemon/flicket-receive/SDFlicketLessonetTransferManager.h"

#include "Daemon/flicket-receive/TestReceiving.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "vuvidir/SDKonduDaemonProtocol.h"

namespace {

using enum SFLessonetTransferState;

struct LessonetClient : SFFlicketLessonetTransferManagerProtocol {
    void transferWithIdentifierWasAccepted(const std::string& identifier) override {
        heard.push_back("accepted " + identifier);
    }
    void transferWithIdentifierWasDeclined(const std::string& identifier,
                                           SFFlicketTransferFailureReason reason) override {
        heard.push_back(formatText("declined %s %d", identifier, reason));
    }

    std::vector<std::string> heard;
    // Both are borrowed. The program comes from the phone and keeps the connection that connect()
    // opens, so the pointers hold as long as the phone does.
    TestProgram* program = nullptr;
    kondu::Connection* connection = nullptr;
};

struct Lessonet : TestReceiving {
    struct Answer {
        bool success;
        std::optional<std::string> url;
        Error error;
    };

    Lessonet() {
        // Set before start(), because the receive manager takes its sources when it is made. The
        // client comes last, once there is a service to connect to.
        sources.lessonet = SDFlicketLessonetTransferManager::serve;
        start();
        teacher = connect();
    }

    std::shared_ptr<LessonetClient> connect() {
        const auto client = std::make_shared<LessonetClient>();
        client->program = &phone.client();
        client->program->run([&] {
            const auto connection = client->program->keep(
                kondu::Connection::toService(std::string(kSFLessonetTransferServiceName), SFMainQueue()));
            // Exported before resume(), so that the service has an object to call back as soon as
            // messages flow.
            connection->exportObject<SFFlicketLessonetTransferManagerProtocol>(client);
            connection->resume();
            connection->remote<SDKonduDaemonProtocol>()->establishConnectionWithCompletionHandler([](const Error&) {});
            client->connection = connection.get();
        });
        world.settle();
        return client;
    }

    Answer update(const std::string& identifier, SFLessonetTransferState state, const Dictionary& information = {},
                  std::shared_ptr<LessonetClient> client = {}) {
        if (!client) client = teacher;
        // The reply comes in during settle(), so a local can take it. value() throws if the
        // handler was not called, which makes a report without a reply fail the test.
        std::optional<Answer> answer;
        client->program->run([&] {
            client->connection->remote<SDFlicketLessonetTransferManagerProtocol>()->updateTransferWithIdentifier(
                identifier, state, information, [&](bool success, std::optional<std::string> url, Error error) {
                    answer = {success, url, error};
                });
        });
        world.settle();
        return answer.value();
    }

    // Asks with one file of 8 bytes and answers the folder that the service made for it. The
    // report also claims that the sender is the user himself and brings an icon that is no image;
    // the first test checks that the claim is not taken over.
    Path offer(const std::string& identifier) {
        const Dictionary file{{kSFOperationFileNameKey, "a.txt"}, {kSFOperationFileTypeKey, "text.plain"}};
        const Answer answer = update(identifier, asks,
                                     {{kSFOperationFilesKey, Array{file}},
                                      {kSFOperationSenderIsMeKey, true},
                                      {kSFOperationTotalBytesKey, 8},
                                      {kSFOperationFileIconKey, toBytes("no image")}});
        return pathOfFileURL(answer.url.value()).value();
    }
    static Dictionary items(const std::vector<Path>& files) {
        Array urls;
        for (const Path& file : files) urls.push_back(fileURLForPath(file));
        return {{kSFOperationItemsKey, urls}};
    }
    auto published() { return daemon->run(Progress::allPublished); }

    std::shared_ptr<LessonetClient> teacher;
};

TEST_F(Lessonet, AReportedTransferIsAskedAboutAndReachesDownloads) {
    const Path folder = offer("one");
    EXPECT_EQ(folder, downloads / "com.velmar.Flicket/one/Files");
    EXPECT_TRUE(last().metaData.isVerifiableIdentity && !last().metaData.senderIsMe);
    // A second client that comes and goes must not touch a transfer that belongs to the first.
    connect()->program->kill();
    accept();
    EXPECT_TRUE(
        update("one", progressed,
               {{kSFOperationTotalBytesKey, 8}, {kSFOperationBytesCopiedKey, 2}, {kSFOperationTimeRemainingKey, 3}})
            .success);
    EXPECT_EQ(last().transferState, State::receiving);
    // 2 of 8 bytes are copied, hence 0.25.
    EXPECT_EQ(published().at(0)->fractionCompleted(), 0.25);
    EXPECT_EQ(published().at(0)->estimatedTimeRemaining(), 3);

    *replaceFile(folder / "a.txt", {});
    update("one", finished, items({folder / "a.txt"}));
    EXPECT_EQ(filesIn(downloads), Texts{"a.txt"});
    EXPECT_EQ(teacher->heard, Texts{"accepted one"});
    EXPECT_EQ(published().at(0)->transferState(), Progress::TransferState::finished);
    // A finished progress stays published for a moment, so it is still there above and gone two
    // seconds later.
    world.advance(2s);
    EXPECT_TRUE(published().empty());
}

TEST_F(Lessonet, AnAcceptedAndFinishedTransferOutlivesTheDaemon) {
    phone.setFact(facts::uiLocked, true);
    for (const char* identifier : {"unanswered", "accepted"}) {
        const Path folder = offer(identifier), file = folder / (std::string(identifier) + ".txt");
        *replaceFile(file, {});
        update(identifier, finished, items({file}));
    }
    // The client's end does not cancel a transfer whose files have arrived. In the next test, the
    // one still waiting for an answer is cancelled by it.
    teacher->program->kill();
    EXPECT_EQ(last().transferState, State::received);
    accept();
    daemon->restart();
    world.settle();
    // Unlocking makes the transfer manager look for kept transfers. Only the accepted one was
    // kept, so the unanswered file does not turn up.
    phone.setFact(facts::uiLocked, false);
    EXPECT_EQ(filesIn(downloads), Texts{"accepted.txt"});
}

TEST_F(Lessonet, EachBadEndIsTold) {
    const Path folder = offer("declined");
    dismiss();
    EXPECT_FALSE(exists(folder));
    offer("failed");
    update("failed", failed, {{kSFOperationErrorKey, archive(posixError(posix::noSpace))}});
    EXPECT_EQ(last().error.code, posix::noSpace);
    EXPECT_EQ(published().back()->failureDescription(), posixError(posix::noSpace).text);
    dismiss();
    offer("left");
    // Cancelling the progress tells the client but does not end the record: it goes on waiting
    // until the client reports an end or goes away.
    published().back()->cancel();
    world.settle();
    // The number is the failure reason at the time of the refusal: 1 for the transfer whose error
    // had been reported, 0 for the two that had not failed.
    EXPECT_EQ(teacher->heard, (Texts{"declined declined 0", "declined failed 1", "declined left 0"}));
    EXPECT_EQ(last().transferState, State::waitingForAnswer);

    teacher->program->kill();
    EXPECT_EQ(last().transferState, State::cancelled);
    EXPECT_EQ(published().back()->transferState(), Progress::TransferState::cancelled);
    world.advance(2s);
    EXPECT_TRUE(published().empty());
}

TEST_F(Lessonet, AReportCountsOnlyForAPlainIdentifierThatIsNobodyElses) {
    const std::string beamed = ask({"a.txt"}).identifier;
    // This transfer is another client's, and the beamed one came through the receiver. The teacher
    // may report on neither, though both identifiers are well formed.
    update("others", asks, items({}), connect());
    const std::size_t told = updates.size();
    for (const std::string& identifier : Texts{"", "..", "../up", "a/b", ".hidden", beamed, "others"})
        for (const auto state : {asks, cancelled})
            EXPECT_EQ(update(identifier, state).error.code, posix::invalidArgument) << identifier;
    for (const int state : {0, 6})
        EXPECT_EQ(update("one", SFLessonetTransferState{state}).error.text, "invalid state value");
    // A report on a transfer that nobody asked about is no error, but the user must not be told of
    // it, which the count of updates shows.
    EXPECT_TRUE(update("unknown", progressed).success);
    EXPECT_EQ(updates.size(), told);
    // The five are com.velmar.Flicket and, for each of the two real transfers, its own folder with
    // Files in it. The refused reports have made none.
    EXPECT_EQ(std::distance(std::filesystem::recursive_directory_iterator(downloads), {}), 5);
}

TEST_F(Lessonet, NoFileOfTheUsersIsMoved) {
    const Path mine = phone.folder / "mine";
    *makeFolders(mine);
    *replaceFile(mine / "a.txt", {});

    const Path folder = offer("named");
    accept();
    create_directory_symlink(mine, folder / "link");
    // Four ways to name something other than a file in the folder: a path elsewhere, one through a
    // link, one that climbs out, and the folder itself. Four steps up from Files lead past named,
    // com.velmar.Flicket and downloads to the parent of downloads.
    update("named", finished,
           items({mine / "a.txt", folder / "link/a.txt", folder / "../../../../mine/a.txt", folder}));
    EXPECT_EQ(last().completedURLs, Texts{});

    const Path swapped = offer("swapped");
    *replaceFile(swapped / "a.txt", {});
    update("swapped", finished, items({swapped / "a.txt"}));
    // The report was right when it came. The same path leads to the user's file only after the
    // swap, so the folder must be looked at again on accepting and on cleaning up.
    remove_all(swapped);
    create_directory_symlink(mine, swapped);
    accept();
    dismiss();
    EXPECT_TRUE(exists(mine / "a.txt"));
}

}  // namespace
