#include "Daemon/kinhop/SDActivityEncryptionManager.h"

#include <gtest/gtest.h>

#include <set>

#include "Daemon/kinhop/KinhopKeychain.h"
#include "Daemon/kinhop/TestKeychain.h"
#include "platform/testing/TestWorld.h"
#include "platform/values/PropertyList.h"

namespace {

using Manager = SDActivityEncryptionManager;
namespace items = kinhop::keychain;

struct EncryptionManagers : testing::Test {
    // Each call is one life of the daemon.
    template <class Function>
    static auto life(TestDevice& device, Function function) {
        return device.run([&] {
            Manager manager;
            return function(manager);
        });
    }

    // Seals that many advertisements in one life, and answers the last counter. None may come twice under one key.
    int seal(int count) {
        return life(phone, [&](Manager& manager) {
            std::uint16_t counter = 0;
            while (count-- > 0) {
                counter = SDCounterFromActivityAdvertisement(manager.encrypt({}));
                EXPECT_TRUE(used.emplace(toHex(manager.encryptionKey().keyData), counter).second) << counter;
                keys.insert(toHex(manager.encryptionKey().keyData));
            }
            return counter;
        });
    }

    static void plantWrappingKeyHere(std::uint8_t fill) {
        Dictionary item = items::baseDictWrappingKey();
        item[kKeychainValueData] = Bytes(32, fill);
        ASSERT_EQ(KeychainItemAdd(item), kKeychainSuccess);
    }
    static void plantWrappingKey(TestDevice& device, std::uint8_t fill) {
        device.run([&] { plantWrappingKeyHere(fill); });
    }

    std::set<std::pair<std::string, int>> used;
    std::set<std::string> keys;
    TestWorld world;
    TestDevice &phone = world.addDevice("Phone"), &desk = world.addDevice("Desk");
};

TEST_F(EncryptionManagers, CarryTheCounterOverRestarts) {
    EXPECT_EQ(seal(1), 2);
    EXPECT_EQ(seal(78), 189);  // stored as 111, and not since
    EXPECT_EQ(seal(69), 290);  // stored just then
    EXPECT_EQ(seal(1), 401);
    EXPECT_EQ(keys.size(), 1u);
}

TEST_F(EncryptionManagers, TakeANewKeyWhenTheCounterRunsOut) {
    const struct {
        int start, sealedInSecondLife, lastCounter;
        std::size_t keys;
    } cases[] = {{0xFF90, 1, 0xFFFF, 1}, {0xFF90, 2, 1, 2}, {0xFF91, 1, 2, 2}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.lastCounter);
        keys.clear();
        life(phone, [](Manager& manager) { return manager.deleteAllEncryptionAndDecryptionKeys(); });
        phone.setPreference("BluetoothAdvertiseEncryptionStartCount", each.start);
        EXPECT_EQ(seal(1), each.start + 1);
        phone.setPreference("BluetoothAdvertiseEncryptionStartCount", {});
        EXPECT_EQ(seal(each.sealedInSecondLife), each.lastCounter);
        EXPECT_EQ(keys.size(), each.keys);
    }
}

TEST_F(EncryptionManagers, RepeatNoCounterWhenTheKeychainRefusesWrites) {
    seal(1);
    setKeychainRefusesWrites(phone, true);
    seal(3);
    seal(3);
    EXPECT_EQ(keys.size(), 3u);

    // It begins to refuse while the stored key is in use.
    setKeychainRefusesWrites(phone, false);
    const auto manager = phone.run([] { return std::make_shared<Manager>(); });
    const std::string stored = phone.run([&] { return toHex(manager->encryptionKey().keyData); });
    EXPECT_TRUE(keys.contains(stored));
    setKeychainRefusesWrites(phone, true);
    phone.run([&] {
        for (int count = 0; count < 200; ++count) {
            const int counter = SDCounterFromActivityAdvertisement(manager->encrypt({}));
            used.emplace(toHex(manager->encryptionKey().keyData), counter);
        }
    });
    setKeychainRefusesWrites(phone, false);
    EXPECT_EQ(seal(1), 222);
    EXPECT_FALSE(phone.log->contains(stored));
}

