#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "platform/ether/Envelope.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "tests/auto-unlock-keys/AutoUnlockWorld.h"
#include "tests/auto-unlock-keys/ScriptedPeer.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

struct NotingClient final : SDAutoUnlockTransportClient {
    void didReceivePayload(const Bytes& payload, std::uint16_t type, const std::string& from) override {
        notes.push_back(std::to_string(type) + " " + toHex(payload) + " " + from);
    }
    void didReceiveMessageACKForIdentifier(const std::string& identifier) override { notes.push_back(identifier); }
    void didReceivePairingRequestWithSessionID(const Uuid&, const std::string& from, const Bytes&) override {
        notes.push_back("pairing " + from);
    }
    void didReceiveDisableMessage(const Bytes&, const std::string& from) override {
        notes.push_back("disable " + from);
    }
    void transportDidReceiveProxyTrigger() override { notes.push_back("trigger"); }
    void didReceiveProxyRequestWithSessionID(const Uuid&, const Bytes&) override { notes.push_back("proxy"); }
    void didReceiveWatchInfo(const Bytes&, SDAutoUnlockMessageType type) override {
        notes.push_back("info " + std::to_string(type));
    }

    Texts take() { return std::exchange(notes, {}); }

    Texts notes;
};

struct Transport : testing::Test, AutoUnlockWorld {
    Transport() {
        withTransport(watch, [&](auto& transport) { transport.setPrimaryClient(primary); });
    }

    void listen() {
        withTransport(watch, [&](auto& transport) { transport.addClient(client, session.text()); });
    }

    std::string send(SDAutoUnlockOutgoingMessage message) {
        message.type = SDAutoUnlockMessageTypePairingKeyDeviceLocked;
        return withTransport(watch, [&](auto& transport) {
            return transport
                .sendPayload(message,
                             [&](bool sent, const Error& error) { ends.push_back(sent ? "sent" : error.domain); })
                .value_or("nothing");
        });
    }

    const Uuid session = *Uuid::parse("00010203-0405-0607-0809-0A0B0C0D0E0F");
    const std::shared_ptr<NotingClient> primary = std::make_shared<NotingClient>(),
                                        client = std::make_shared<NotingClient>();
    Texts ends;
    TestDevice& watch = addUnlockDevice("Watch", "watch");
    ScriptedPeer phone{addDevice("Phone", {"phone", kim})}, desk{addDevice("Desk", {"computer", kim})};
    const std::string phoneID = idOf(phone.device), deskID = idOf(desk.device);
};

TEST_F(Transport, HandsEachTypeToItsClientAndSomeOnlyFromThePairedDevice) {
    ASSERT_FALSE(pair(phone.device, watch));
    listen();
    for (ScriptedPeer* sender : {&phone, &desk})
        for (const int type : {2, 101, 302, 303, 304, 307, 103, 40000}) sender->send(watch, type, {7}, session);
    EXPECT_THAT(primary->take(), ElementsAre("disable " + phoneID, "pairing " + phoneID, "info 302", "info 303",
                                             "proxy", "trigger", "disable " + deskID, "pairing " + deskID, "trigger"));
    EXPECT_THAT(client->take(),
                ElementsAre("103 07 " + phoneID, "40000 07 " + phoneID, "103 07 " + deskID, "40000 07 " + deskID));

    desk.send(watch, 103, {7}, Uuid());
    for (const char* envelope : {"0801", "0801120100", "ff"}) desk.sendEnvelope(watch, 307, *fromHex(envelope));
    EXPECT_TRUE(primary->notes.empty() && client->notes.empty());
}

