#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTrialAuthorization.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "platform/keystore/SoftKeyStore.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DynamicStore.h"
#include "platform/testing/FullDisk.h"
#include "platform/values/PropertyList.h"
#include "tests/auto-unlock-keys/AutoUnlockWorld.h"
#include "vuvidir/SFAutoUnlockDynamicStore.h"

namespace {

using Session = KeyStoreSessions::Session;
using testing::ElementsAre;

struct Sessions : testing::Test, AutoUnlockWorld {
    struct Listener final : AutoUnlockSessions {
        void sendDisableMessageToDeviceID(const std::string& deviceID,
                                          const std::optional<std::string>& pairingID) override {
            notes.push_back("disable " + deviceID + " " + pairingID.value_or("?"));
        }
        void sendWatchInfoIfNeeded(bool) override {}
        void clearAllKeysWithTokens() override { notes.push_back("clear"); }

        std::vector<std::string> notes;
    };

    auto onDesk(auto function) { return withKeys(desk, function); }
    auto onWatch(auto function) { return withKeys(watch, function); }

    // Answers the key's two messages, or nothing when a step fails.
    std::optional<std::vector<Bytes>> exchange(const Session& lockSide, const Session& keySide) {
        std::vector<Bytes> said;
        std::optional<Bytes> message = Bytes();
        for (int round = 0; round < 2 && message; ++round) {
            message = onWatch([&](auto&) { return keySide->stepSessionWithData(*message); });
            if (!message) break;
            said.push_back(*message);
            message = onDesk([&](auto&) { return lockSide->stepSessionWithData(*message); });
        }
        return message ? std::optional(said) : std::nullopt;
    }

    Session lockSession(bool usingEscrow = true) {
        return onDesk([&](auto& keys) { return keys.sessions.vkxAuthSessionForDeviceID(watchID, false, usingEscrow); });
    }
    Session keySession(bool usingEscrow = true) {
        return onWatch([&](auto& keys) { return keys.sessions.vkxAuthSessionForDeviceID(deskID, true, usingEscrow); });
    }

    void enable() {
        const Session lockSide =
            *onDesk([&](auto& keys) { return keys.sessions.vkxPairingSessionForDeviceID(watchID, false); });
        const Session keySide =
            *onWatch([&](auto& keys) { return keys.sessions.vkxPairingSessionForDeviceID(deskID, true); });
        ASSERT_TRUE(exchange(lockSide, keySide));
        onDesk([&](auto& keys) {
            EXPECT_EQ(lockSide->finalizeEscrowPairing(asBytes("password")), 147);
            EXPECT_EQ(lockSide->finalizeEscrowPairing({}), 175);
            EXPECT_EQ(lockSide->finalizeEscrowPairing(asBytes(passcode)), 0);
            EXPECT_TRUE(keys.secrets.storeRangingKey(lockSide->generateSessionToken().value(), watchID));
            EXPECT_FALSE(keys.deviceEnabledAsKey(watchID)) << "without its phone";
            EXPECT_TRUE(keys.pairings.setCompanionID(idOf(home.phone), watchID) &&
                        keys.pairings.setPairingID("P", watchID));
            EXPECT_TRUE(lockSide->resetSession());
            EXPECT_FALSE(lockSide->resetSession());
            EXPECT_EQ(lockSide->finalizeEscrowPairing(asBytes(passcode)), 172);
        });
        onWatch([&](auto& keys) {
            EXPECT_TRUE(keys.secrets.storeRangingKey(keySide->generateSessionToken().value(), deskID));
            EXPECT_TRUE(keys.secrets.storeEscrowSecret(keySide->generateEscrowSecret().value(), "P", deskID));
        });
    }

    // As an attempt sees it, and as the login screen does.
    void expectEnabled(bool wanted) {
        const auto records = withDirectory(desk, [](auto& directory) {
            return directory.enabledAutoUnlockDevicesUsingCache(AutoUnlockDirectory::Cached::yes);
        });
        EXPECT_EQ(records.size(), wanted);
        for (const SFAutoUnlockDevice& record : records) {
            EXPECT_EQ(record.proxyBluetoothID, bluetoothIDOf(home.phone));
            EXPECT_TRUE(record.supportsEncryption);
        }
        EXPECT_EQ(DynamicStore(desk.device).copy(SFAutoUnlockDynamicStoreSharingDomainKey),
                  Value(Dictionary{{SFAutoUnlockDynamicStoreEnabledKey, wanted}}));
    }

