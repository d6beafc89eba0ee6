/*
 * Checks that transfers accepted behind a locked screen outlive the daemon and are finished after
 * the unlock. The tests accept and upload through TestReceiving, end the daemon by a restart or by
 * kill and start, unlock, let simulated time pass, and then compare the files in Downloads and in
 * the device's library. The doubles for the workspace and the library are shared by all programs
 * of the phone, so their delays and notes carry over from one run of the daemon to the next.
 */
#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/flicket-receive/TestWorkspace.h"
#include "Daemon/flicket-receive/TransferFolders.h"
#include "platform/libraries/Library.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ScreenFacts.h"

namespace {

namespace fs = std::filesystem;

// What was accepted while the screen was locked.
struct UnfinishedTransfers : TestReceiving {
    // Both doubles are published before start(), which is when the programs come up. The screen is
    // locked from the outset, so nothing accepted is finished until a test calls unlock().
    explicit UnfinishedTransfers(std::uint64_t seed = 0) : TestReceiving(seed) {
        phone.publishInEachProgram<Workspace>(workspace);
        phone.publishInEachProgram<LibraryTrouble>(trouble);
        phone.setFact(facts::uiLocked, true);
        // Without these entries arrive would write the file's own name as its contents, which is
        // neither a calendar nor a pass.
        contents["a.ics"] = "BEGIN:VCALENDAR\nBEGIN:VEVENT\nSUMMARY:Party\nEND:VEVENT\nEND:VCALENDAR\n";
        contents["a.pass"] = R"({"description": "Ferry"})";
    }

    void endDaemon() {
        daemon->restart();
        world.advance(2s);  // until the app observes it again
    }
    void unlock() { phone.setFact(facts::uiLocked, false); }

