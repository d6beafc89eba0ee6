/*
 * Follows long-term keys between simulated devices: how a watch and a computer learn each other's
 * key through a phone, how keys survive restarts and damage, and which messages are believed.
 * KeysWorld reads the keychain, the signed list and the key manager separately, so that tests can
 * compare them. ServingPhone puts a scripted peer in the watch's place to check a phone's answers,
 * and the last test scripts the phone instead. Tests settle or advance the world before they look,
 * since work between devices goes on after a call has returned.
 */
#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/RemoteLTKList.h"
#include "platform/crypto/Digest.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/testing/Seeds.h"
#include "platform/values/PropertyList.h"
#include "tests/auto-unlock-keys/AutoUnlockWorld.h"
#include "tests/auto-unlock-keys/ScriptedPeer.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct KeysWorld : AutoUnlockWorld {
    using AutoUnlockWorld::AutoUnlockWorld;

    // Asks the keychain itself and not the key manager. A key can be in one view and missing from
    // the other, so a test that cares must name the view.
    std::optional<Bytes> keyIn(TestDevice& holder, const std::string& owner, LTKView view = LTKView::legacy) {
        return holder.run([&] { return unlockKeychain::longTermKeyForDevice(owner, view); });
    }

    void putKey(TestDevice& holder, const std::string& owner, const Bytes& key, std::vector<LTKView> views) {
        // A failed ASSERT_TRUE leaves only this helper, which therefore returns void; the calling
        // test goes on.
        ASSERT_TRUE(holder.run([&] {
            return unlockKeychain::storeLongTermKey(unlockKeychain::newLTKInfo(key, Bytes(16, 7)), owner, "A", views);
        }));
        world.settle();
    }

    // Empty while the key cannot be read, as after a reboot before the first unlock.
    std::optional<Bytes> ownKeyOf(const TestDevice& device) {
        return withKeys(device, [](auto& keys) { return keys.ltks.localLTK(); });
    }

    Path signedListPathOf(TestDevice& device) { return device.run(RemoteLTKList::remoteLTKStorageFilePath); }

    Dictionary signedListOf(TestDevice& device) {
        // The file must exist and hold a dictionary; only a missing "Remote LTKs" entry is
        // answered with an empty one.
        return plist::readDictionary(*readFile(signedListPathOf(device)))->get("Remote LTKs", Dictionary());
    }

    // Fetches the synchronizable password items with their data, so two snapshots differ if one
    // was added, changed or removed.
    Value syncedItemsOf(TestDevice& device) {
        Value items;
        KeychainItems(device.device)
            .copyMatching({{kKeychainClass, kKeychainClassGenericPassword},
                           {kKeychainAttrSynchronizable, true},
                           {kKeychainMatchLimit, kKeychainMatchLimitAll},
                           {kKeychainReturnAttributes, true},
                           {kKeychainReturnData, true}},
                          &items);
        return items;
    }

    void expectSigned(TestDevice& holder, const TestDevice& owner) {
        const Dictionary entry = signedListOf(holder).get(idOf(owner), Dictionary());
        // value() throws if the owner has no key, so a missing key cannot pass for a match.
        const Value hash = sha256(ownKeyOf(owner).value());
        EXPECT_EQ(entry.at("LTK Hash"), hash) << owner.name << " in " << holder.name;
        EXPECT_EQ(entry.at("Modern LTK Hash"), hash);
        // The two hashes and two more fields; anything extra in the entry would be noticed here.
        EXPECT_EQ(entry.size(), 4u);
    }
};

struct KeysWay : testing::Test, KeysWorld {};

TEST(KeysWayInAnyOrder, AWatchAndAComputerLearnEachOthersKeyThroughThePhone) {
    const Seeds seeds(4);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        // Each seed gets a world of its own, so nothing learnt in one run helps the next.
        KeysWorld hood(seed);
        const auto [desk, phone, watch] = hood.addHousehold();
        hood.expectSigned(desk, watch);
        hood.expectSigned(watch, desk);
        EXPECT_EQ(hood.signedListOf(desk).size(), 1u) << "never a phone's key";
        // The phone passes the watch's key on but does not sign it for itself.
        EXPECT_FALSE(hood.signedListOf(phone).contains(hood.idOf(watch)));
    }
}

