/*
 * Tests the contact store on a simulated device: what is saved must come back through the same
 * store, a second store or the change history. The database belongs to the device, so another
 * store opened for it, or a program running on it, works with the same contacts. The history tests
 * depend on the order of their steps, because they take anchors between saves and later clear up
 * to them. Notices are counted only after the world has settled.
 */
#include "platform/contacts/ContactStore.h"

#include <gtest/gtest.h>

#include "platform/database/Database.h"
#include "platform/testing/TestWorld.h"

namespace {

using Lines = std::vector<std::string>;

struct Contacts : testing::Test {
    int notices = 0;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    // Declared after the world, since members are built in this order and destroyed in reverse:
    // the store needs the device at its start and goes before it.
    ContactStore store{phone.device};

    // Gives one line for each change, such as "updated a New". The contact is read as it is now,
    // so one that was added as Old and then renamed is listed as "added a New". A contact without
    // a name leaves a trailing blank ("added b "), one deleted since leaves none ("added b").
    Lines changesFor(std::string_view client) {
        constexpr const char* types[] = {"added", "updated", "deleted"};
        Lines lines;
        *store.enumerateContactChanges(*store.changeHistory(client), allContactKeys, [&](const ContactChange& change) {
            // The enumerator's value is the index, so the words must stay in the order of
            // ContactChange::Type.
            lines.push_back(types[static_cast<int>(change.type)] + (" " + change.identifier) +
                            (change.contact ? " " + change.contact->givenName : ""));
            return true;
        });
        return lines;
    }
};

TEST_F(Contacts, ACardComesBackWholeOrWithTheKeysAskedFor) {
    // The quote in the identifier would end an SQL string if it were pasted into a statement. The
    // zero inside {1, 0, 2} and the unsorted numbers and addresses would reveal a store that cuts
    // at zero or sorts.
    const Contact ada{"a'); --",
                      "Dr",
                      "Ada",
                      "M",
                      "Love",
                      "Byron",
                      "II",
                      "Addy",
                      "Engines",
                      {1, 0, 2},
                      {3},
                      true,
                      Contact::Type::person,
                      {"2", "1"},
                      {"b@x", "a@x"},
                      {"1 Road"},
                      {"ada@im"}};
    ASSERT_TRUE(store.save(ada));
    EXPECT_EQ(*ContactStore(phone.device).contact(ada.identifier), ada);

    const ContactKey keys[] = {ContactKey::fullName, ContactKey::emailAddresses};
    const Contact part = **store.contact(ada.identifier, keys);
    EXPECT_EQ(part.fullName(), "Dr Ada M Love II");
    EXPECT_EQ(part.emailAddresses, ada.emailAddresses);
    EXPECT_TRUE(part.phoneNumbers.empty() && part.imageData.empty() && part.previousFamilyName.empty());
    EXPECT_EQ(*store.contact("nobody"), std::nullopt);
}

TEST_F(Contacts, BlockingAndTheMeCardFollowTheirContact) {
    ASSERT_TRUE(store.save({"a"}, ContactStore::Blocked::yes));
    ASSERT_TRUE(store.save({"b"}));
    EXPECT_EQ(*store.blockedContacts({}), std::vector{Contact{"a"}});
    EXPECT_FALSE(store.setMeCard("nobody"));
    ASSERT_TRUE(store.setMeCard("b"));
    ASSERT_TRUE(store.save({.identifier = "b", .givenName = "Me"}));
    EXPECT_EQ((*store.meCard())->givenName, "Me");

    // Blocked::no is the default and replaces the stored flag, so a plain save unblocks. Removing
    // the me card's contact ends that role, and a new contact with the same identifier does not
    // inherit it.
    ASSERT_TRUE(store.save({"a"}));
    ASSERT_TRUE(store.remove("b"));
    ASSERT_TRUE(store.save({"b"}));
    EXPECT_TRUE(store.blockedContacts({})->empty());
    EXPECT_EQ(*store.meCard(), std::nullopt);
}

TEST_F(Contacts, TheHistoryBeginsAtRegistrationAndStaysUntilItIsCleared) {
    ASSERT_TRUE(store.save({"early"}));
    EXPECT_FALSE(store.changeHistory("one"));
    for (const char* client : {"one", "two"}) ASSERT_TRUE(store.registerChangeHistoryClientIdentifier(client));
    const ChangeHistory first = *store.changeHistory("one");
    EXPECT_TRUE(first.changes.empty() && !first.changesTruncated);

    ASSERT_TRUE(store.save({.identifier = "a", .givenName = "Old"}));
    ASSERT_TRUE(store.save({"b"}));
    const ChangeAnchor middle = store.changeHistory("one")->latestChangeAnchor;
    ASSERT_TRUE(store.save({.identifier = "a", .givenName = "New"}));
    ASSERT_TRUE(store.remove("b"));
    // Registering again must not restart the history.
    ASSERT_TRUE(store.registerChangeHistoryClientIdentifier("one"));
    const Lines all{"added a New", "added b", "updated a New", "deleted b"};
    EXPECT_EQ(changesFor("one"), all);
    EXPECT_EQ(changesFor("one"), all);

    ASSERT_TRUE(store.clearChangeHistory("one", middle));
    // Clearing up to an older anchor must not bring back the two additions that are already
    // cleared.
    ASSERT_TRUE(store.clearChangeHistory("one", first.latestChangeAnchor));
    EXPECT_EQ(changesFor("one"), (Lines{"updated a New", "deleted b"}));
    EXPECT_EQ(changesFor("two"), all);
}

TEST_F(Contacts, AForeignOrForgottenAnchorCutsTheHistoryOff) {
    ASSERT_TRUE(store.registerChangeHistoryClientIdentifier("one"));
    ASSERT_TRUE(store.clearChangeHistory("one", {"another database", 0}));
    EXPECT_TRUE(store.changeHistory("one")->changesTruncated);

    const ChangeAnchor start = store.changeHistory("one")->latestChangeAnchor;
    ASSERT_TRUE(store.save({"a"}));
    // The anchor from before the save does not mend the cut; the one fetched after it does.
    ASSERT_TRUE(store.clearChangeHistory("one", start));
    EXPECT_TRUE(store.changeHistory("one")->changesTruncated);

    ASSERT_TRUE(store.clearChangeHistory("one", store.changeHistory("one")->latestChangeAnchor));
    EXPECT_FALSE(store.changeHistory("one")->changesTruncated);
}

TEST_F(Contacts, AClientThatNeverClearsLosesTheOldestChanges) {
    ASSERT_TRUE(store.registerChangeHistoryClientIdentifier("one"));
    ASSERT_TRUE(store.save({"a"}));
    auto file = *sql::Database::open(phone.device.libraryFolder() / "Contacts" / "Contacts.sqlite", {});
    // Moves the counter to 19,999 instead of saving that often. The change for b then still fits,
    // while c is one too many and pushes out a.
    ASSERT_TRUE(file.run("UPDATE book SET latest = ?", {ContactStore::historyLengthMax - 1}));

    ASSERT_TRUE(store.save({"b"}));
    EXPECT_FALSE(store.changeHistory("one")->changesTruncated);
    ASSERT_TRUE(store.save({"c"}));
    EXPECT_TRUE(store.changeHistory("one")->changesTruncated);
    EXPECT_EQ(changesFor("one"), (Lines{"added b ", "added c "}));
}

TEST_F(Contacts, OtherProgramsHearOfCommittedChangesOnly) {
    TestProgram& reader = phone.client();
    reader.keep(reader.run([&] { return ContactStore::observe(Program::current().mainQueue, [&] { ++notices; }); }));

    // The empty identifier fails the whole batch, so the valid "a" before it must be neither
    // stored nor announced.
    EXPECT_FALSE(phone.run([&] { return store.save(std::vector<Contact>{{"a"}, {""}}); }));
    world.settle();
    EXPECT_EQ(notices, 0);
    EXPECT_EQ(*store.contact("a"), std::nullopt);

    EXPECT_TRUE(phone.run([&] { return store.save(std::vector<Contact>{{"a"}, {"b"}}); }));
    world.settle();
    // Two contacts in one transaction make one notice.
    EXPECT_EQ(notices, 1);
}

}  // namespace