    const std::shared_ptr<NotingWorkspace> workspace = std::make_shared<NotingWorkspace>();
    const std::shared_ptr<LibraryTrouble> trouble = std::make_shared<LibraryTrouble>();
    const Dictionary fromVoxnote{{kSFOperationBundleIDKey, "com.velmar.Voxnote"}};
};

TEST_F(UnfinishedTransfers, AreFinishedOnceWhereverTheDaemonEnds) {
    // The number counts files in the library, not items: two recordings leave four files there,
    // two photos leave two.
    const struct {
        Texts names;
        std::string library;
        std::size_t filesInLibrary;
    } cases[] = {{{"a.ics"}, "Calendar", 1},
                 {{"a.pass"}, "Passes", 1},
                 {{"a.m4a", "b.m4a"}, "Recordings", 4},
                 {{"a.jpg", "b.jpg"}, "Photos", 2},
                 {{"a.vcf"}, "Apps", 1}};
    // Each row ends the daemon at another point. With 5 s for an import, 0 s after the unlock
    // falls before it, and 7 s falls after one import but short of the 10 s that two would take.
    // With 5 s for the open, the end comes while the app is awaited.
    const struct {
        std::string name;
        Duration import, show, afterUnlock;
    } ends[] = {{"before the unlock", 0s, 0s, 0s},
                {"before the import", 5s, 0s, 0s},
                {"after one import", 5s, 0s, 7s},
                {"while the app starts", 0s, 5s, 0s}};
    start();
    for (const auto& [names, library, filesInLibrary] : cases) {
        for (const auto& end : ends) {
            SCOPED_TRACE(names[0] + ", " + end.name);
            phone.setFact(facts::uiLocked, true);
            trouble->delay = end.import;
            workspace->answerDelay = end.show;
            receive(names, fromVoxnote);
            endDaemon();
            // The first row has no delays and skips this: its daemon ends only while the screen is
            // locked. The others end a second time in the middle of the work.
            if (end.import + end.show > 0s) {
                unlock();
                world.advance(end.afterUnlock);
                endDaemon();
            }
            trouble->delay = workspace->answerDelay = 0s;
            unlock();
            world.advance(15s);
            // One more run after everything is done, to show that it does not start the work
            // again.
            endDaemon();

            // filesIn looks at any depth, so a file left behind in the transfer's own folder would
            // show up here as well.
            EXPECT_EQ(filesIn(downloads), names);
            EXPECT_EQ(filesIn(phone.device.libraryFolder() / library).size(), filesInLibrary);
            // The next round counts from nothing again.
            fs::remove_all(downloads);
            fs::remove_all(phone.device.libraryFolder() / library);
        }
    }
}

TEST_F(UnfinishedTransfers, LinksAreOpenedAfterTheUnlockOrWaitForSomebodyToReadThem) {
    start();
    receive({"https://example.com/opened"});
    Incoming kept = ask({"https://example.com/kept"});
    // The second action offered, not the one that accept() picks: this link is to be kept for
    // reading, not opened.
    choose(last().possibleActions().at(1));
    upload(kept);
    endDaemon();
    unlock();
    // The exact list also shows that the kept link was not opened and that the other was opened
    // once.
    EXPECT_EQ(workspace->opened, Texts{"https://example.com/opened"});

    // The kept link must come back in yet another run, since nobody has dismissed it.
    endDaemon();
    EXPECT_EQ(last().identifier, kept.identifier);
    EXPECT_EQ(last().transferState, State::completedAndKept);
    EXPECT_EQ(last().completedURLs, Texts{"https://example.com/kept"});
    dismiss();
    EXPECT_FALSE(exists(downloads / "com.velmar.Flicket"));
}

TEST_F(UnfinishedTransfers, WaitForDownloadsThatIsAway) {
    const Path disk = phone.folder / "disk", unplugged = phone.folder / "unplugged";
    *makeFolders(disk);
    phone.setFact(facts::downloadsFolder, disk.native());
    start();
    // In the first round the running daemon still knows the transfer when the disk goes. In the
    // second a new run starts without Downloads, where loadAllPersistedTransfers fails, and must
    // find the transfer after the disk is back.
    for (const bool daemonEnds : {false, true}) {
        SCOPED_TRACE(daemonEnds);
        phone.setFact(facts::uiLocked, true);
        Incoming incoming = ask({"a.ics"});
        // ask assumed the default Downloads, but this device receives onto the disk.
        incoming.folder = disk / "com.velmar.Flicket" / incoming.identifier;
        accept();
        upload(incoming);
        rename(disk, unplugged);
        if (daemonEnds) endDaemon();
        unlock();
        world.advance(300s);
        rename(unplugged, disk);
        world.advance(60s);
        EXPECT_EQ(filesIn(disk), Texts{"a.ics"});
        EXPECT_EQ(filesIn(phone.device.libraryFolder() / "Calendar").size(), 1u);
        fs::remove_all(phone.device.libraryFolder() / "Calendar");
        fs::remove(disk / "a.ics");
    }
}

TEST_F(UnfinishedTransfers, WaitForADiskWhoseMountPointWasEmptyAtTheStart) {
    const Path disk = phone.folder / "disk", unplugged = phone.folder / "unplugged";
    *makeFolders(disk);
    phone.setFact(facts::downloadsFolder, disk.native());
    start();
    Incoming incoming = ask({"a.ics"});
    incoming.folder = disk / "com.velmar.Flicket" / incoming.identifier;
    accept();
    upload(incoming);
    daemon->kill();
    // The disk goes, and an empty folder takes its place. To the new run this looks like a
    // Downloads without transfers, not like one that is away.
    rename(disk, unplugged);
    *makeFolders(disk);
    daemon->start();
    unlock();
    world.advance(2s);
    // A directory can be renamed onto another only if that one is empty, so this also relies on
    // the daemon having left nothing in the mount point.
    rename(unplugged, disk);
    phone.setFact(facts::uiLocked, true);
    Incoming running = ask({"b.ics"});
    running.folder = disk / "com.velmar.Flicket" / running.identifier;
    accept();
    unlock();
    world.advance(10s);
    // The older transfer is finished while b.ics is accepted but has not arrived. Its folder is
    // not marked whole yet, and must not be cleared away for that.
    EXPECT_TRUE(exists(disk / "a.ics"));
    upload(running);
    EXPECT_TRUE(exists(disk / "b.ics"));
}

// Differs from its base only in the seed for the world, 1 instead of 0.
struct UnfinishedTransfersOnBusyThreads : UnfinishedTransfers {
    UnfinishedTransfersOnBusyThreads() : UnfinishedTransfers(1) {}
};

TEST_F(UnfinishedTransfersOnBusyThreads, GoInTheOrderInWhichTheyWereAccepted) {
    const Path calendar = phone.device.libraryFolder() / "Calendar";
    start();
    for (const bool daemonEnds : {false, true}) {
        SCOPED_TRACE(daemonEnds);
        phone.setFact(facts::uiLocked, true);
        // From 10 to 19 the minute always has two digits: the first start is 20271231T211000Z, the
        // last 20271231T211900Z. All ten events share one UID.
        for (int minute = 10; minute < 20; ++minute) {
            contents["a.ics"] = "BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:dinner\nDTSTART:20271231T21" +
                                std::to_string(minute) + "00Z\nEND:VEVENT\nEND:VCALENDAR\n";
            Incoming incoming = ask({"a.ics"});
            accept();
            upload(incoming);
            // Sets the records a minute apart, because the loading sorts by this time and quick
            // writes might share one.
            last_write_time(incoming.folder / "Transfer", fs::file_time_type(std::chrono::minutes(minute)));
        }
        if (daemonEnds) endDaemon();
        unlock();
        world.advance(10s);
        ASSERT_EQ(filesIn(calendar).size(), 1u);
        // One file remains for the shared UID, and it must hold the event of 21:19, the last
        // accepted. Any other order of imports could leave an earlier one.
        EXPECT_EQ(asText(*readFile(calendar / filesIn(calendar)[0])), contents["a.ics"]);
        fs::remove_all(calendar);
    }
}

TEST_F(UnfinishedTransfers, GoToTheDeviceThatAcceptedThem) {
    start();
    receive({"a.ics"});
    TestDevice& other = world.addDevice("other");
    other.setFact(facts::downloadsFolder, downloads.native());
    // With the daemon gone it no longer holds the folder, so the other device has to be turned
    // away by the device named in the record.
    daemon->kill();
    EXPECT_EQ(other.run(loadAllPersistedTransfers)->size(), 0u);
    daemon->start();
    unlock();
    EXPECT_EQ(filesIn(phone.device.libraryFolder() / "Calendar").size(), 1u);
}

TEST_F(UnfinishedTransfers, WhoseFilesSomebodyHasTakenAreForgotten) {
    start();
    Incoming incoming = ask({"a.ics"});
    accept();
    upload(incoming);
    daemon->kill();
    // The record and the mark stay behind with an empty items folder, so reading answers POSIX 2
    // and the folder is removed.
    fs::rename(incoming.folder / "Files/a.ics", downloads / "mine.ics");
    // From here on, any update would mean that the new run had announced the transfer.
    updates.clear();
    daemon->start();
    unlock();
    world.advance(10s);
    EXPECT_TRUE(updates.empty());
    EXPECT_EQ(filesIn(downloads), Texts{"mine.ics"});
}

TEST_F(UnfinishedTransfers, OfAnEarlierVersionHaveTheirFilesSaved) {
    // Laid out by hand before start(), with files but no "Transfer" record. Loading then falls
    // back to finishMove, which needs no unlock, so the screen stays locked here.
    const Path folder = downloads / "com.velmar.Flicket/one";
    *makeFolders(folder / "Files");
    *replaceFile(folder / "Files/a.ics", {});
    *replaceFile(folder / "Accepted", {});
    start();
    EXPECT_EQ(filesIn(downloads), Texts{"a.ics"});
}

}  // namespace