TEST_F(KeysWay, ALaterComputerLearnsTheWatchsKeyAndThenNothingStirs) {
    const Household home = addHousehold();
    TestDevice& laptop = addUnlockDevice("Laptop", "computer");
    // The laptop came after the pairing and has missed it; a lock and an unlock are enough to make
    // it sign the watch's key.
    lock(laptop);
    unlock(laptop);
    expectSigned(laptop, home.watch);

    // The watch asks its phone for this one device and signs what comes back.
    withKeys(home.watch,
             [&](auto& keys) { keys.exchange.fetchLTKsFromCompanionForDeviceID({.deviceID = idOf(laptop)}); });
    world.settle();
    expectSigned(home.watch, laptop);
    const std::string state = withKeys(home.watch, [](auto& keys) { return keys.state(); });
    const Bytes signedKey =
        *withKeys(home.watch, [&](auto& keys) { return keys.ltks.remoteLTKForDeviceID(idOf(laptop)); });
    // Eight hexadecimal digits are the first four bytes of the key's SHA-256, so the state text
    // can name a key without containing it.
    EXPECT_THAT(state, testing::HasSubstr("Device ID: " + idOf(laptop) +
                                          ", Remote LTK ID: (null), SDVKXPeerStateNotSetUp, Remote LTK: " +
                                          toHex(sha256(signedKey)).substr(0, 8) + "\n"));

    // The first minute lets pending timers run out. In the second not one wake-up is allowed,
    // which would catch devices that keep answering each other.
    world.advance(60s);
    EXPECT_EQ(wakeUpsWithin(60s), 0);
}

TEST_F(KeysWay, KeysOutliveALockedRestartAndADamagedListIsMadeAnew) {
    const auto [desk, phone, watch] = addHousehold();
    const SecureBytes rangingKey(32, 9);
    ASSERT_TRUE(
        withKeys(desk, [&, id = idOf(watch)](auto& keys) { return keys.secrets.storeRangingKey(rangingKey, id); }));
    const auto ownKey = ownKeyOf(desk);
    const Bytes list = *readFile(signedListPathOf(desk));

    lock(desk);
    desk.reboot();
    world.settle();
    // The key bag has not been unlocked since the reboot, so the key cannot be read. Taking that
    // for a missing key would lead to a new one.
    EXPECT_FALSE(ownKeyOf(desk));
    // A second start while still locked must not replace the key either.
    conveydOf(desk).restart();
    world.settle();
    unlock(desk);

    EXPECT_EQ(ownKeyOf(desk), ownKey);
    EXPECT_EQ(withKeys(desk, [id = idOf(watch)](auto& keys) { return keys.secrets.rangingKeyForDeviceID(id); }),
              rangingKey);
    // Byte for byte the same, so no entry was lost or altered while the keys were out of reach.
    EXPECT_EQ(*readFile(signedListPathOf(desk)), list);

    // The first file is no property list; the second is one, but has the number 5 where an entry's
    // dictionary belongs. Only the list is damaged, so the key is still in the keychain to be
    // signed again.
    for (const Bytes& damaged :
         {toBytes("rubbish"), *plist::write(Dictionary{{"Remote LTKs", Dictionary{{idOf(watch), 5}}}})}) {
        *replaceFile(signedListPathOf(desk), damaged);
        conveydOf(desk).restart();
        world.settle();
        expectSigned(desk, watch);
    }
}

TEST_F(KeysWay, AKeychainThatCannotBeReadCostsNoKey) {
    const Household home = addHousehold();
    const auto ownKey = ownKeyOf(home.desk);
    home.desk.stop();
    const Path keychain = home.desk.device.libraryFolder() / "KeychainItems";
    // A file of 4096 bytes of 0x55 takes the keychain's place, so that reading fails. An empty
    // keychain would be another case, in which a new key is right.
    std::filesystem::rename(keychain, keychain.string() + ".away");
    *makeFolders(keychain);
    *replaceFile(keychain / "items.db", Bytes(4096, 0x55));
    home.desk.reboot();
    world.settle();
    EXPECT_FALSE(ownKeyOf(home.desk));
    // The entry stays, because a keychain that cannot be read does not mean that the key was
    // deleted.
    EXPECT_TRUE(signedListOf(home.desk).contains(idOf(home.watch)));

    std::filesystem::remove_all(keychain);
    std::filesystem::rename(keychain.string() + ".away", keychain);
    // The daemon is not restarted here; it has to find the restored keychain by itself within
    // these ten seconds.
    world.advance(10s);
    EXPECT_EQ(ownKeyOf(home.desk), ownKey);
    // The one line is from when the key was first made, so no second key was made and thrown away
    // in between.
    EXPECT_EQ(home.desk.log->count("Generating local LTK"), 1);
}

