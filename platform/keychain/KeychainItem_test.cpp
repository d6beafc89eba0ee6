/*
 * Exercises the keychain calls on a simulated phone: which items count as the same, which ones a
 * query reaches, what a locked key bag refuses, and how changes behave under transactions, sync, a
 * new account and a damaged disk. The cases go mainly through one KeychainItems object on the
 * phone's device, and some through the free functions inside phone.run. Queries are joined from
 * small dictionaries with +, and read() turns an answer into one string, so that a table can hold
 * data and failures alike. The sync cases open a keychain::Replica on the same device and so work
 * on the same stored items.
 */
#include "platform/keychain/KeychainItem.h"

#include <gtest/gtest.h>

#include "platform/database/Database.h"
#include "platform/keychain/Replica.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/testing/TestWorld.h"
#include "platform/values/Text.h"

namespace {

// Where both sides name a key the right one wins: password("a") + {class: key} is an item of class
// key, not a password.
Dictionary operator+(Dictionary base, const Dictionary& more) {
    base.merge(more);
    return base;
}
// The service is fixed, so two of these differ in their account alone.
Dictionary password(const char* account) {
    return {
        {kKeychainClass, kKeychainClassGenericPassword}, {kKeychainAttrService, "s"}, {kKeychainAttrAccount, account}};
}
Dictionary holding(std::string_view data) { return {{kKeychainValueData, toBytes(data)}}; }
const Dictionary synced{{kKeychainAttrSynchronizable, true}};
const Dictionary anySync{{kKeychainAttrSynchronizable, kKeychainAttrSynchronizableAny}};
const Dictionary whenUnlocked{{kKeychainAttrAccessible, kKeychainAttrAccessibleWhenUnlockedThisDeviceOnly}};

struct KeychainItemCalls : testing::Test {
    // The data of all matches, or the status.
    std::string read(const Dictionary& query) {
        Value found;
        const Dictionary allData{{kKeychainReturnData, true}, {kKeychainMatchLimit, kKeychainMatchLimitAll}};
        // Any status but 0 comes back as its number, such as "-41001" for no match, so one string
        // comparison covers both outcomes.
        if (const KeychainStatus status = items.copyMatching(query + allData, &found)) return std::to_string(status);
        std::vector<std::string> texts;
        for (const Value& data : *found.as<Array>()) texts.emplace_back(asText(*data.as<Bytes>()));
        return join(texts, " ");
    }
    // For one match: without a limit the answer is a single dictionary, not an array. If the call
    // fails, the test is marked as failed and the empty dictionary lets it run on.
    Dictionary attributes(const Dictionary& query) {
        Value found;
        EXPECT_EQ(items.copyMatching(query + Dictionary{{kKeychainReturnAttributes, true}}, &found), 0);
        return found.to<Dictionary>().value_or(Dictionary());
    }