TEST_F(EncryptionManagers, WrapKeysOnlyForThoseWithTheSameWrappingKey) {
    TestDevice &other = world.addDevice("Other"), &bare = world.addDevice("Bare");
    plantWrappingKey(phone, 7);
    plantWrappingKey(desk, 7);
    plantWrappingKey(other, 8);
    const auto [key, sent] = life(phone, [](Manager& manager) {
        return std::pair(manager.encryptionKey(), manager.dataRepresentationForCurrentEncryptionKey());
    });
    EXPECT_EQ(plist::readDictionary(*sent)->get("keyData", Bytes()).size(), 40u);
    const auto readOn = [](TestDevice& device, const std::optional<Bytes>& data) {
        return life(device, [&](Manager& manager) { return manager.newDecryptionKeyFromDataRepresentation(data); });
    };
    const auto read = readOn(desk, sent);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->keyData, key.keyData);
    EXPECT_EQ(read->keyIdentifier, key.keyIdentifier);
    EXPECT_FALSE(readOn(other, sent));
    life(bare, [sent = sent](Manager& manager) {
        EXPECT_FALSE(manager.newDecryptionKeyFromDataRepresentation(sent));
        plantWrappingKeyHere(7);
        EXPECT_TRUE(manager.newDecryptionKeyFromDataRepresentation(sent)) << "it was synced later";
    });

    for (const Value& nonsense : {Value(Array{1}), Value(Dictionary{{"keyData", Bytes(31)}}),
                                  Value(Dictionary{{"keyData", std::string(32, 'a')}}),
                                  Value(Dictionary{{"keyData", Bytes(17)}, {"isWrappedKey", true}})})
        EXPECT_FALSE(readOn(desk, *plist::write(nonsense))) << nonsense.description();
}

TEST_F(EncryptionManagers, KeepTheNewerOfAPeersKeysAndDeleteAllButTheWrappingKey) {
    const Uuid first{{1}}, second{{2}};
    const struct {
        SDActivityKey received;
        int keptByte;
    } steps[] = {{{5, first, Date{100}, SecureBytes(32, 1)}, 1},
                 {{9, second, Date{99}, SecureBytes(32, 2)}, 1},
                 {{5, first, Date{100}, SecureBytes(32, 3)}, 1},
                 {{6, first, Date{100}, SecureBytes(32, 4)}, 4},
                 {{1, second, Date{101}, SecureBytes(32, 5)}, 5}};
    for (const auto& step : steps) {
        life(desk, [&](Manager& manager) {
            manager.setDecryptionKeyDataRepresentation(*plist::write(step.received.dictRepresentation()), "aB");
        });
        EXPECT_EQ(
            life(desk, [](Manager& manager) { return manager.decryptionKeyForDeviceIdentifier("aB")->keyData[0]; }),
            step.keptByte);
    }

    plantWrappingKey(desk, 7);
    life(desk, [](Manager& manager) {
        manager.encryptionKey();
        EXPECT_EQ(items::allKeys().size(), 3u);
        EXPECT_EQ(items::allKeys().back().get(kKeychainAttrAccount, ""), "kinhop-decryption-key-aB");
        EXPECT_TRUE(manager.deleteAllEncryptionAndDecryptionKeys());
        EXPECT_TRUE(manager.deleteAllEncryptionAndDecryptionKeys());
        ASSERT_EQ(items::allKeys().size(), 1u);
        EXPECT_EQ(items::allKeys()[0].get(kKeychainAttrAccount, ""), "kinhop-wrapping-key");
    });
}

TEST_F(EncryptionManagers, DeleteTheirKeysOnceTheKeychainTakesThat) {
    const auto manager = phone.run([] { return std::make_shared<Manager>(); });
    const auto storedKeys = [&] { return phone.run([] { return items::allKeys().size(); }); };
    phone.run([&] { manager->encryptionKey(); });
    setKeychainRefusesWrites(phone, true);
    EXPECT_FALSE(phone.run([&] { return manager->deleteAllEncryptionAndDecryptionKeys(); }));
    setKeychainRefusesWrites(phone, false);
    EXPECT_EQ(storedKeys(), 1u);
    world.advance(5s);
    EXPECT_EQ(storedKeys(), 0u);
}

}  // namespace