    Bytes watchKeyOnDesk() {
        return onDesk([&](auto& keys) { return keys.ltks.remoteLTKForDeviceID(watchID).value(); });
    }
    bool deskHasRecordOf(const Bytes& key) {
        return onDesk([&](auto&) { return SDVKXGetPeerState(key) != SDVKXPeerStateNotSetUp; });
    }

    Bytes newKeyOf(const TestDevice& device) {
        return withKeys(device, [](auto&) { return SDVKXGenerateLocalLTK(2).value(); });
    }
    void putKey(TestDevice& holder, const std::string& owner, const Bytes& key, std::vector<LTKView> views) {
        ASSERT_TRUE(holder.run(
            [&] { return unlockKeychain::storeLongTermKey(unlockKeychain::newLTKInfo(key, {}), owner, "A", views); }));
    }

    // Leaves what a daemon leaves that is killed when it has just stored a new key, and lets it start again.
    void killAfterNewKey(TestDevice& device) {
        const Bytes key = newKeyOf(device);
        conveydOf(device).kill();
        putKey(device, idOf(device), key, {LTKView::legacy, LTKView::modern});
        world.advance(30s);
        ASSERT_EQ(withKeys(device, [](auto& keys) { return keys.ltks.localLTK(); }), key);
    }

    const Household home = addHousehold();
    TestDevice &desk = home.desk, &watch = home.watch;
    const std::string deskID = idOf(desk), watchID = idOf(watch);
};

TEST_F(Sessions, OnlyTheRightSecretInAFreshExchangeOpensTheLock) {
    EXPECT_FALSE(keySession());
    EXPECT_EQ(
        onDesk([](auto& keys) { return keys.sessions.vkxPairingSessionForDeviceID("nobody", false).error().code; }),
        148);
    enable();
    EXPECT_EQ(onDesk([&](auto& keys) { return keys.secrets.rangingKeyForDeviceID(watchID); }),
              onWatch([&](auto& keys) { return keys.secrets.rangingKeyForDeviceID(deskID); }));

    lock(desk);
    const Session keySide = keySession();
    const auto recorded = exchange(lockSession(), keySide);
    ASSERT_TRUE(recorded && isUnlocked(desk));
    EXPECT_TRUE(onWatch([&](auto&) { return keySide->confirmSession(); }));
    EXPECT_TRUE(onDesk([&](auto& keys) { return keys.sessions.canCreateTokenSessionForDeviceID(watchID); }));
    lock(desk);
    EXPECT_TRUE(exchange(lockSession(false), keySession(false)) && isUnlocked(desk));

    lock(desk);
    const Session replayed = lockSession();
    onDesk([&](auto&) {
        EXPECT_TRUE(replayed->stepSessionWithData(recorded->at(0)));
        EXPECT_FALSE(replayed->stepSessionWithData(recorded->at(1)));
    });
    SDAutoUnlockVKXSession::Parameters forged = keySession()->parameters();
    forged.escrowSecret[5] ^= 1;
    EXPECT_FALSE(
        exchange(lockSession(), onWatch([&](auto&) { return std::make_shared<SDAutoUnlockVKXSession>(forged); })));
    EXPECT_FALSE(isUnlocked(desk));

    // Sessions that go make room; a table that is full all the same is cleared.
    onDesk([&](auto& keys) {
        for (int count = 0; count < 40; ++count) keys.sessions.vkxAuthSessionForDeviceID(watchID, false, true);
    });
    std::vector<Session> held;
    while (!desk.log->contains("Resetting all VKX sessions") && held.size() < 40) held.push_back(lockSession());
    EXPECT_GT(held.size(), vkx::SoftKeyStore::sessionsMax - 8);
    EXPECT_TRUE(exchange(held.back(), keySession()) && isUnlocked(desk));
    EXPECT_EQ(desk.log->count("Resetting all VKX sessions"), 1);

    EXPECT_TRUE(onDesk([&](auto& keys) { return keys.disablePairingWithKeyDevice(watchID); }));
    lock(desk);
    EXPECT_FALSE(exchange(lockSession(), keySession()) || isUnlocked(desk));
}

TEST_F(Sessions, AWatchIsEnabledFromItsPairingUntilItsEnd) {
    int approvalChanges = 0;
    const Subscription observer = conveydOf(desk).run([&] {
        return NotificationCenter::current()->observe(kSDApproveBluetoothIDsChanged, [&](auto&) { ++approvalChanges; });
    });
    const auto approving = [&] {
        return withDirectory(desk, [](auto& directory) {
            directory.updateApproveBluetoothIDs();
            return directory.approveBluetoothIDs();
        });
    };
    expectEnabled(false);
    enable();
    expectEnabled(true);
    EXPECT_TRUE(onWatch([](auto& keys) { return keys.localDeviceEnabledAsKey(); }));
    EXPECT_TRUE(approving().empty() && approving().empty());
    desk.setPreference("AUAllowOldWatchAuthPrompts", true);
    EXPECT_THAT(approving(), ElementsAre(bluetoothIDOf(watch)));
    EXPECT_EQ(approvalChanges, 2);

    lock(desk);
    desk.reboot();
    world.settle();
    expectEnabled(false);
    unlock(desk);
    expectEnabled(true);

    onDesk([&](auto& keys) { keys.disablePairingWithKeyDevice(watchID); });
    expectEnabled(false);
    EXPECT_FALSE(onDesk([&](auto& keys) {
        return keys.secrets.rangingKeyForDeviceID(watchID) || keys.pairings.pairingIDForWatchID(watchID);
    }));
}

TEST_F(Sessions, ANewLocalKeyEndsAllPairings) {
    enable();
    const auto listener = std::make_shared<Listener>();
    for (TestDevice* device : {&desk, &watch}) {
        conveydOf(*device).program().publish<AutoUnlockSessions>(listener);
        withKeys(*device, [](auto& keys) { keys.ltks.generateLocalLTK(); });
    }
    world.advance(1s);
    EXPECT_THAT(listener->notes, ElementsAre("disable " + watchID + " P", "disable " + deskID + " P", "clear"));
    expectEnabled(false);
    EXPECT_FALSE(onWatch([&](auto& keys) {
        return keys.secrets.escrowSecretExistsForDevice(deskID) || keys.secrets.sessionKeyExistsForDeviceID(deskID);
    }));

    onWatch([](auto& keys) { keys.exchange.fetchLTKsFromCompanion(); });
    world.advance(1s);
    enable();
    expectEnabled(true);
}

TEST_F(Sessions, ANewLocalKeyThatCannotBeStoredEndsNoPairing) {
    enable();
    const auto key = onDesk([](auto& keys) { return keys.ltks.localLTK(); });
    onDesk([](auto& keys) {
        const FullDisk disk;
        keys.ltks.generateLocalLTK();
    });
    EXPECT_EQ(onDesk([](auto& keys) { return keys.ltks.localLTK(); }), key);
    expectEnabled(true);
}

TEST_F(Sessions, ALocksNewKeyLeavesAWatchThatKeepsItsSecretNoRecord) {
    enable();
    // It finds no key at its start, before it has read its list.
    conveydOf(desk).kill();
    desk.run([&] {
        for (const LTKView view : bothLTKViews)
            unlockKeychain::deleteRemoteLongTermKeyForDeviceID(deskID, view, unlockKeychain::Tombstone::yes);
    });
    world.advance(30s);
    ASSERT_EQ(desk.log->count("Generating local LTK"), 2);
    onWatch([](auto& keys) { keys.exchange.fetchLTKsFromCompanion(); });
    world.advance(1s);

    lock(desk);
    const Session lockSide = lockSession(), keySide = keySession();
    ASSERT_TRUE(lockSide && keySide && keySide->sessionIsValid());
    EXPECT_FALSE(exchange(lockSide, keySide) || isUnlocked(desk));
}

TEST_F(Sessions, AWatchsRecordGoesWithItsOldKey) {
    enable();
    const Bytes oldKey = watchKeyOnDesk();
    onDesk([&](auto& keys) { keys.ltks.resignRemoteLTKForDeviceID(watchID); });
    EXPECT_TRUE(deskHasRecordOf(oldKey)) << "the same key, signed again";

    // Its disable message does not arrive.
    onWatch([](auto& keys) { keys.ltks.generateLocalLTK(); });
    world.advance(1s);
    onDesk([&](auto& keys) { keys.ltks.checkRemoteLTKForDeviceID(watchID); });
    ASSERT_NE(watchKeyOnDesk(), oldKey);
    EXPECT_FALSE(deskHasRecordOf(oldKey));
    expectEnabled(false);
}

TEST_F(Sessions, DisablingFindsTheRecordOfAKeyThatOnlyOneViewStillHas) {
    enable();
    const Bytes oldKey = watchKeyOnDesk();
    putKey(desk, watchID, newKeyOf(watch), {LTKView::legacy});
    onDesk([&](auto& keys) { keys.ltks.checkRemoteLTKForDeviceID(watchID); });
    ASSERT_NE(watchKeyOnDesk(), oldKey);
    EXPECT_TRUE(deskHasRecordOf(oldKey));

    EXPECT_TRUE(onDesk([&](auto& keys) { return keys.disablePairingWithKeyDevice(watchID); }));
    EXPECT_FALSE(deskHasRecordOf(oldKey));
}

TEST_F(Sessions, ALockThatIsKilledAfterANewKeyEndsItsPairingsAtItsNextStart) {
    enable();
    conveydOf(desk).restart();
    world.settle();
    expectEnabled(true);

    killAfterNewKey(desk);
    EXPECT_FALSE(deskHasRecordOf(watchKeyOnDesk()));
    EXPECT_FALSE(onDesk([&](auto& keys) {
        return keys.secrets.rangingKeyForDeviceID(watchID) || keys.pairings.pairingIDForWatchID(watchID);
    }));
    onWatch([](auto& keys) { keys.exchange.fetchLTKsFromCompanion(); });
    world.advance(1s);
    enable();
    expectEnabled(true);
}

TEST_F(Sessions, AWatchThatIsKilledAfterANewKeyDropsItsSecretsOnceItIsUnlocked) {
    const auto hasSecret = [&](auto& keys) { return keys.secrets.escrowSecretExistsForDevice(deskID); };
    enable();
    conveydOf(watch).restart();
    world.settle();
    EXPECT_TRUE(onWatch(hasSecret));

    lock(watch);
    killAfterNewKey(watch);
    unlock(watch);
    world.advance(1s);
    EXPECT_FALSE(onWatch(hasSecret));
    onDesk([&](auto& keys) { keys.disablePairingWithKeyDevice(watchID); });  // as its disable message asks
    enable();
    expectEnabled(true);
}

TEST_F(Sessions, PreparedAndAuthorizationSessionsAndTheSelfTest) {
    enable();
    const auto prepared = [&](auto& keys) {
        keys.sessions.reloadVKXCaches();
        return keys.sessions.vkxCacheForDeviceID(deskID);
    };
    EXPECT_FALSE(onWatch(prepared));
    watch.setPreference("AUCachedVKXSessionsEnabled", true);
    const auto cache = onWatch(prepared);
    onWatch([&](auto& keys) {
        const SDAutoUnlockKeyDataCache record =
            keys.sessions.exchangeRequestsForData(*keys.sessions.serializedExchangeRequests()).at(deskID);
        EXPECT_EQ(int(record.escrowSessionID), cache->escrowVKXSession->vkxSessionID());
        EXPECT_EQ(proto::decode<SDUnlockSessionKeyExchangeRequest>(record.escrowFirstStep.value())->key.get(),
                  cache->escrowFirstStepData());
        EXPECT_FALSE(record.tokenFirstStep.has());
        EXPECT_TRUE(
            keys.sessions.exchangeRequestsForData(*plist::write(Dictionary{{"A", 1}, {"B", Bytes{0x0a}}})).empty());
        keys.sessions.clearAllVKXCaches();
        EXPECT_FALSE(cache->escrowVKXSession->sessionIsValid());
    });

    const Session asking =
        onDesk([&](auto& keys) { return keys.sessions.vkxAuthorizationSessionForDeviceID(watchID, false); });
    const auto credential = [&](auto&) { return asking->generateVCMContextData(); };
    EXPECT_FALSE(onDesk(credential));
    EXPECT_TRUE(exchange(
        asking, onWatch([&](auto& keys) { return keys.sessions.vkxAuthorizationSessionForDeviceID(deskID, true); })));
    EXPECT_TRUE(onDesk(credential));

    Path bag;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(desk.folder))
        if (entry.path().filename() == "bag.plist") bag = entry.path();
    const Bytes before = *readFile(bag);
    onDesk([&](auto&) {
        EXPECT_FALSE(SDAutoUnlockTestAuthorizationSession(std::nullopt, {}));
        EXPECT_FALSE(SDAutoUnlockTestAuthorizationSession("password", {}));
        EXPECT_FALSE(SDAutoUnlockTestAuthorizationSession(passcode, Bytes(16)));
        const Bytes form = SDAutoUnlockTestAuthorizationSession(passcode, {}).value();
        EXPECT_TRUE(SDVKXAuthorizationRecordIsValid(*SDVKXCreateAuthorizationRecordFromExternalForm(form)));
    });
    EXPECT_EQ(*readFile(bag), before);
}

