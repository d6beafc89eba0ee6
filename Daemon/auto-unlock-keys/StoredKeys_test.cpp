#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/PairingRecords.h"
#include "Daemon/auto-unlock-keys/RemoteLTKList.h"
#include "Daemon/auto-unlock-keys/UnlockSecrets.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/settings/LockFacts.h"
#include "platform/testing/FullDisk.h"
#include "platform/testing/TestWorld.h"
#include "platform/values/PropertyList.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

struct StoredKeys : testing::Test {
    static Dictionary item(const std::string& account, const Dictionary& more = {}) {
        Dictionary attributes{{kKeychainClass, kKeychainClassGenericPassword},
                              {kKeychainAttrAccessGroup, "com.velmar.kinvale.unlock"},
                              {kKeychainAttrAccount, "com.velmar.kinvale.auto-unlock." + account},
                              {kKeychainAttrService, "D"}};
        attributes.merge(more);
        return attributes;
    }

    void write(const Path& file, const Value& content) { *replaceFile(file, *plist::write(content)); }

    TestWorld world;
    TestDevice& device = world.addDevice();
    const Path folder = device.run(autoUnlockFolderPath);
    const Path records = folder / "pairing-records.plist", byWatch = folder / "watch-companion-mapping.plist",
               byCompanion = folder.parent_path() / "companion-paired-devices.plist";
    const SecureBytes secret{1, 2, 3};
};

TEST_F(StoredKeys, AnOldEscrowSecretGetsTheNewFormAndALockedDeviceLosesNone) {
    using namespace unlockKeychain;
    device.run([&] {
        ASSERT_EQ(KeychainItemAdd(item("localkeys", {{kKeychainValueData, Bytes{1, 2, 3}}})), 0);
        EXPECT_EQ(escrowSecretForDevice("D"), secret);
        Value stored;
        KeychainItemCopyMatching(
            item("localkeys", {{kKeychainReturnData, true}, {kKeychainMatchLimit, kKeychainMatchLimitAll}}), &stored);
        EXPECT_EQ(stored, Value(Array{*fromHex("0a03010203")}));
        EXPECT_FALSE(keyPairingIDForDeviceID("D"));
        EXPECT_TRUE(storeEscrowSecret(secret, "P", "D"));
    });

    device.setFact(facts::lockState, facts::bagLocked);
    device.run([&] {
        EXPECT_FALSE(storeEscrowSecret(SecureBytes{9}, "Q", "D"));
        EXPECT_FALSE(escrowSecretForDevice("D"));
        EXPECT_TRUE(escrowSecretExistsForDevice("D"));
    });

    device.setFact(facts::lockState, facts::bagUnlocked);
    device.run([&] {
        EXPECT_EQ(escrowSecretForDevice("D"), secret);
        EXPECT_EQ(keyPairingIDForDeviceID("D"), "P");
        deleteEscrowSecretForDeviceID("D");
        EXPECT_FALSE(escrowSecretExistsForDevice("D"));
    });
}

TEST_F(StoredKeys, ASessionKeyFollowsItsRangingKey) {
    device.run([&] {
        UnlockSecrets keys([] {});
        const Bytes rangingKey = *fromHex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
        ASSERT_EQ(KeychainItemAdd(item("rangingkeys", {{kKeychainValueData, rangingKey}})), 0);
        EXPECT_TRUE(keys.rewriteOldRangingKeys());
        EXPECT_FALSE(keys.rewriteOldRangingKeys());
        EXPECT_EQ(toHex(*keys.sessionKeyForDeviceID("D")),
                  "e4a1748533d04a3911760f1c569d09a7fdf711cc0229fa50037d7eed0e5c5ef0");

        for (const char* deviceID : {"D", "E"}) keys.addDeviceIDMissingSessionKey(deviceID);
        EXPECT_FALSE(keys.deleteRangingKeyForDeviceID("E"));
        EXPECT_TRUE(keys.storeRangingKey(secret, "D"));
        EXPECT_EQ(keys.sessionKeyForDeviceID("D"), UnlockSecrets::deriveKeyFromSharedSecret(secret));
        EXPECT_THAT(UnlockSecrets([] {}).deviceIDsMissingSessionKey(), ElementsAre("E"));

        EXPECT_TRUE(keys.deleteAllRangingKeys());
        EXPECT_FALSE(keys.sessionKeyForDeviceID("D"));
        EXPECT_TRUE(keys.deviceIDsMissingSessionKey().empty());
    });
}

