/*
 * Checks what becomes of a receiver operation when its transfer ends, and how the sources besides
 * the listener are run. The first test gives a fresh request one kind of end at a time and looks
 * at the record, the operation and the folder. The second puts in two sources of its own that
 * write down what they hear, so that the order of answers and stops can be compared over two
 * rounds.
 */
#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/flicket/receiver/ReceiveFolder.h"

#include "platform/settings/DeviceFacts.h"

namespace {

using ReceiveManager = TestReceiving;

TEST_F(ReceiveManager, EachWayToEndDropsTheOperationAndOnlyQuietOnesAreNotTold) {
    const struct {
        const char* name;
        SFOperationEvent event;
        Error error;
        State state;
        const char* title;
    } cases[] = {
        {"cancelled", kSFOperationEventCancelled, {}, State::cancelled, "The transfer from Desk was cancelled."},
        {"failed", kSFOperationEventErrorOccurred, posixError(posix::inputOutput), State::failed,
         "The transfer from Desk failed."},
        {"silent cancel", kSFOperationEventErrorOccurred, posixError(posix::cancelled), State::waitingForAnswer,
         "Flicket"},
        {"user cancel", kSFOperationEventErrorOccurred, statusError(-128), State::waitingForAnswer, "Flicket"},
        {"finished unanswered", kSFOperationEventFinished, {}, State::received, "Flicket"},
    };
    start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Incoming incoming = ask({"a.txt"});
        if (c.error)
            fail(incoming, c.error);
        else
            report(incoming, c.event);
        // The test holds the operation weakly, so this shows that the manager has let go of it.
        EXPECT_TRUE(incoming.worker.expired());
        EXPECT_EQ(last().transferState, c.state);
        EXPECT_EQ(last().contentsTitle, c.title);

        // Empties the list of calls, so that the check after dismiss() sees only what the
        // dismissal causes: nothing, as no operation is left to invalidate.
        workers.takeCalls();
        dismiss();
        EXPECT_EQ(workers.takeCalls(), Texts{});
        EXPECT_EQ(removals.back().identifier, incoming.identifier);
        EXPECT_FALSE(exists(incoming.folder));
    }
}

TEST_F(ReceiveManager, OtherSourcesRunFromStartToStopAndHearTheAnswer) {
    struct Lessonet : SDFlicketAlertManagerDelegate {
        void acceptingTransferWithRecordID(const std::string& recordID, const std::optional<std::string>&,
                                           ExtractImagesFromStirpics) override {
            heard.push_back("accepted " + recordID);
        }
        void cancelingTransferWithRecordID(const std::string& recordID, SFFlicketTransferFailureReason) override {
            heard.push_back("declined " + recordID);
        }
        Texts heard;
    };
    const auto lessonet = std::make_shared<Lessonet>();
    sources.lessonet = [lessonet](const std::shared_ptr<SDFlicketAlertManager>& transfers) {
        transfers->lessonetDelegate = lessonet;
        *makeReceiveFolder("one");
        // As a path, the first identifier would lead out of the receive folder, and cleaning up
        // after it could take the user's downloads along. It is asked about first, so its update
        // is at index 0 and the last one belongs to the other.
        for (const char* identifier : {"..", "one"})
            transfers->askEventForRecordID(identifier, {{kSFOperationItemsKey, Array{"https://example.com"}}});
        return Subscription([lessonet] { lessonet->heard.push_back("lessonet stopped"); });
    };
    sources.fakeTransfers = [lessonet](const auto&) {
        return Subscription([lessonet] { lessonet->heard.push_back("fakes stopped"); });
    };
    phone.setPreference("EnableDebugMode", true);
    *makeFolders(downloads / "mine");
    start();
    // A second start() must change nothing, so the listener has been started only once.
    daemon->run([&] { manager.lock()->start(); });
    EXPECT_EQ(workers.takeCalls(), Texts{"start"});

    accept();
    dismiss();
    // accept() and dismiss() act on the last transfer; the first is declined through its own
    // cancel action.
    choose(updates.at(0).cancelAction.value());
    EXPECT_TRUE(exists(downloads / "mine")) << "an identifier is no path";

    daemon->run([&] { manager.lock()->stop(); });
    EXPECT_EQ(workers.takeCalls(), Texts{"stop"});
    // The fakes are absent here, because debug mode without an internal build is not enough. The
    // second round has both.
    EXPECT_EQ(std::exchange(lessonet->heard, {}),
              (Texts{"accepted one", "declined one", "declined ..", "lessonet stopped"}));

    phone.setFact(facts::internalBuild, true);
    daemon->run([&] {
        manager.lock()->start();
        manager.lock()->stop();
    });
    EXPECT_EQ(lessonet->heard, (Texts{"lessonet stopped", "fakes stopped"}));
}

}  // namespace