    // The order matters: items uses the device of phone, which comes from world, and members are
    // destroyed from the last to the first.
    TestWorld world;
    TestDevice& phone = world.addDevice();
    KeychainItems items{phone.device};
};

TEST_F(KeychainItemCalls, identityDecidesDuplicatesAndEveryNamedAttributeDecidesMatches) {
    // Each row is laid over password("a"), and the rows build on each other. A label is not part
    // of the identity, so the second row collides with the first; a key type, a group, another
    // class or being synced makes a separate item. A synced item without a hint is in the default
    // view already, so naming that view collides too. Six of the rows are stored.
    const std::pair<Dictionary, KeychainStatus> adds[] = {
        {holding("plain") + Dictionary{{kKeychainAttrDescription, "d"}}, 0},
        {holding("no") + Dictionary{{kKeychainAttrLabel, "l"}}, kKeychainDuplicateItem},
        {holding("typed") + Dictionary{{kKeychainAttrKeyType, 1u}}, 0},
        {holding("group") + Dictionary{{kKeychainAttrAccessGroup, "g"}, {kKeychainAttrNoLegacy, true}}, 0},
        {holding("key") + Dictionary{{kKeychainClass, kKeychainClassKey}, {kKeychainAttrEndDate, Date{5}}}, 0},
        {holding("synced") + synced, 0},
        {synced + Dictionary{{kKeychainAttrSyncViewHint, kKeychainDefaultView}}, kKeychainDuplicateItem},
        {holding("view") + synced + Dictionary{{kKeychainAttrSyncViewHint, "V"}}, 0},
        {anySync, kKeychainBadQuery},
        {{{kKeychainAttrAccessible, "always"}}, kKeychainBadQuery},
        {holding(std::string(64 << 10, 'x')) + synced + password("large"), kKeychainBadQuery},
    };
    for (const auto& [more, status] : adds) EXPECT_EQ(items.add(password("a") + more), status) << more.description();

    // The empty query leaves out "synced" and "view" because it does not name
    // kKeychainAttrSynchronizable; for the same reason the hint "V" alone finds nothing. The label
    // "l" finds nothing since its add was refused. A misspelt key and a null value are bad queries
    // rather than queries without a match.
    const std::pair<Dictionary, const char*> queries[] = {
        {{}, "plain typed group key"},
        {password("a") + holding("ignored") + Dictionary{{kKeychainAttrNoLegacy, true}}, "plain typed group"},
        {{{kKeychainAttrDescription, "d"}}, "plain"},
        {{{kKeychainAttrKeyType, 1}}, "typed"},
        {{{kKeychainAttrAccessGroup, "g"}}, "group"},
        {synced, "synced view"},
        {password("a") + anySync, "plain typed group synced view"},
        {{{kKeychainAttrSyncViewHint, "V"}}, "-41001"},
        {{{kKeychainAttrLabel, "l"}}, "-41001"},
        {{{"acount", "a"}}, "-41004"},
        {{{kKeychainAttrAccount, Value()}}, "-41004"},
    };
    for (const auto& [query, found] : queries) EXPECT_EQ(read(query), found) << query.description();

    // Attributes and reference are both asked for, so they come in one dictionary; the data was
    // not asked for and must be missing from it.
    const Dictionary key = attributes({{kKeychainClass, kKeychainClassKey}, {kKeychainReturnPersistentRef, true}});
    EXPECT_EQ(key.at(kKeychainAttrEndDate), Value(Date{5}));
    EXPECT_FALSE(key.contains(kKeychainValueData));
    // The reference alone is enough to name the item: no class, service or account goes with it.
    EXPECT_EQ(items.remove({{kKeychainValuePersistentRef, key.at(kKeychainValuePersistentRef)}}), 0);
    EXPECT_EQ(read({}), "plain typed group");
    EXPECT_EQ(items.remove(password("a") + anySync), 0);
    EXPECT_EQ(read(anySync), "-41001");
    // Deleting nothing is reported, not passed off as success.
    EXPECT_EQ(items.remove(anySync), kKeychainItemNotFound);
}

TEST_F(KeychainItemCalls, anUpdateTakesAllMatchesOrNoneAndMovesTheDateForward) {
    for (const char* account : {"a", "b"}) ASSERT_EQ(items.add(password(account) + holding(account)), 0);
    const Dictionary before = attributes(password("a"));

    EXPECT_EQ(items.update({}, {{kKeychainAttrLabel, "both"}}), 0);
    const Dictionary after = attributes(password("a"));
    EXPECT_EQ(after.at(kKeychainAttrCreationDate), before.at(kKeychainAttrCreationDate));
    // No world.advance stands between the two reads, yet the date must be strictly later: Replica
    // tells two versions from the same origin apart by this date alone.
    EXPECT_GT(after.get(kKeychainAttrModificationDate, Date()), before.get(kKeychainAttrModificationDate, Date()));

    // Both items match and both would become "c", so the second collides with the first. The one
    // that could have been renamed must then stay as it was too, which the next line shows by the
    // old data under the old label.
    EXPECT_EQ(items.update({}, password("c") + holding("new")), kKeychainDuplicateItem);
    EXPECT_EQ(read({{kKeychainAttrLabel, "both"}}), "a b");
    EXPECT_EQ(items.update(password("a"), password("c")), 0);
    // The two answers are joined without a space: "a", the data that the rename left alone, and
    // "-41001" for the old account.
    EXPECT_EQ(read(password("c")) + read(password("a")), "a-41001");
}

TEST_F(KeychainItemCalls, theKeyBagGuardsDataButNeitherAttributesNorDeleting) {
    ASSERT_EQ(items.add(password("strict") + whenUnlocked + holding("1")), 0);
    ASSERT_EQ(items.add(password("lax") + holding("2")), 0);
    // "strict" needs the bag open at the time of reading. "lax" has the default accessibility, so
    // it stays readable once the bag has been opened after a start. A bag that is just locking
    // counts as locked.
    const std::pair<std::int64_t, const char*> states[] = {
        {facts::bagDisabled, "1 2"}, {facts::bagLocking, "-41002 2"}, {facts::bagLocked, "-41002 2"}};
    for (const auto& [state, found] : states) {
        phone.setFact(facts::lockState, state);
        EXPECT_EQ(read(password("strict")) + " " + read(password("lax")), found);
    }
    // The bag is still locked from the last round of the loop. Even an item without data is
    // refused, and so is a move of "lax" into the stricter class or of "strict" out of it; new
    // data for "lax" is accepted.
    EXPECT_EQ(items.add(password("new") + whenUnlocked), kKeychainInteractionNotAllowed);
    EXPECT_EQ(items.update(password("lax"), whenUnlocked), kKeychainInteractionNotAllowed);
    EXPECT_EQ(items.update(password("strict"), {{kKeychainAttrAccessible, kKeychainAttrAccessibleAfterFirstUnlock}}),
              kKeychainInteractionNotAllowed);
    EXPECT_EQ(items.update(password("lax"), holding("3")), 0);

    // After a restart the bag has not been opened yet, so the default accessibility is closed as
    // well. Attributes, references and deletion go on working.
    phone.reboot();
    EXPECT_EQ(read(password("lax")), "-41002");
    EXPECT_EQ(items.add(password("new")), kKeychainInteractionNotAllowed);
    EXPECT_EQ(attributes(password("strict")).get(kKeychainAttrAccount, ""), "strict");
    // No result is passed: the status alone tells whether the item exists.
    EXPECT_EQ(items.copyMatching(password("strict") + Dictionary{{kKeychainReturnPersistentRef, true}}), 0);
    EXPECT_EQ(items.remove(password("strict")), 0);
    EXPECT_EQ(read(password("strict")), "-41001");
}

TEST_F(KeychainItemCalls, aTransactionIsAllOrNothing) {
    // The refused add inside the body does not spoil the transaction, for only the status that the
    // body returns decides. The removal works with a locked bag too, so there it is the last add
    // that fails, and "old" has to come back.
    const auto replace = [&](const char* data) {
        return items.transaction([&] {
            EXPECT_EQ(items.add(password("a")), kKeychainDuplicateItem);
            items.remove(password("a"));
            return items.add(password("a") + whenUnlocked + holding(data));
        });
    };
    ASSERT_EQ(items.add(password("a") + holding("old")), 0);
    phone.setFact(facts::lockState, facts::bagLocked);
    EXPECT_EQ(replace("refused"), kKeychainInteractionNotAllowed);
    EXPECT_EQ(read({}), "old");
    phone.setFact(facts::lockState, facts::bagUnlocked);
    EXPECT_EQ(replace("new"), 0);
    EXPECT_EQ(read({}), "new");
}

TEST_F(KeychainItemCalls, aChangeDuringItsOwnSyncIsStillToBeSent) {
    ASSERT_EQ(items.add(password("a") + synced + holding("old")), 0);
    keychain::Replica replica = *keychain::Replica::open(phone.device);
    std::set<Bytes> none;
    const auto underWay = *replica.unsent({}, none);
    // The change is under way with the old date when the item is updated. On delivery markSent
    // compares versions, finds a later one stored and leaves it marked as unsent; the second
    // delivery carries the stored version and clears the mark.
    world.advance(1s);
    ASSERT_EQ(items.update(password("a") + synced, holding("new")), 0);
    ASSERT_TRUE(replica.record({.delivered = underWay}));
    EXPECT_TRUE(*replica.hasUnsent({}));
    ASSERT_TRUE(replica.record({.delivered = *replica.unsent({}, none)}));
    EXPECT_FALSE(*replica.hasUnsent({}));
}

TEST_F(KeychainItemCalls, anEarlierVersionsItemsAreThere) {
    ASSERT_EQ(items.add(password("a") + synced + holding("kept")), 0);
    sql::Database earlier = *sql::Database::open(phone.device.libraryFolder() / "KeychainItems/items.db", {});
    // Gives the file the older layout by hand. The old index has to go before another takes its
    // name, and the view column has to exist before that index can be built on it.
    for (const char* change :
         {"DROP INDEX items_to_send", "ALTER TABLE items RENAME COLUMN state TO deleted",
          "ALTER TABLE items ADD COLUMN view TEXT", "CREATE INDEX items_to_send ON items (view) WHERE unsent",
          "DELETE FROM sync", "DROP TABLE waiting", "PRAGMA user_version = 0"})
        ASSERT_TRUE(earlier.run(change)) << change;
    EXPECT_EQ(phone.run([] { return KeychainItemAdd(password("b") + holding("new")); }), 0);
    // The item from before is still there with its data, and comes first as the older one.
    EXPECT_EQ(read(anySync), "kept new");
}

TEST_F(KeychainItemCalls, whatAnEarlierVersionHasKeptAtASignOutGoesToNobodyElse) {
    ASSERT_EQ(items.add(password("a") + synced + holding("sent")), 0);
    keychain::Replica replica = *keychain::Replica::open(phone.device);
    std::set<Bytes> none;
    ASSERT_TRUE(replica.record({.delivered = *replica.unsent({}, none)}));
    // "a" is marked as sent and "b" is not. At the sign-in the account before is empty, so
    // followFacts sees a change of hands and sets "a" aside, while "b" stays for the new account.
    ASSERT_EQ(items.add(password("b") + synced + holding("of nobody yet")), 0);
    phone.setFact(facts::accountName, "bob@example.com");
    keychain::followAccount(phone.device);
    EXPECT_EQ(read(synced), "of nobody yet");
}

TEST_F(KeychainItemCalls, aFailingDiskIsNeverNotFound) {
    // Data is asked for though no result is passed, so the item still has to be unsealed.
    const auto copy = [] { return KeychainItemCopyMatching({{kKeychainReturnData, true}}); };
    EXPECT_EQ(phone.run(copy), kKeychainItemNotFound);
    ASSERT_EQ(phone.run([] { return KeychainItemAdd(password("a") + holding("secret")); }), 0);

    // The item's row is intact but its data cannot be unsealed. Answering "not found" would invite
    // the caller to store a new item over one that exists.
    remove_all(phone.device.libraryFolder() / "KeychainKey");
    EXPECT_EQ(phone.run(copy), kKeychainDiskFailure);
    // These bytes are no SQLite database, so not even a deletion, which needs no key, can tell
    // what is there.
    ASSERT_TRUE(replaceFile(phone.device.libraryFolder() / "KeychainItems/items.db", Bytes(4096, 7)));
    EXPECT_EQ(phone.run(copy), kKeychainDiskFailure);
    EXPECT_EQ(phone.run([] { return KeychainItemDelete({}); }), kKeychainDiskFailure);
}

}  // namespace