TEST_F(KeysWay, AKeyThatLeavesTheKeychainLeavesTheListAndSigningOutLeavesOnlyTheOwnKey) {
    const Household home = addHousehold();
    TestDevice& laptop = addUnlockDevice("Laptop", "computer");
    withKeys(home.desk, [](auto& keys) { keys.ltks.updateRemoteLTKs(); });
    // One entry for the watch and one for the laptop.
    ASSERT_EQ(signedListOf(home.desk).size(), 2u);

    // The laptop's key is in both views. The check at the start of the second round shows that the
    // entry outlives the first deletion, and only the second one removes it.
    for (const LTKView view : bothLTKViews) {
        EXPECT_TRUE(signedListOf(home.desk).contains(idOf(laptop)));
        withKeys(home.desk, [&](auto& keys) {
            unlockKeychain::deleteRemoteLongTermKeyForDeviceID(idOf(laptop), view, unlockKeychain::Tombstone::no);
            keys.ltks.updateRemoteLTKs();
        });
    }
    EXPECT_FALSE(signedListOf(home.desk).contains(idOf(laptop)));

    home.desk.setFact(facts::accountName, "");
    world.advance(1s);
    EXPECT_THAT(signedListOf(home.desk), IsEmpty());
    EXPECT_FALSE(keyIn(home.desk, idOf(home.watch)) || keyIn(home.desk, idOf(home.watch), LTKView::modern));
    // The device's own key stays through the sign-out, and keychain and manager still agree on it.
    EXPECT_EQ(keyIn(home.desk, idOf(home.desk)), ownKeyOf(home.desk));
    EXPECT_TRUE(keyIn(home.phone, idOf(home.watch))) << "the deletion stays on this device";
}

