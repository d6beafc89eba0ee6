#include <algorithm>

#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/flicket-receive/TransferFolders.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericFiles.h"
#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "platform/apps/ShippedApps.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/urls/Urls.h"

namespace {

struct TransferManager : TestReceiving {
    static void put(const Path& file) {
        *makeFolders(file.parent_path());
        *replaceFile(file, {});
    }
};

// Generic files with the traits of other handlers.
struct Scripted : SDFlicketHandlerGenericFiles {
    using SDFlicketHandlerGenericFiles::SDFlicketHandlerGenericFiles;
    bool shouldExtractImagesFromStirpics() const override { return true; }
    void prepareForAccept() override { ++preparations; }

    int preparations = 0;
};

// Takes all items. The note is called with each handler that is made.
HandlerRow scriptedRow(std::function<void(const std::shared_ptr<Scripted>&)> note) {
    return {{"Scripted", kSFFlicketTransferTypeCredentialLinks, "GENERIC_FILE"},
            [](const AnnouncedItems&) { return true; },
            [note](auto transfer, const HandlerKind& kind) {
                const auto handler = std::make_shared<Scripted>(transfer, kind);
                note(handler);
                return handler;
            }};
}

TEST_F(TransferManager, AnAcceptedFileEndsInDownloadsUnderAFreeName) {
    put(downloads / "trip.mp4");
    start();
    Incoming incoming = ask({"trip.mp4"});
    EXPECT_EQ(last().transferState, State::waitingForAnswer);
    EXPECT_EQ(last().contentsDescription, "Desk wants to send you a video.");
    EXPECT_EQ(last().cancelAction->localizedTitle, "Decline");
    EXPECT_EQ(workers.takeCalls(), Texts{});

    accept();
    EXPECT_EQ(workers.takeCalls(), Texts{"accept"});
    report(incoming, kSFOperationEventProgress);
    EXPECT_EQ(last().contentsDescription, "Receiving a video from Desk.");
    EXPECT_EQ(last().cancelAction->localizedTitle, "Cancel");
    const std::size_t told = updates.size();
    report(incoming, kSFOperationEventProgress);
    EXPECT_EQ(updates.size(), told);

    upload(incoming);
    EXPECT_EQ(last().transferState, State::completed);
    EXPECT_EQ(last().completedURLs, Texts{fileURLForPath(downloads / "trip 2.mp4")});
    EXPECT_EQ(removals.size(), 1u);
    EXPECT_EQ(filesIn(downloads), (Texts{"trip 2.mp4", "trip.mp4"}));
    EXPECT_EQ(*readFile(downloads / "trip 2.mp4"), toBytes("trip.mp4"));
    EXPECT_FALSE(exists(incoming.folder.parent_path()));
}

TEST_F(TransferManager, AnotherDownloadsFolderMeanwhileGetsTheFileAndNothingStaysInTheFirst) {
    const Path other = phone.folder / "Other";
    *makeFolders(other);
    start();
    Incoming incoming = ask({"trip.mp4"});
    accept();
    phone.setFact(facts::downloadsFolder, other.native());
    upload(incoming);
    EXPECT_EQ(last().transferState, State::completed);
    EXPECT_EQ(filesIn(other), Texts{"trip.mp4"});
    EXPECT_FALSE(exists(incoming.folder.parent_path()));
}

TEST_F(TransferManager, OfBadEndsThatNobodyDismissesOnlyTheLatestStay) {
    start();
    Incoming accepted = ask({"a.txt"});
    accept();
    report(accepted, kSFOperationEventCancelled);
    EXPECT_EQ(last().cancelAction.value().localizedTitle, "OK");
    const Incoming mixed = ask({"a.txt", "b.zip"});
    const Incoming waiting = ask({"a.txt"});

    const auto askAndLeave = [&](const std::string& description) {
        Incoming incoming = ask({"a.txt"}, {{kSFOperationItemsDescriptionKey, description}});
        report(incoming, kSFOperationEventCancelled);
    };
    for (int count = 0; count < 32; ++count) askAndLeave("");
    ASSERT_EQ(removals.size(), 1u);
    EXPECT_EQ(removals.front().identifier, mixed.identifier);
    EXPECT_TRUE(mixed.worker.expired());

    askAndLeave(std::string(4 << 20, 'x'));
    EXPECT_EQ(removals.size(), 33u);
    for (const std::string& kept : {accepted.identifier, waiting.identifier})
        EXPECT_EQ(std::ranges::count(removals, kept, &SFFlicketTransfer::identifier), 0);
}

TEST_F(TransferManager, OfOwnTransfersThatWaitForAChoiceOnlyTheLatestStayAndNoFileGoes) {
    apps = {{.bundleIdentifier = "viewer", .documentTypes = {"text.plain"}}};
    start();
    receive({"answered.txt"});
    for (int count = 0; count < 34; ++count) {
        Incoming incoming = ask({"a.txt"}, {{kSFOperationAutoAcceptKey, true}});
        upload(incoming);
    }
    ASSERT_EQ(removals.size(), 2u);
    EXPECT_TRUE(removals[0].metaData.didAutoAccept);
    EXPECT_EQ(std::ranges::count_if(filesIn(downloads), [](const Path& file) { return !file.has_parent_path(); }), 35);
}

TEST_F(TransferManager, NoDescriptionHidesATransferFromTheObservers) {
    start();
    const std::string deep = std::string(valueDepthMax - 1, '[') + std::string(valueDepthMax - 1, ']');
    ask({"a.txt"}, {{kSFOperationItemsDescriptionKey, "{\"a\":" + deep + "}"}});
    EXPECT_EQ(updates.size(), 1u);
}

TEST_F(TransferManager, ADeclineStopsTheOperationAndLeavesNothing) {
    start();
    Incoming incoming = ask({"a.txt"});
    put(incoming.folder / "Files/a.txt");
    const SFFlicketAction tooLate = last().possibleActions().at(0);
    dismiss();
    choose(tooLate);
    EXPECT_EQ(workers.takeCalls(), Texts{"stop"});
    EXPECT_EQ(removals.at(0).userResponse(), SFFlicketUserResponse::declined);
    EXPECT_FALSE(exists(incoming.folder));
}

TEST_F(TransferManager, AFailedTransferOffersOnlyItsDismissal) {
    start();
    Incoming incoming = ask({"a.txt"});
    const SFFlicketAction acceptance = last().possibleActions().at(0);
    fail(incoming, {std::string(SFOperationErrorDomain), kSFOperationErrorNotEnoughSpace});
    choose(acceptance);
    EXPECT_EQ(last().userResponse(), SFFlicketUserResponse::none);
    EXPECT_EQ(last().failureReason, SFFlicketTransferFailureReason::transferFailed);
    EXPECT_EQ(last().contentsDescription, "There is too little free space.");
    EXPECT_EQ(offered(), Texts{});
    EXPECT_EQ(last().cancelAction->localizedTitle, "OK");
}

TEST_F(TransferManager, AcceptsByItselfOnlyWhatHasAnActionAndAnApp) {
    apps = {{.bundleIdentifier = std::string(kFilesAppBundleID), .documentTypes = {"text.plain"}}};
    const auto isJustLinks = [](const AnnouncedItems& items) { return items.isJustLinks(); };
    handlers.insert(handlers.begin(), {{"WithoutActions"}, isJustLinks, [](auto transfer, const HandlerKind& kind) {
                                           return std::make_shared<SDFlicketHandler>(transfer, kind);
                                       }});
    start();
    for (const auto& [name, accepted] : {std::pair{"a.txt", true}, {"unsupported.zip", false}, {"no:action", false}}) {
        SCOPED_TRACE(name);
        const Incoming incoming = ask({name}, {{kSFOperationAutoAcceptKey, true}});
        EXPECT_EQ(last().identifier, incoming.identifier);
        EXPECT_EQ(workers.takeCalls(), accepted ? Texts{"accept"} : Texts{});
        EXPECT_EQ(last().metaData.didAutoAccept, accepted);
    }
}

TEST_F(TransferManager, ALateObserverHearsOfEveryTransferOnce) {
    Texts heard;
    start();
    Texts existing{ask({"a.txt"}).identifier, ask({"b.txt"}).identifier};
    const std::size_t told = updates.size();
    phone.run([&] {
        const auto note = [&](const SFFlicketTransfer& transfer) { heard.push_back(transfer.identifier); };
        Program::current().publish<SFFlicketTransferObserver>(
            std::make_shared<SFFlicketTransferObserver>(SFFlicketTransferObserver::Handlers{note, note}));
    });
    world.settle();
    EXPECT_TRUE(std::ranges::is_permutation(heard, existing));
    EXPECT_EQ(updates.size(), told);
}

TEST_F(TransferManager, OnlyVisibleFoldersOfAnEarlierRunAreDeleted) {
    for (const char* name : {"left/Files/a", ".hidden/b", "plain"}) put(downloads / "com.velmar.Flicket" / name);
    put(downloads / "mine/c");
    create_directory_symlink(downloads / "mine", downloads / "com.velmar.Flicket/link");
    start();
    EXPECT_EQ(filesIn(downloads), (Texts{"com.velmar.Flicket/.hidden/b", "com.velmar.Flicket/plain", "mine/c"}));
}

TEST_F(TransferManager, WhatWasDiscardedIsNotSavedAtTheNextStartAndItsNameIsFreeAtOnce) {
    start();
    const Path folder = ask({"a.txt"}).folder, again = folder / "Files/again.txt";
    daemon->run([&] {
        *markAcceptedAndWhole(folder / "Files");
        discardTransferFolder(folder);
        EXPECT_FALSE(isAcceptedAndWhole(Path(folder.native() + ".discarded") / "Files")) << "all else may come later";
        EXPECT_TRUE(makeReceiveFolder(folder.filename()));
        put(again);
    });
    world.settle();
    EXPECT_TRUE(exists(again));
}

TEST_F(TransferManager, AnotherDeviceWithTheSameDownloadsClearsAwayOnlyWhatNobodyHolds) {
    start();
    const Path file = ask({"a.txt"}).folder / "Files/a.txt";
    put(file);
    TestDevice& other = world.addDevice("other");
    other.setFact(facts::downloadsFolder, downloads.native());
    EXPECT_TRUE(other.run(loadAllPersistedTransfers));
    EXPECT_TRUE(exists(file));
    daemon->kill();
    EXPECT_TRUE(other.run(loadAllPersistedTransfers));
    EXPECT_FALSE(exists(file));
}

TEST_F(TransferManager, ALinkInPlaceOfTheTransfersFolderCostsNothingThatLiesBehindIt) {
    put(phone.folder / "Documents/diary");
    *makeFolders(downloads);
    create_directory_symlink(phone.folder, downloads / "com.velmar.Flicket");
    start();
    EXPECT_TRUE(exists(phone.folder / "Documents/diary"));
    EXPECT_FALSE(is_symlink(downloads / "com.velmar.Flicket"));
}

TEST_F(TransferManager, AChosenDestinationLosesOnlyTheItemsOfAnUnfinishedTransfer) {
    put(downloads / "mine");
    phone.setFact(facts::uiLocked, true);
    start();
    const std::string destination = fileURLForPath(downloads);
    for (const std::string name : {"dismissed.txt", "completed.txt"}) {
        Incoming incoming = ask({name}, {{kSFOperationDestinationURLKey, destination}});
        accept();
        EXPECT_EQ(workers.takeCalls(), (Texts{"to " + destination, "accept"}));
        put(downloads / name);
        report(incoming, kSFOperationEventFinished, {{kSFOperationItemsKey, Array{fileURLForPath(downloads / name)}}});
        EXPECT_EQ(last().transferState, State::received) << "the action waits for the unlock";
        if (name == "dismissed.txt")
            dismiss();
        else
            phone.setFact(facts::uiLocked, false);
        EXPECT_FALSE(exists(incoming.folder));
    }
    EXPECT_EQ(filesIn(downloads), (Texts{"completed.txt", "mine"}));

    Incoming incoming = ask({"junk.ics"}, {{kSFOperationDestinationURLKey, destination}});
    accept();
    put(downloads / "junk.ics");
    report(incoming, kSFOperationEventFinished,
           {{kSFOperationItemsKey, Array{fileURLForPath(downloads / "junk.ics")}}});
    EXPECT_EQ(offered(), Texts{"Open with Files"});
    dismiss();
    EXPECT_EQ(filesIn(downloads).size(), 3u) << "it was not imported, but it was saved";
}

TEST_F(TransferManager, AHandlerIsPreparedOnlyForTheFirstAcceptingAction) {
    std::weak_ptr<Scripted> handler;
    apps = {{.bundleIdentifier = "viewer", .documentTypes = {"text.plain"}}};
    handlers = {scriptedRow([&](const auto& made) { handler = daemon->keep(made); })};
    start();
    receive({"a.txt"});
    accept();
    EXPECT_EQ(last().transferState, State::completed);
    EXPECT_EQ(handler.lock()->preparations, 1);
}

TEST_F(TransferManager, TheOutcomeOfTheInstalledHandlerDecides) {
    std::weak_ptr<SDFlicketHandler> handler;
    handlers = {scriptedRow([&](const auto& made) { handler = made; })};
    start();
    const auto complete = [&](SDFlicketHandler::Outcome outcome) {
        handler.lock()->completionHandler(outcome);
        world.settle();
    };

    Incoming kept = ask({"a.txt"});
    accept();
    EXPECT_TRUE(kept.worker.lock()->extracts);
    daemon->run([&] { handler.lock()->transfer->setSelectedAction({}); });
    complete({.success = true, .keep = true});
    EXPECT_EQ(last().transferState, State::completedAndKept);
    EXPECT_EQ(offered(), Texts{"Open"});
    EXPECT_EQ(last().cancelAction->localizedTitle, "Dismiss");
    dismiss();
    EXPECT_FALSE(exists(kept.folder));
    EXPECT_EQ(RecordedMetrics(phone.folder).lines(metrics::eventsFile).size(), 2u)
        << "the acceptance and the dismissal";

    const Incoming uncleaned = ask({"a.txt"});
    complete({.success = true, .cleanUp = false});
    EXPECT_EQ(last().transferState, State::completed);
    EXPECT_TRUE(exists(uncleaned.folder));

    Incoming replaced = ask({"a.txt"});
    daemon->keep(handler.lock());
    report(replaced, kSFOperationEventCancelled);
    complete({.success = true});
    EXPECT_EQ(last().transferState, State::cancelled);
    EXPECT_EQ(removals.size(), 1u);
}

}  // namespace