TEST_F(StoredKeys, OfTwoSignedCopiesTheNewerIsPreferred) {
    const Bytes legacy{1}, modern{2}, legacyHash{11}, modernHash{12};
    struct Case {
        std::optional<Date> legacyDate, modernDate;
        bool prefersModern;
    };
    for (const Case& c : {Case{{}, {}, false},
                          {Date{5}, {}, false},
                          {{}, Date{5}, true},
                          {Date{5}, Date{5}, false},
                          {Date{5}, Date{6}, true}})
        device.run([&] {
            RemoteLTKList().addRemoteLTK("D", {{legacy, legacyHash, c.legacyDate}, {modern, modernHash, c.modernDate}});
            RemoteLTKList list;
            EXPECT_EQ(list.remoteLTKForDeviceID("D"), c.prefersModern ? modern : legacy);
            bool isPreferred = false;
            EXPECT_TRUE(list.hashMatchesAnyRemoteLTKForDeviceID("D", modernHash, &isPreferred));
            EXPECT_EQ(isPreferred, c.prefersModern);
            EXPECT_FALSE(list.hashMatchesAnyRemoteLTKForDeviceID("D", modern, &isPreferred) || isPreferred);
        });
}

TEST_F(StoredKeys, TheSyncStatusComparesHashes) {
    device.run([&] {
        RemoteLTKList list;
        list.addRemoteLTK("D", {{Bytes{1}, Bytes{11}}, {std::nullopt, Bytes{12}}});
        EXPECT_EQ(list.ltkSyncStatusForDeviceID("D", Bytes{11}, LTKView::legacy), 3);
        EXPECT_EQ(list.ltkSyncStatusForDeviceID("D", Bytes{12}, LTKView::legacy), 2);
        EXPECT_EQ(list.ltkSyncStatusForDeviceID("D", std::nullopt, LTKView::legacy), 1);
        EXPECT_EQ(list.ltkSyncStatusForDeviceID("D", Bytes{12}, LTKView::modern), 0);
    });
    EXPECT_TRUE(device.log->contains("Hash exists but key missing"));
}

TEST_F(StoredKeys, TheDaemonEndsWithoutAFileThatCannotBeReadAndKeepsIt) {
    fs::create_symlink("ltk.plist", folder / "ltk.plist");
    TestProgram& daemon = device.client();
    EXPECT_TRUE(daemon.running());
    daemon.run([] { RemoteLTKList().addRemoteLTK("D", {{Bytes{1}}}); });
    EXPECT_FALSE(daemon.running());
    EXPECT_TRUE(fs::is_symlink(folder / "ltk.plist"));
}

TEST_F(StoredKeys, PairingRecordsTakeOverTheOlderFiles) {
    write(byWatch, Dictionary{{"W1", "old"}, {"W2", "P2"}, {"W3", 5}});
    write(byCompanion, Dictionary{{"P1", "W1"}});
    device.run([] {
        PairingRecords table;
        EXPECT_TRUE(table.change([](auto& rows) { rows["W2"].pairingID = "S"; }));
    });
    EXPECT_EQ(*plist::readDictionary(*readFile(records)),
              (Dictionary{{"W1", Dictionary{{"Companion ID", "P1"}}},
                          {"W2", Dictionary{{"Companion ID", "P2"}, {"Pairing ID", "S"}}}}));
    EXPECT_FALSE(fs::exists(byWatch) || fs::exists(byCompanion));
}

TEST_F(StoredKeys, DamagedPairingRecordsBeginAfresh) {
    *replaceFile(records, toBytes("rubbish"));
    device.run([] { EXPECT_TRUE(PairingRecords().setCompanionID("P", "W")); });
    device.run([] { EXPECT_EQ(PairingRecords().companionIDForWatchID("W"), "P"); });
}

TEST_F(StoredKeys, AFullDiskCostsNoSecretAndNoOlderFile) {
    using namespace unlockKeychain;
    write(byWatch, Dictionary{{"W", "P"}});
    device.run([&] {
        ASSERT_EQ(KeychainItemAdd(item("localkeys", {{kKeychainValueData, Bytes{1, 2, 3}}})), 0);
        ASSERT_TRUE(storeRangingKey(secret, "D"));

        bool stored = false;
        {
            const FullDisk disk;
            stored |= storeRangingKey(SecureBytes{9}, "D");
            escrowSecretForDevice("D");
            PairingRecords();
        }
        {
            const FullDisk disk(1 << 18);  // the old item could still be deleted
            stored |= storeRangingKey(SecureBytes(1 << 19, 9), "D");
        }

        EXPECT_FALSE(stored);
        EXPECT_EQ(rangingKeyForDeviceID("D"), secret);
        EXPECT_EQ(escrowSecretForDevice("D"), secret);
    });
    EXPECT_TRUE(fs::exists(byWatch) && !fs::exists(records));
}

}  // namespace