TEST_F(Transport, DropsAPairingRequestThatIsStale) {
    const auto arrivesAfter = [&](Duration wait, const Task& meanwhile) {
        cut(watch);
        desk.send(watch, 101, {}, session);
        world.advance(wait);
        meanwhile();
        joinAll();
        return !primary->take().empty();
    };
    const Task pairAnew = [&] {
        withKeys(watch, [&](auto& keys) { keys.secrets.storeEscrowSecret(Bytes{1}, "P", deskID); });
    };
    EXPECT_TRUE(arrivesAfter(59s, [] {}));
    EXPECT_FALSE(arrivesAfter(60s, [] {}));
    EXPECT_FALSE(arrivesAfter(1s, pairAnew));
    EXPECT_TRUE(arrivesAfter(1s, [] {}));

    withKeys(watch, [&](auto& keys) { keys.secrets.deleteEscrowSecretForDeviceID(deskID); });
    watch.clock.setAhead(3600);
    pairAnew();
    watch.clock.setAhead(0);
    EXPECT_TRUE(arrivesAfter(1s, [] {})) << "or nobody could enable it again for an hour";

    for (const double ahead : {3600, -3600}) {
        watch.clock.setAhead(ahead);
        EXPECT_TRUE(arrivesAfter(59s, [] {}));
        EXPECT_FALSE(arrivesAfter(60s, [] {}));
    }
}

TEST_F(Transport, ReportsEachSendOnceAndGivesReceiptsToTheirSession) {
    EXPECT_EQ(send({.toDevice = std::string(QDNDefaultPairedDevice)}), "nothing");
    EXPECT_EQ(send({.toDevice = "nobody"}), "nothing");
    EXPECT_THAT(ends, IsEmpty());
    EXPECT_EQ(send({.payload = Bytes(ether::payloadSizeMax), .toDevice = deskID}), "nothing");
    EXPECT_THAT(std::exchange(ends, {}), ElementsAre(QDNErrorDomain));

    listen();
    send({.toDevice = deskID});
    const std::string acknowledged =
        send({.payload = Bytes{7}, .toDevice = deskID, .sessionID = session, .wantsACK = true});
    const auto messages = desk.takeMessages();
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(toHex(messages[0].envelope), "08011210" + std::string(32, '0'));
    EXPECT_EQ(toHex(messages[1].envelope), "08011210000102030405060708090a0b0c0d0e0f1a0107");
    EXPECT_THAT(client->take(), ElementsAre(acknowledged));

    cut(desk.device);
    send({.toDevice = deskID, .timeoutSeconds = 15});
    send({.toDevice = deskID, .sessionID = session, .wantsACK = true});
    world.advance(16s);
    withTransport(watch, [&](auto& transport) { transport.removeClientForIdentifier(session.text()); });
    listen();
    joinAll();
    EXPECT_THAT(ends, ElementsAre("sent", "sent", QDNSendErrorDomain, "sent"));
    EXPECT_THAT(client->take(), IsEmpty());
}

TEST_F(Transport, CarriesTheTriggerOverThePipe) {
    ASSERT_FALSE(pair(phone.device, watch));
    phone.openPipe(watch);
    for (const char* frame : {"0801", "080120b302", "2032", "ff", "080120b38204"}) phone.sendFrame(*fromHex(frame));
    EXPECT_THAT(phone.takeFrames(), ElementsAre(*fromHex("2032")));
    EXPECT_THAT(primary->take(), ElementsAre("trigger"));

    std::vector<std::int64_t> codes;
    const auto trigger = [&] {
        withTransport(watch, [&](auto& transport) {
            transport.sendPipePayload({}, SDAutoUnlockMessageTypeProxyTrigger, {}, 5.9,
                                      [&](const Error& error) { codes.push_back(error.code); });
        });
    };
    trigger();
    EXPECT_THAT(phone.takeFrames(), ElementsAre(*fromHex("080120b302")));
    cut(watch);
    trigger();
    world.advance(5s);
    EXPECT_THAT(codes, ElementsAre(0, 103));
    world.advance(60s);
    EXPECT_EQ(codes.size(), 2u);
}

struct DeviceLists : testing::Test, AutoUnlockWorld {
    AutoUnlockDirectory::Records eligible() {
        return withDirectory(desk, [](auto& directory) { return directory.autoUnlockEligibleDevices(); });
    }
    bool seenRecently() {
        return withDirectory(desk, [](auto& directory) { return directory.watches.watchSeenRecently(); });
    }

    TestDevice& desk = addUnlockDevice("Desk", "computer");
};

