/*
 * Runs the daemon on a simulated device and checks what it answers about contact hashes, mostly
 * through the status monitor. A typical test saves contacts from outside the daemon, calls
 * start(), edits or restarts, and then compares answers, file content and log lines. The device's
 * file, defaults and facts outlive a killed daemon, while its memory does not, which is how
 * recovery is tested. restart() empties the log, so log checks after it speak of the latest run.
 * start() has to come before restart() and ask(), since both use the daemon pointer it sets.
 */
#include "Daemon/hashes/SDFlicketContactHashManager.h"

#include <gtest/gtest.h>

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/hashes/ContactHashRows.h"
#include "Daemon/hashes/HashFile.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/accounts/AccountStore.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestWorld.h"

namespace {

using Manager = SDFlicketContactHashManager;
using Texts = std::vector<std::string>;

// Keeps the order of the texts, on which some answers depend. With size 2, four addresses give the
// 8 bytes of a short hash question; with size 3, three give the 9 of a medium one.
Bytes prefixes(const Texts& texts, std::size_t size) {
    Bytes joined;
    for (const std::string& text : texts) append(joined, ByteView(SDHashFromString(text)).first(size));
    return joined;
}

// The manager below a status monitor, through which it is asked as beaming asks it.
struct Hashes : testing::Test {
    // Has to be declared first: the device comes out of the world, and the store, the defaults and
    // the file path out of the device.
    TestWorld world;
    TestDevice& phone = world.addDevice();
    ContactStore contacts{phone.device};
    const Defaults defaults{daemonDefaultsDomain, phone.device};
    const Path file = phone.run(cdbDatabaseInfo).file;
    TestProgram* daemon = nullptr;

    void start() {
        daemon = &phone.client({.identifier = "com.velmar.conveyd"}, [] {
            CoreRegistry registry;
            addContactHashRows(registry);
            SDStatusMonitor::sharedMonitor();
        });
        world.settle();
    }

    // Kills without a chance to write, so staged changes are lost from memory and must be
    // recovered from what is on disk.
    void restart() {
        daemon->kill();
        phone.log->clear();
        daemon->start();
        world.settle();
    }

    // Settles afterwards, so the daemon has dealt with the edit when this returns. Tests that want
    // an edit left unhandled call the store directly.
    void change(const std::function<Result<void>()>& edit) {
        EXPECT_TRUE(phone.run(edit));
        world.settle();
    }
    // Replaces the addresses the contact had; an empty list leaves a contact without addresses.
    void save(std::string id, Texts addresses) {
        change([&] { return contacts.save({.identifier = id, .givenName = "Name", .emailAddresses = addresses}); });
    }

    template <class Function, class... Arguments>
    auto ask(Function function, const Arguments&... arguments) {
        // Runs inside the daemon, because the shared monitor belongs to the program that asks for
        // it.
        return daemon->run([&] { return std::invoke(function, *SDStatusMonitor::sharedMonitor(), arguments...); });
    }

    // Whose it is; "" for nobody's.
    std::string owner(const std::string& address) {
        return ask(&SDStatusMonitor::contactForEmailHash, combinedHashOf({address}), "").value_or(Contact{}).identifier;
    }
    bool wakes(const Texts& four) { return ask(&SDStatusMonitor::contactsContainsShortHashes, prefixes(four, 2)); }