TEST_F(KeysWay, TheTwoCopiesOfTheLocalKeyAreBroughtInStep) {
    const Household home = addHousehold();
    TestDevice& desk = home.desk;
    const std::string id = idOf(desk);
    // The key is made by the daemon of the given device, so `foreign` is a well-formed key that
    // does not belong to the desk.
    const auto newKey = [&](TestDevice& on) { return *conveydOf(on).run([] { return SDVKXGenerateLocalLTK(2); }); };
    const Bytes first = newKey(desk), second = newKey(desk), foreign = newKey(home.phone);

    struct Case {
        const char* name;
        std::optional<Bytes> legacy, modern, wanted;  // nothing wanted: a new key
    };
    // A copy that is the desk's own beats a foreign one, so {foreign, second} ends as second. If
    // both are its own, the legacy copy wins, so {second, first} also ends as second.
    const Case cases[] = {
        {"legacy only", first, {}, first},
        {"modern only", {}, first, first},
        {"two valid ones", second, first, second},
        {"the legacy one is another device's", foreign, second, second},
        {"both are another device's", foreign, foreign, {}},
        {"none", {}, {}, {}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const auto before = ownKeyOf(desk);
        // Both views are emptied first, so nothing is left from the case before; a view is then
        // filled only if the case has a key for it.
        for (const LTKView view : bothLTKViews) {
            desk.run(
                [&] { unlockKeychain::deleteRemoteLongTermKeyForDeviceID(id, view, unlockKeychain::Tombstone::yes); });
            if (const auto& key = view == LTKView::legacy ? c.legacy : c.modern) putKey(desk, id, *key, {view});
        }
        withKeys(desk, [](auto& keys) { keys.ltks.checkLocalLTK(); });

        const auto now = ownKeyOf(desk);
        // Where no key is wanted, there must still be one, and it must be neither the earlier key
        // nor the foreign one.
        EXPECT_TRUE(c.wanted ? now == c.wanted : now && now != before && now != foreign);
        for (const LTKView view : bothLTKViews) EXPECT_EQ(keyIn(desk, id, view), now);
        EXPECT_TRUE(withKeys(desk, [&](auto& keys) {
            return (*keys.sessions.vkxPairingSessionForDeviceID(idOf(home.watch), false))->sessionIsValid();
        })) << "the watch's key is signed with the key that holds now";
    }
}

struct ServingPhone : KeysWay {
    // Members are initialized before this body runs, so both devices exist by the time they are
    // paired.
    ServingPhone() { CHECK(!pair(phone, watch.device)); }

    SDAutoUnlockLTKRequest request() const {
        SDAutoUnlockLTKRequest made;
        made.version = 2;
        made.localID = idOf(watch.device);
        // Any bytes will do, since the phone files the key as it comes.
        made.ltk = toBytes("the watch's key");
        return made;
    }

    // In hexadecimal, and without the keys.
    std::string flagsAnsweredTo(const SDAutoUnlockLTKRequest& asked) {
        // No answer gives an empty text and several are strung together, so comparing the text
        // also checks how many came.
        watch.send(phone, SDAutoUnlockMessageTypeLTKRequest, asked.data());
        std::string text;
        for (const auto& message : watch.takeMessages()) {
            auto response = *proto::decode<SDAutoUnlockLTKResponse>(message.payload());
            // The key data cannot be foreseen by a test, so it is taken out to leave a fixed text.
            response.ltkData = std::nullopt;
            text += toHex(response.data());
        }
        return text;
    }

    TestDevice& phone = addUnlockDevice("Phone", "phone");
    ScriptedPeer watch{addDevice("Watch", {"watch", kim})};
};

TEST_F(ServingPhone, TellsOfItsKeychainAndHoldsItsKeyBagForAKeyThatMustTravel) {
    TestDevice& desk = addUnlockDevice("Desk", "computer");
    SDAutoUnlockLTKRequest asked = request();
    asked.checkViewState = true;
    asked.remoteDeviceID = idOf(desk);
    EXPECT_EQ(flagsAnsweredTo(asked), "0802180120002800");

    // From this request on the phone keeps its key bag open, even though it is locked right
    // afterwards.
    asked.remoteNeedsLTK = true;
    EXPECT_EQ(flagsAnsweredTo(asked), "0802180120002801");
    lock(phone);
    world.advance(30s);
    flagsAnsweredTo(asked);  // does not prolong it
    // The hold counts from the first such request: after 30 + 24 = 54 seconds it still lasts, and
    // 2 seconds later it is over. Had the request at 30 seconds renewed it, it would have run to
    // about 85.
    world.advance(24s);
    EXPECT_TRUE(isUnlocked(phone));
    world.advance(2s);
    EXPECT_FALSE(isUnlocked(phone));

    // Now the request reaches a locked phone, and the hold can only begin with the next unlock.
    // After 91 seconds that is too late and the lock takes effect at once; after 89 seconds the
    // key bag is still held open.
    for (const auto& [unlockAfter, isHeld] : {std::pair{91s, false}, {89s, true}}) {
        EXPECT_EQ(flagsAnsweredTo(asked), "0802180120012800");
        world.advance(unlockAfter);
        unlock(phone);
        lock(phone);
        EXPECT_EQ(isUnlocked(phone), isHeld);
    }

    phone.setFact(facts::keychainViewsOff, Array{facts::kinvaleUnlockView});
    EXPECT_EQ(flagsAnsweredTo(asked), "0802180020002800");
    EXPECT_EQ(Facts(phone.device).get(facts::followUpItems), Array{"x-qdp"});
}

TEST_F(ServingPhone, BeforeItsFirstUnlockOnlySaysSoAndThenTellsTheWatchOnce) {
    lock(phone);
    phone.reboot();
    world.advance(1s);
    SDAutoUnlockLTKRequest asked = request();
    // Before the first unlock, a request that does not ask for the view state gets no answer at
    // all.
    EXPECT_EQ(flagsAnsweredTo(asked), "");
    asked.checkViewState = true;
    EXPECT_EQ(flagsAnsweredTo(asked), "08022001");

    unlock(phone);
    EXPECT_TRUE(ownKeyOf(phone));
    // This second unlock must not send the watch another message, so just one is expected below.
    lock(phone);
    unlock(phone);
    const auto messages = watch.takeMessages();
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].type, 308);
    EXPECT_EQ(toHex(messages[0].envelope), "08011210a70c5eaff24f48a7b834f5297000c7a21a020801");
    // The key that came with the early requests was not kept, not even once the phone was
    // unlocked.
    EXPECT_FALSE(keyIn(phone, idOf(watch.device)));
}

TEST_F(ServingPhone, AnswersARequestThatHasWaitedForItsDaemon) {
    phone.stop();
    // Sent while the phone is off, so the request has to wait for the reboot and is then handled
    // in full: it is answered and its key is stored.
    watch.send(phone, SDAutoUnlockMessageTypeLTKRequest, request().data());
    phone.reboot();
    world.advance(1s);
    EXPECT_THAT(watch.takeMessages(), ElementsAre(testing::Field(&ScriptedPeer::Message::type, 202)));
    EXPECT_EQ(keyIn(phone, idOf(watch.device)), toBytes("the watch's key"));
}

