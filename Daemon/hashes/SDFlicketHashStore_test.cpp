#include <gtest/gtest.h>

#include "Daemon/hashes/SDFlicketHashStoreCDB.h"
#include "Daemon/hashes/SDFlicketHashStoreInMemory.h"
#include "Daemon/status/Hashing.h"
#include "platform/testing/TestWorld.h"

namespace {

namespace fs = std::filesystem;
using Texts = std::vector<std::string>;

HashEntries entries(std::initializer_list<ContactIDAndField> values) {
    HashEntries all;
    for (const auto& value : values) {
        const FieldHashes hashes = hashesForEmailAddress(value.field);
        all.push_back({value, hashes.longHash, hashes.mediumHash});
    }
    return all;
}

// Whose address it is, by both of its hashes; "" for nobody's.
std::string ownerIn(SDFlicketHashStore& store, std::string_view address) {
    const FieldHashes hashes = hashesForEmailAddress(address);
    const auto found = *store.lookup(hashes.longHash);
    EXPECT_EQ(*store.lookup(hashes.mediumHash), found) << address;
    return found ? found->id : "";
}

TEST(ContactHashValues, TheyAreTheDigestsBytesInOrder) {
    const FieldHashes user = hashesForEmailAddress("User@Example.com");
    EXPECT_EQ(user.longHash.bytes(), SDHashFromString("user@example.com"));
    EXPECT_EQ(user.mediumHash.shortHash.storage, 0xc9b4);
    EXPECT_EQ(user.mediumHash.lastMediumByte, 0xa2);

    const FieldHashes older = hashesForEmailAddress("a@mail.velmar.com"),
                      current = hashesForEmailAddress("a@nimbrel.velmar.com");
    EXPECT_EQ(older.mediumHash, current.mediumHash);
    EXPECT_NE(older.longHash, current.longHash);
}

TEST(ContactHashValues, AContactGivesWhatARecordCanHold) {
    Contact contact{.identifier = "c",
                    .phoneNumbers = {"none", "415 555 0123"},
                    .emailAddresses = {"A@x", "", "\xff@x"},
                    .instantMessageAddresses = {"nick", "a@x"}};
    Texts fields;
    for (const auto& entry : *hashEntriesForContact(contact, "US")) fields.push_back(entry.value.field);
    EXPECT_EQ(fields, (Texts{"a@x", "a@x", "14155550123"}));
    contact.identifier = "c,1";
    EXPECT_FALSE(hashEntriesForContact(contact, "US"));
}

TEST(InMemoryStore, ChangesTakeEffectAtOnceAndNothingCountsAsPersisted) {
    SDFlicketHashStoreInMemory store;
    EXPECT_FALSE(store.storePreviouslyExisted());
    *store.load(CreateNewStoreAndPersist{entries({{"a", "shared@x"}, {"b", "shared@x"}, {"c", "c@x"}})});
    *store.load(CreateNewStoreAndPersist{entries({{"d", "c@x"}})});
    EXPECT_TRUE(store.storePreviouslyExisted());
    EXPECT_EQ(ownerIn(store, "shared@x") + ownerIn(store, "c@x"), "bc");

    *store.stageDeletingAllEntriesForContactID("c");
    EXPECT_EQ(ownerIn(store, "c@x"), "");
    EXPECT_FALSE(*store.contains(hashesForEmailAddress("c@x").mediumHash.shortHash));
    store.clearUnpersistedChanges();
    EXPECT_EQ(ownerIn(store, "shared@x"), "");
}

struct FileStore : testing::Test {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    ContactStore contacts{phone.device};
    const CDBDatabaseInfo location = phone.run(cdbDatabaseInfo);

    void withStore(const std::function<void(SDFlicketHashStore&)>& body) {
        phone.run([&] {
            SDFlicketHashStoreCDB store(contacts);
            body(store);
        });
    }

    void withStoreOf(const HashEntries& initial, const std::function<void(SDFlicketHashStore&)>& body) {
        withStore([&](SDFlicketHashStore& store) {
            *store.load(CreateNewStoreAndPersist{initial});
            body(store);
        });
    }