TEST_F(DeviceLists, AWatchIsEligibleAndAbleByItsVersion) {
    TestDevice& watch = addDevice("Watch", {"watch", kim});
    addDevice("Phone", {"phone", kim});
    withKeys(desk, [&](auto& keys) { keys.secrets.storeRangingKey(Bytes{1}, idOf(watch)); });
    const auto abilities = [&] {
        std::string text;
        for (const SFAutoUnlockDevice& record : eligible())
            text += record.modelName + (record.supportsAlwaysDirect ? " direct" : "") +
                    (record.supportsEncryption ? " encrypts" : "") +
                    (record.supportsAdvertisingUnlocked ? " advertises" : "") +
                    (record.supportsConnectionCache ? " caches" : "");
        return text;
    };
    for (const auto& [version, wanted] : {std::pair{"2.9.0", ""},
                                          {"3.0.0", "Cuffin"},
                                          {"4.0.0", "Cuffin direct encrypts"},
                                          {"5.0.0", "Cuffin direct encrypts advertises"}}) {
        watch.setFact(facts::systemVersion, version);
        EXPECT_EQ(abilities(), wanted);
    }

    withKeys(desk, [&](auto& keys) { keys.secrets.addDeviceIDMissingSessionKey(idOf(watch)); });
    desk.setPreference("AUConnectionCacheEnabled", true);
    EXPECT_EQ(abilities(), "Cuffin direct advertises");
    desk.setFact(facts::internalBuild, true);
    EXPECT_EQ(abilities(), "Cuffin direct advertises caches");

    desk.setPreference("AUShowOtherDevices", true);
    desk.setPreference("AUDeviceBlackList", Array{5, idOf(watch)});
    EXPECT_THAT(abilities(), testing::StartsWith("Pellix"));
    EXPECT_EQ(eligible().size(), 1u);
    desk.setPreference("AUDeviceBlackList", "no list");
    watch.setFact(facts::cloudPaired, false);
    EXPECT_EQ(eligible().size(), 1u);
}

TEST_F(DeviceLists, AWatchThatHasGoneIsRememberedForFourWeeks) {
    EXPECT_TRUE(eligible().empty() && !seenRecently());
    TestDevice& watch = addDevice("Watch", {"watch", kim});
    EXPECT_TRUE(!eligible().empty() && seenRecently());

    world.advance(240h);
    watch.setFact(facts::accountName, "");
    EXPECT_THAT(eligible(), IsEmpty());
    world.advance(28 * 24h - 1s);
    conveydOf(desk).restart();
    EXPECT_TRUE(eligible().empty() && seenRecently());
    world.advance(1s);
    EXPECT_FALSE(seenRecently());
}

TEST_F(DeviceLists, AWatchThatHasGoneIsForgottenAlsoAfterAClockThatRanAhead) {
    desk.clock.setAhead(1000 * Date::secondsPerDay);
    TestDevice& watch = addDevice("Watch", {"watch", kim});
    EXPECT_FALSE(eligible().empty());
    watch.setFact(facts::accountName, "");
    EXPECT_THAT(eligible(), IsEmpty());

    desk.clock.setAhead(0);
    EXPECT_FALSE(seenRecently());
}

TEST_F(DeviceLists, CloudPairingBacksOffOverARestart) {
    const auto mayRetry = [&] {
        return withDirectory(desk, [](auto& directory) {
            const CloudPairRetries& retries = directory.cloudPairRetries;
            return std::pair(retries.canRetryCloudPairingForDeviceID("W", true),
                             retries.canRetryCloudPairingForDeviceID("W", false));
        });
    };
    EXPECT_EQ(mayRetry(), std::pair(true, true));
    withDirectory(desk, [](auto& directory) { directory.cloudPairRetries.updateRetryDatesForDeviceIDs({"W"}); });
    conveydOf(desk).restart();
    EXPECT_EQ(mayRetry(), std::pair(false, false));
    world.advance(901s);
    EXPECT_EQ(mayRetry(), std::pair(true, false));
}

}  // namespace