TEST_F(KeysWay, AWatchAsksItsPhoneAndBelievesNoLie) {
    // Declared before the observer that fills it, so it is destroyed after it.
    std::vector<Dictionary> updates;
    ScriptedPeer phone(addDevice("Phone", {"phone", kim})), tablet(addDevice("Tablet", {"tablet", kim}));
    TestDevice &desk = addUnlockDevice("Desk", "computer"), &watch = addUnlockDevice("Watch", "watch");
    ASSERT_FALSE(pair(phone.device, watch));
    const auto asked = phone.takeMessages();
    // The pairing alone makes the watch ask, and it asks once.
    ASSERT_THAT(asked, ElementsAre(testing::Field(&ScriptedPeer::Message::type, 201)));
    const auto request = *proto::decode<SDAutoUnlockLTKRequest>(asked[0].payload());
    // The whole dictionary is compared, so a field too many would fail as well.
    EXPECT_EQ(request.dictionary(),
              (Dictionary{{"version", 2u},
                          {"localID", idOf(watch)},
                          {"ltk", *ownKeyOf(watch)},
                          {"ltkID", SDAutoUnlockDataFromUUID(*conveydOf(watch).run(SDVKXKeybagUUID))}}));

    const auto answer = [&](ScriptedPeer& from, const Bytes& ltkData) {
        SDAutoUnlockLTKResponse response;
        response.ltkData = ltkData;
        // Each answer carries this flag, and the notifications checked at the end must pass it on.
        response.needsUnlock = true;
        from.send(watch, SDAutoUnlockMessageTypeLTKResponse, response.data());
    };
    const Bytes key = *ownKeyOf(desk),
                honest = *plist::write(Dictionary{{idOf(desk), Dictionary{{"Modern LTK Data", key}}}});
    const Value before = syncedItemsOf(watch);
    // The content is right but the sender is not: a tablet is not the watch's phone.
    answer(tablet, honest);
    // Only a phone takes a key from a request.
    const Value beforeOnDesk = syncedItemsOf(desk);
    // The watch's own request, sent again under the tablet's id, to devices that are no phones.
    SDAutoUnlockLTKRequest planted = request;
    planted.localID = idOf(tablet.device);
    for (const TestDevice* each : {&watch, &desk})
        tablet.send(*each, SDAutoUnlockMessageTypeLTKRequest, planted.data());
    EXPECT_EQ(syncedItemsOf(desk), beforeOnDesk);
    // Nine bytes are missing at the end, so the property list inside is broken.
    answer(phone, Bytes(honest.begin(), honest.end() - 9));
    // These can be read, but their content is wrong: an entry for the watch itself, one for the
    // tablet, an array in place of the dictionary, and text in place of an entry or a key.
    for (const Value& lie :
         {Value(Dictionary{{idOf(watch), key}}), Value(Dictionary{{idOf(tablet.device), key}}), Value(Array{key}),
          Value(Dictionary{{idOf(desk), "text"}}), Value(Dictionary{{idOf(desk), Dictionary{{"LTK Data", "text"}}}})})
        answer(phone, *plist::write(lie));
    // One comparison covers the whole series, since a key stored by an earlier message would still
    // be there.
    EXPECT_EQ(syncedItemsOf(watch), before);

    TestProgram& daemon = conveydOf(watch);
    // Registered after the false answers, so `updates` holds only what the two good ones below
    // bring about.
    const Subscription observer = daemon.run([&] {
        return NotificationCenter::current()->observe(
            SDAutoUnlockVKXManagerWatchLTKsUpdatedNotification,
            [&](const Notification& note) { updates.push_back(note.userInfo); });
    });
    // A changed key is signed again.
    for (const Bytes& each : {*daemon.run([] { return SDVKXGenerateLocalLTK(2); }), key}) {
        answer(phone, *plist::write(Dictionary{{idOf(desk), Dictionary{{"Modern LTK Data", each}}}}));
        EXPECT_EQ(signedListOf(watch).get(idOf(desk), Dictionary()).at("Modern LTK Hash"), Value(sha256(each)));
    }
    // The answers carried only "Modern LTK Data", so the legacy view stays without a key.
    EXPECT_FALSE(keyIn(watch, idOf(desk), LTKView::legacy));
    // Two accepted answers give two notifications, with nothing in them but the flag.
    EXPECT_EQ(updates, std::vector(2, Dictionary{{SDAutoUnlockVKXManagerCompanionNeedsUnlock, true}}));
}

}  // namespace