    // Searches the raw bytes. A missing or unreadable file counts as empty, so false does not
    // prove that there is a file.
    bool fileHolds(std::string_view text) { return asText(readFile(file).valueOr({})).find(text) != text.npos; }
    bool isDirty() { return defaults.boolean(hashesDirtyKey).value_or(false); }
    void forcePersist() {
        daemon->run([] { Manager::shared()->forcePersistNow(); });
        world.settle();
    }
};

TEST_F(Hashes, NothingIsMadeBeforeTheFirstUnlock) {
    save("c1", {"a@x"});
    const Path oldFile = Path(file).replace_extension("flicket_dbv3");
    *makeFolders(file.parent_path());
    *replaceFile(oldFile, {});
    // The lock must be set before the reboot, so that the device comes up without having been
    // unlocked since.
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    start();
    EXPECT_EQ(owner("a@x"), "");
    EXPECT_FALSE(phone.log->contains("SDFlicketContactHashManager"));

    // The question follows without settling, so the first answer after the unlock must already be
    // right.
    phone.setFact(facts::lockState, facts::bagUnlocked);
    EXPECT_EQ(owner("a@x"), "c1");
    EXPECT_FALSE(exists(oldFile));
    EXPECT_EQ(phone.log->count("Hashing: SDFlicketContactHashManager activated."), 1);
}

TEST_F(Hashes, BuildAndEditNeedNoMainQueue) {
    save("c1", {"a@x"});
    std::shared_ptr<Manager> manager;
    TestProgram& program = phone.client();
    const auto mainQueue = program.program().mainQueue;
    program.run([&] {
        SDStatusMonitor::sharedMonitor();
        manager = Manager::shared();
        manager->activate();
        // From here on, work that waited for the main queue would hang, so the build and the edit
        // below must finish without it.
        mainQueue->suspend();
    });
    world.settle();
    EXPECT_TRUE(fileHolds("c1,a@x"));

    *contacts.save({.identifier = "c1", .emailAddresses = {"b@x"}});
    // Nothing settles before the question: the query waits for the manager's queue, where this
    // update is already in line ahead of it.
    manager->hashesNeedUpdating();
    EXPECT_EQ(std::exchange(manager, nullptr)->addressOrNumForHash(combinedHashOf({"b@x"})), "b@x");
    mainQueue->resume();
}

TEST_F(Hashes, QueriesFindTheContactInTheStoredFile) {
    *contacts.save({.identifier = "c1",
                    .givenName = "Ada",
                    .phoneNumbers = {"+1 415 555 0123"},
                    .emailAddresses = {"User@Example.com"},
                    .instantMessageAddresses = {"user@example.com"}});
    *contacts.save({.identifier = "with,comma", .emailAddresses = {"comma@x"}});
    start();
    // The first run builds the file; the second has to answer from it, which the check for no
    // regeneration confirms.
    restart();
    ASSERT_TRUE(phone.log->contains("regenerateEntireDB = false"));

    // Two hashes joined by a comma. The first does not decode, which is logged once, and the
    // second must still be tried.
    const std::string hash = "no-base64!,tMmiiTI7IaAcPpQPFQ65uMVCWH8av9jw4cwf/F5HVRQ=";
    EXPECT_EQ(ask(&SDStatusMonitor::contactForEmailHash, hash, ""), *contacts.contact("c1"));
    EXPECT_EQ(phone.log->count("base64 decode must have failed"), 1);
    // The address was saved with capitals as well, but is hashed and reported in lower case.
    EXPECT_EQ(ask(&SDStatusMonitor::infoForEmailHash, hash, ""), "user@example.com");
    EXPECT_EQ(ask(&SDStatusMonitor::infoForEmailHash, combinedHashOf({"x"}), combinedHashOf({"y", "14155550123"})),
              "14155550123");
    // A record's value is split at its first comma, so a contact whose identifier has a comma is
    // not found.
    EXPECT_EQ(owner("comma@x"), "");

    const auto byMedium = &SDStatusMonitor::contactIdentifierForMediumHashes;
    // Three medium hashes are answered even when the last one matches. Four or two get nothing,
    // although the matching hash is among them.
    EXPECT_EQ(ask(byMedium, prefixes({"x", "y", "user@example.com"}, 3)), "c1");
    EXPECT_EQ(ask(byMedium, prefixes({"x", "y", "z", "user@example.com"}, 3)), std::nullopt);
    EXPECT_EQ(ask(byMedium, prefixes({"user@example.com", "x"}, 3)), std::nullopt);
    // Likewise four short hashes are accepted, and three or five refused despite a match.
    EXPECT_TRUE(wakes({"x", "y", "z", "14155550123"}));
    EXPECT_FALSE(wakes({"14155550123", "x", "y"}));
    EXPECT_FALSE(wakes({"w", "x", "y", "z", "14155550123"}));
}

TEST_F(Hashes, AnEditIsAnsweredBeforeItIsAnnouncedAndWrittenAfterAQuietTime) {
    save("c1", {"old@x"});
    start();
    // Filled in by the observer at the moment of the notification, to prove that listeners who ask
    // at once get the new address.
    std::optional<std::string> atAnnouncement;
    daemon->keep(daemon->run([&] {
        return NotificationCenter::current()->observe(kStatusContactsChanged, [&](const Notification&) {
            atAnnouncement = SDStatusMonitor::sharedMonitor()->infoForEmailHash(combinedHashOf({"new@x"}), "");
        });
    }));
    save("c1", {"new@x"});
    EXPECT_EQ(atAnnouncement, "new@x");
    EXPECT_EQ(owner("old@x"), "");
    EXPECT_TRUE(phone.log->contains("numUpdates: 1\nnumDeletes: 0\nnumAdds: 0"));

    // The edit is written after 1200 quiet seconds: at 1199 the file is still the old one and the
    // dirty flag set, and one second later both have changed.
    world.advance(1199s);
    EXPECT_TRUE(isDirty() && fileHolds("old@x"));
    world.advance(1s);
    EXPECT_TRUE(!isDirty() && !fileHolds("old@x") && fileHolds("c1,new@x"));
    EXPECT_TRUE(contacts.changeHistory(ContactStoreChangeRegisterIdentifier)->changes.empty());

    // With no address left there is nothing to add, so this write consists of the staged deletion
    // alone.
    save("c1", {});
    EXPECT_EQ(owner("new@x"), "");
    forcePersist();
    EXPECT_FALSE(fileHolds("new@x"));
}

TEST_F(Hashes, AStreamOfEditsPutsTheWriteOffOnlySoFar) {
    save("c1", {"a@x"});
    start();
    // Each edit comes 600 seconds after the last, within the quiet time of 1200. The last check
    // for no write is at 7800 seconds; the write is there by 8400, though quiet would have lasted
    // until 9000, so an upper limit on the delay caused it.
    for (int edit = 0; edit < 14; ++edit) {
        EXPECT_FALSE(phone.log->contains("Persist timer fired."));
        save("c1", {"b@x"});
        world.advance(600s);
    }
    EXPECT_EQ(phone.log->count("Persisting finished."), 1);

    save("c2", {"c@x"});
    forcePersist();
    EXPECT_TRUE(fileHolds("c@x"));
    // Long enough for a timer left over from the edit of c2 to fire; the count staying at 1 shows
    // that the forced write leaves none.
    world.advance(3h);
    EXPECT_EQ(phone.log->count("Persist timer fired."), 1);
}

TEST_F(Hashes, ChangesThatWereNotWrittenAreWrittenAtTheNextStart) {
    save("c1", {"old@x"});
    start();
    save("c1", {"new@x"});
    // Added and removed before a write, so nothing of it may reach the file when the changes are
    // recovered.
    save("fleeting", {"fleeting@x"});
    change([&] { return contacts.remove("fleeting"); });
    restart();
    EXPECT_TRUE(phone.log->contains("Possibly recovering from crash, so persist immediately"));
    EXPECT_TRUE(!isDirty() && !fileHolds("old@x") && !fileHolds("fleeting") && fileHolds("new@x"));
}

TEST_F(Hashes, AFileThatCannotBeTrustedIsRebuilt) {
    // Pairs the log text that names the reason for a rebuild with the damage that leads to it. In
    // the last case the value without a comma is met when the records are read for a write, so c2
    // is saved to make a write necessary at the next start.
    const std::pair<const char*, Task> cases[] = {
        {"storeIsNew: true", [&] { remove(file); }},
        {"hashesFailedToUpdate: true", [&] { *defaults.set(hashesAreCorrectKey, false); }},
        {"changesTruncated: true",
         [&] {
             *contacts.clearChangeHistory(ContactStoreChangeRegisterIdentifier, {"other", 0});
         }},
        {"forceRebuild: true",
         [&] {
             *keyValueFile::write(file, std::vector<keyValueFile::Record>{{Bytes(32), toBytes("no comma")}});
             *contacts.save({.identifier = "c2", .emailAddresses = {"b@x"}});
         }},
    };
    save("c1", {"a@x"});
    start();
    // Each round starts from the file that the round before has rebuilt.
    for (const auto& [reason, spoil] : cases) {
        SCOPED_TRACE(reason);
        spoil();
        restart();
        EXPECT_TRUE(phone.log->contains(reason) && phone.log->contains("Contacts db count"));
        EXPECT_TRUE(fileHolds("c1,a@x"));
        EXPECT_EQ(owner("a@x"), "c1");
    }
}

TEST_F(Hashes, AnotherCountryOrAddressBookLeavesNoStaleHashes) {
    *ContactStore(phone.device).save({.identifier = "c1", .phoneNumbers = {"0301234567"}});
    // The number has no country code, so its hash depends on this: 0301234567 becomes 49301234567
    // in DE and 31301234567 in NL.
    phone.setFact(facts::country, "DE");
    start();
    phone.setFact(facts::country, "NL");
    restart();
    EXPECT_EQ((Texts{owner("49301234567"), owner("31301234567")}), (Texts{"", "c1"}));

    daemon->kill();
    remove_all(phone.device.libraryFolder() / "Contacts");
    restart();
    // Asks by short hash, which needs no contact. The owner would come back empty just because the
    // contact is gone, even with stale hashes left.
    EXPECT_FALSE(wakes({"31301234567", "x", "y", "z"}));
}

TEST_F(Hashes, TheMemoryStoreStandsInForADamagedFileAndSurvivesEdits) {
    save("c1", {"a@x"});
    save("c2", {"b@x"});
    start();
    // One byte short is enough for the file to be refused.
    resize_file(file, file_size(file) - 1);
    restart();
    EXPECT_TRUE(phone.log->contains("replacing with in-memory store"));

    // Changes c2 alone, so that c1 shows whether the memory store keeps what it had.
    save("c2", {"c@x"});
    EXPECT_EQ((Texts{owner("a@x"), owner("b@x"), owner("c@x")}), (Texts{"c1", "", "c2"}));
    EXPECT_FALSE(exists(file));
    // With no file left, this start builds one from the contacts, including the edit that was held
    // in memory.
    restart();
    EXPECT_TRUE(fileHolds("c1,a@x") && fileHolds("c2,c@x"));
}

TEST_F(Hashes, WithoutAContactStoreEvenTheOwnHashesAreRefusedAndEverybodyCountsAsBlocked) {
    *AccountStore(phone.device).setPrimaryAccount(Account{.username = "me", .emailAddresses = {"me@x"}});
    *makeFolders(phone.device.libraryFolder() / "Contacts" / "Contacts.sqlite");
    start();
    EXPECT_TRUE(phone.log->contains("Updating hashes with in-memory store failed"));
    EXPECT_FALSE(wakes({"me@x", "x", "y", "z"}));
    EXPECT_EQ(owner("me@x"), "");
    // One for each of the two questions above.
    EXPECT_EQ(phone.log->count("hashesAreIncorrect"), 2);
    EXPECT_TRUE(ask(&SDStatusMonitor::contactIsBlocked, Contact{.emailAddresses = {"c1@x"}}));
}

TEST_F(Hashes, ContactsAreKnownAlsoWhileTheDiskIsFull) {
    save("c1", {"a@x"});
    // Made after the contact is saved, which needs the disk, and before the daemon starts. It
    // needs a name to last until the end of the test.
    const testDisk::Trouble full(phone.folder);
    start();
    EXPECT_EQ(owner("a@x"), "c1");
}

TEST_F(Hashes, TheAccountsAddressesMatchWithoutAnyCard) {
    start();
    change([] { return AccountStore().setPrimaryAccount(Account{.username = "me", .emailAddresses = {"me@x"}}); });
    EXPECT_TRUE(wakes({"me@x", "x", "y", "z"}));
    // A contact now shares the account's address, and the user's own hashes must win over it.
    save("c1", {"me@x"});
    // The made-up card has an identifier of its own that no saved contact has, so the manager must
    // be the one to resolve it.
    const std::string fake = owner("me@x");
    EXPECT_TRUE(fake != "" && fake != "c1");
    EXPECT_EQ(daemon->run([&] { return Manager::shared()->contactOrFakeMeCardWithIdentifier(fake); })->emailAddresses,
              Texts{"me@x"});
    EXPECT_FALSE(phone.log->contains("forceRebuild: true"));
}

TEST_F(Hashes, TheMeCardLosesItsOldAddressesAndIsAContactAgainWhenAnotherTakesOver) {
    for (const std::string id : {"first", "second", "third"}) save(id, {id + "@x"});
    *contacts.setMeCard("first");
    start();
    save("first", {"new@x"});
    EXPECT_EQ((Texts{owner("first@x"), owner("new@x")}), (Texts{"", "first"}));
    // The user's own hashes are not in the store, so editing that card stages nothing.
    EXPECT_FALSE(isDirty());

    change([&] { return contacts.setMeCard("second"); });
    EXPECT_EQ(owner("new@x"), "first");
    // At the start "second" was an ordinary contact and in the file. No quiet time has passed, so
    // the takeover itself must have rewritten it.
    EXPECT_FALSE(fileHolds("second@x"));

    // The next takeover happens while no daemon runs, so it has to be noticed at the start.
    daemon->kill();
    *contacts.setMeCard("third");
    restart();
    EXPECT_EQ(owner("second@x"), "second");
}

TEST_F(Hashes, StrangersCannotTryShortHashesFasterThanOneASecond) {
    save("c1", {"a@x"});
    for (const bool newHashing : {true, false}) {
        SCOPED_TRACE(newHashing);
        phone.setPreference("FullyEnableNewHashing", newHashing);
        start();
        // Uses up the tokens with 25 different questions, since a repeated one costs nothing.
        // Guess 2, for example, asks for the values 8, 9, 10 and 11.
        for (int guess = 0; guess < 25; ++guess) {
            Bytes four;
            for (int hash = 0; hash < 4; ++hash) appendLittleEndian(four, guess * 4 + hash, 2);
            EXPECT_FALSE(ask(&SDStatusMonitor::contactsContainsShortHashes, four));
        }
        // Would match, but is refused for want of a token; one second later there is one again.
        EXPECT_FALSE(wakes({"a@x", "x", "y", "z"}));
        world.advance(1s);
        EXPECT_TRUE(wakes({"a@x", "x", "y", "z"}));
        // The same bytes again are free, whereas the other order below counts as a new question
        // and finds no token.
        EXPECT_TRUE(wakes({"a@x", "x", "y", "z"}));
        EXPECT_FALSE(wakes({"x", "a@x", "y", "z"}));
        // The next round needs a new daemon, whose bucket is full again.
        daemon->kill();
    }
}

TEST_F(Hashes, WithNewHashingOffTheMonitorAnswersFromItsOwnTables) {
    phone.setPreference("FullyEnableNewHashing", false);
    save("c1", {"Old@x"});
    start();
    EXPECT_EQ(owner("old@x"), "c1");
    EXPECT_EQ(ask(&SDStatusMonitor::infoForEmailHash, combinedHashOf({"old@x"}), ""), "old@x");
    save("c1", {"new@x"});
    EXPECT_EQ((Texts{owner("old@x"), owner("new@x")}), (Texts{"", "c1"}));
    EXPECT_FALSE(exists(file));
}

TEST_F(Hashes, NewHashingThatIsSwitchedOnLaterWaitsForARestart) {
    phone.setPreference("FullyEnableNewHashing", false);
    save("c1", {"a@x"});
    start();
    phone.setPreference("FullyEnableNewHashing", true);
    // The preference is on, but the manager is not yet active, so the monitor's own tables must go
    // on answering.
    EXPECT_TRUE(wakes({"a@x", "x", "y", "z"}));
    EXPECT_EQ(owner("a@x"), "c1");

    phone.setFact(facts::lockState, facts::bagLocked);  // the manager activates itself on this
    // Whichever side answers after the activation, the removed contact must be gone from it.
    change([&] { return contacts.remove("c1"); });
    EXPECT_FALSE(wakes({"a@x", "x", "y", "z"}));
    EXPECT_EQ(ask(&SDStatusMonitor::infoForEmailHash, combinedHashOf({"a@x"}), ""), std::nullopt);
}

TEST_F(Hashes, NumbersFollowTheCountryWhileTheDaemonRuns) {
    *contacts.save({.identifier = "c1", .phoneNumbers = {"0301234567"}, .emailAddresses = {""}});
    // The country is set back to DE in each round, so both ways of hashing see the same change.
    // The empty address saved above must not make c1 the owner of "".
    for (const bool newHashing : {true, false}) {
        SCOPED_TRACE(newHashing);
        phone.setPreference("FullyEnableNewHashing", newHashing);
        phone.setFact(facts::country, "DE");
        start();
        EXPECT_EQ((Texts{owner("49301234567"), owner("")}), (Texts{"c1", ""}));
        phone.setFact(facts::country, "NL");
        EXPECT_EQ((Texts{owner("49301234567"), owner("31301234567")}), (Texts{"", "c1"}));
        daemon->kill();
    }
}

TEST_F(Hashes, ADeviceWithoutAPasscodeKnowsItsContacts) {
    save("c1", {"a@x"});
    // Without a passcode no unlock ever comes, so waiting for one would leave the contacts
    // unknown.
    phone.setFact(facts::lockState, facts::bagDisabled);
    phone.reboot();
    start();
    EXPECT_EQ(owner("a@x"), "c1");

    // Locked, but not rebooted since, unlike in the first test, so a new daemon may still read the
    // contacts.
    phone.setFact(facts::lockState, facts::bagLocked);
    restart();
    EXPECT_EQ(owner("a@x"), "c1");
}

}  // namespace