    // Staged, written, and read by the next process, the answers are the same.
    void expectThroughTheWrite(SDFlicketHashStore& store, const std::map<std::string, std::string>& owners) {
        for (const auto& [address, id] : owners) EXPECT_EQ(ownerIn(store, address), id) << "staged " << address;
        ASSERT_TRUE(store.persistNowIfNeeded());
        SDFlicketHashStoreCDB next(contacts);
        ASSERT_TRUE(next.load(LoadFromDiskIfNecessary{}));
        for (const auto& [address, id] : owners) {
            EXPECT_EQ(ownerIn(store, address), id) << "written " << address;
            EXPECT_EQ(ownerIn(next, address), id) << "read again " << address;
        }
    }
};

TEST_F(FileStore, ItWorksOnlyBetweenLoadAndDestroy) {
    withStore([&](SDFlicketHashStore& store) {
        EXPECT_EQ(store.stage({}).error(), hashError(SDFlicketHashError::storeUninitialized));
        EXPECT_TRUE(store.load(LoadFromDiskIfNecessary{}).error().is(posix::domain, posix::noSuchFile));
    });
    withStoreOf({}, [&](SDFlicketHashStore& store) {
        EXPECT_FALSE(store.storePreviouslyExisted());
        EXPECT_EQ(ownerIn(store, "a@x"), "");
        EXPECT_TRUE(store.destroy());
    });
    withStoreOf(entries({{"a", "a@x"}}), [&](SDFlicketHashStore& store) {
        EXPECT_EQ(fs::status(location.file).permissions(), fs::perms(0600));
        EXPECT_EQ(fs::status(location.folder).permissions(), fs::perms(0700));
        EXPECT_TRUE(exists(location.folder / "CACHEDIR.TAG"));
        EXPECT_TRUE(store.destroy() && store.destroy());
        EXPECT_FALSE(store.storePreviouslyExisted());
        EXPECT_EQ(store.persistNowIfNeeded().error(), hashError(SDFlicketHashError::storeDestroyed));
    });
}

TEST_F(FileStore, EditedContactsThatShareAnAddressBothKeepItAndLoseTheirOldOnes) {
    withStoreOf(entries({{"a", "old-a@x"}, {"b", "old-b@x"}, {"c", "shared@x"}}), [&](SDFlicketHashStore& store) {
        for (const char* id : {"a", "b"}) {
            *store.stageDeletingAllEntriesForContactID(id);
            *store.stage(entries({{id, "shared@x"}, {id, "shared@x"}}));
        }
        expectThroughTheWrite(store, {{"shared@x", "a"}, {"old-a@x", ""}, {"old-b@x", ""}});

        *store.stageDeletingAllEntriesForContactID("a");
        expectThroughTheWrite(store, {{"shared@x", "b"}});
    });
}

TEST_F(FileStore, HashesThatShareTwoBytesAndFieldsWithCommasSurvive) {
    std::map<ShortHash, std::string> seen;
    std::string first, second;
    for (int number = 0; first.empty(); ++number) {
        second = "a," + std::to_string(number) + "@x";
        const auto [earlier, isNew] = seen.emplace(hashesForEmailAddress(second).mediumHash.shortHash, second);
        if (!isNew) first = earlier->second;
    }
    const ShortHash shared = hashesForEmailAddress(first).mediumHash.shortHash;

    withStoreOf(entries({{"a", first}, {"b", second}}), [&](SDFlicketHashStore& store) {
        *store.stage(entries({{"c", "c@x"}, {"d", "d@x"}}));
        *store.stageDeletingAllEntriesForContactID("d");
        expectThroughTheWrite(store, {{first, "a"}, {second, "b"}, {"c@x", "c"}, {"d@x", ""}});
        EXPECT_EQ((*store.lookup(hashesForEmailAddress(first).longHash))->field, first);

        for (const char* id : {"a", "b"}) *store.stageDeletingAllEntriesForContactID(id);
        EXPECT_TRUE(*store.contains(shared));
        expectThroughTheWrite(store, {{first, ""}, {second, ""}});
        EXPECT_FALSE(*store.contains(shared));
    });
}

TEST_F(FileStore, AFailedWriteLosesNeitherChangesNorHistory) {
    const auto history = [&] { return *contacts.changeHistory(ContactStoreChangeRegisterIdentifier); };
    *contacts.registerChangeHistoryClientIdentifier(ContactStoreChangeRegisterIdentifier);
    *contacts.save({"b"});
    withStoreOf(entries({{"a", "a@x"}}), [&](SDFlicketHashStore& store) {
        *store.stage(entries({{"b", "b@x"}}));
        *store.stageDeletingAllEntriesForContactID("a");
        store.addAnchorToConsumeOnPersist(history().latestChangeAnchor);

        remove(location.file);
        create_directory(location.file);
        EXPECT_FALSE(store.persistNowIfNeeded());
        EXPECT_EQ(history().changes.size(), 1u);

        remove(location.file);
        expectThroughTheWrite(store, {{"a@x", ""}, {"b@x", "b"}});
        EXPECT_TRUE(history().changes.empty());
    });
}

TEST_F(FileStore, AHistoryThatCannotBeClearedFailsNoWrite) {
    withStore([&](SDFlicketHashStore& store) {
        store.addAnchorToConsumeOnPersist({"of a client that never registered", 1});
        ASSERT_TRUE(store.load(CreateNewStoreAndPersist{entries({{"a", "a@x"}})}));
        *store.stage(entries({{"b", "b@x"}}));
        expectThroughTheWrite(store, {{"a@x", "a"}, {"b@x", "b"}});
    });
    EXPECT_EQ(phone.log->count("Failed to clear the change history"), 2);
}

TEST_F(FileStore, AMalformedRecordFailsItsLookupAndTheNextWrite) {
    const std::pair<std::string_view, SDFlicketHashError::Code> cases[] = {
        {"no comma", SDFlicketHashError::cdbDecodeSplitCountIncorrect},
        {"\xff,a@x", SDFlicketHashError::cdbDecodeContactIDDecodeFailed},
        {"a,\xff", SDFlicketHashError::cdbDecodeContactFieldDecodeFailed},
    };
    const LongHash hash = hashesForEmailAddress("a@x").longHash;
    *makeFolders(location.folder);
    for (const auto& c : cases) {
        *keyValueFile::write(location.file, std::vector<keyValueFile::Record>{{hash.bytes(), toBytes(c.first)}});
        withStore([&](SDFlicketHashStore& store) {
            *store.load(LoadFromDiskIfNecessary{});
            EXPECT_EQ(store.lookup(hash).error(), hashError(c.second));
            *store.stage(entries({{"b", "b@x"}}));
            EXPECT_EQ(store.persistNowIfNeeded().error(), hashError(c.second));
            EXPECT_EQ(ownerIn(store, "b@x"), "b");
        });
    }
}

}  // namespace