TEST_F(Sessions, OnlyAnUntouchedEnvelopeOfAKnownSenderOpens) {
    const Bytes rangingKey = *fromHex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
    const auto sealed = *proto::decode<SDAutoUnlockSessionWrapper>(
        *fromHex("08024a1b3d8afbb2ea69e2020071ee67645fe257ebab59c8bd2c662b3207e152101c904291110ff844b6c31eba4d6845fc5a0"
                 "c000102030405060708090a0b"));
    const std::string plain = "08011210000102030405060708090a0b0c0d0e0f1a02080120b302";
    const auto open = [&](const SDAutoUnlockSessionWrapper& wrapper, const Uuid& sender) {
        const auto opened = onDesk([&](auto& keys) { return envelope::readFromBLE(wrapper.data(), sender, keys); });
        return opened ? toHex(opened->plain.data()) + (opened->wasEncrypted ? "" : " plain")
                      : std::to_string(opened.error().code);
    };
    const Uuid sender = bluetoothIDOf(watch);
    EXPECT_EQ(open(sealed, sender), "191");
    onDesk([&](auto& keys) { keys.secrets.storeRangingKey(rangingKey, watchID); });
    EXPECT_EQ(open(sealed, sender), plain);
    EXPECT_EQ(open(sealed, bluetoothIDOf(home.phone)), "191");
    EXPECT_EQ(open(sealed, Uuid()), "198");

    using Wrapper = SDAutoUnlockSessionWrapper;
    for (const auto field : {&Wrapper::encryptedPayload, &Wrapper::authTag, &Wrapper::nonce}) {
        const Bytes right = (sealed.*field).value();
        std::vector<Bytes> wrong{{}, {right[0]}, right};
        wrong.back().push_back(0);
        for (std::size_t bit = 0; bit < right.size() * 8; ++bit) wrong.emplace_back(right)[bit / 8] ^= 1 << bit % 8;
        for (const Bytes& value : wrong) {
            Wrapper forged = sealed;
            forged.*field = value;
            EXPECT_EQ(open(forged, sender), "191") << toHex(value);
        }
    }

    const auto inner = *proto::decode<Wrapper>(*fromHex(plain));
    const auto seal = [&](auto& keys) { return envelope::encrypted(inner, deskID, keys); };
    EXPECT_EQ(open(inner, sender), plain + " plain");
    EXPECT_FALSE(onWatch(seal));
    onWatch([&](auto& keys) { keys.secrets.storeRangingKey(rangingKey, deskID); });
    const Wrapper fresh = *onWatch(seal);
    EXPECT_EQ(open(fresh, sender), plain);
    EXPECT_EQ(fresh.dictionary().size(), 4u);
    EXPECT_NE(fresh.nonce.value(), onWatch(seal)->nonce.value());
}

}  // namespace
