#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockZPLKInfo.h"
#include "platform/settings/ComputerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "tests/auto-unlock/ScriptedWatch.h"
#include "vuvidir/nearby/Connections.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr auto info = SDAutoUnlockMessageTypeZPLKInfo, request = SDAutoUnlockMessageTypeSessionKeyExchangeRequest,
               response = SDAutoUnlockMessageTypeSessionKeyExchangeResponse,
               token = SDAutoUnlockMessageTypeSessionAuthToken,
               confirmation = SDAutoUnlockMessageTypeSessionConfirmation,
               acknowledgement = SDAutoUnlockMessageTypeSessionConfirmationACK;

struct Hostile : testing::Test, UnlockHome {
    Hostile() { enableAndLock(); }

    void TearDown() override {
        lock(desk);
        EXPECT_EQ(attempt().error, Error()) << "the next attempt";
        EXPECT_THAT(leftovers(), IsEmpty());
    }

    // Also lets the computer make further attempts.
    void expectFailure(std::int64_t code) {
        EXPECT_EQ(endOfAttempt().error.code, code);
        EXPECT_EQ(desk.log->count("VKX Unlock succeeded"), unlocks);
        EXPECT_FALSE(isUnlocked(desk));
        unlock(desk);
        lock(desk);
    }

    std::vector<Bytes> framesOfAnUnlock(const std::string& sender) {
        takeFrames();
        EXPECT_EQ(attempt().error, Error());
        ++unlocks;
        lock(desk);
        std::vector<Bytes> frames;
        for (const Carried& frame : takeFrames())
            if (frame.from == sender) frames.push_back(frame.bytes);
        EXPECT_EQ(frames.size(), 3u);
        return frames;
    }

    void sendFrame(TestDevice& from, const TestDevice& to, const Bytes& frame, bool encryptedLink = false) {
        const SFBLEDevice peer{.identifier = bluetoothIDOf(to)};
        withAgent(from, [&](SDNearbyAgent& agent) {
            agent.startUnlockBLEConnectionWithDevice(peer, encryptedLink);
            agent.sendUnlockData(frame, peer, [](const Error&) {});
        });
    }

    void hangUp(TestDevice& from, const TestDevice& to) {
        withAgent(from,
                  [&](auto& agent) { agent.stopUnlockBLEConnectionWithDevice({.identifier = bluetoothIDOf(to)}); });
    }

    std::size_t keySessionCount() {
        std::size_t count = 0;
        withParts(watch, [&](Parts& parts) { count = parts.keySessions.count(); });
        return count;
    }

    int unlocks = 0;
};

// Shows that the script's steps are right, so that the failures below are the computer's doing.
TEST_F(Hostile, TheScriptUnlocksWhenItIsHonest) {
    ScriptedWatch script(*this);
    const auto play = [&](const SDAutoUnlockZPLKInfo& opening) {
        script.send(info, opening);
        script.send(token, script.token());
        script.answerRanging();
        script.startLink();
        EXPECT_TRUE(isUnlocked(desk));
    };
    script.beginAttempt();
    SDAutoUnlockZPLKInfo opening = script.info();
    opening.supportsConfirmationACK = false;
    play(opening);
    EXPECT_EQ(endOfAttempt().error, Error());

    lock(desk);
    script.beginAttempt();
    play(script.info());
    EXPECT_EQ(endOfAttempt().error.code, 136) << "no acknowledgement has come";
    EXPECT_TRUE(isUnlocked(desk));
}

TEST_F(Hostile, AnAuthorizationGivesATokenAndDoesNotUnlock) {
    beginAttempt(AttemptType::authorization);
    expectFailure(131);
    desk.setPreference("AUAllowOldWatchAuthPrompts", true);
    unlock(desk);
    lock(desk);
    beginAttempt(AttemptType::authorization);
    expectFailure(184);

    ScriptedWatch script(*this);
    script.beginAttempt(AttemptType::authorization);
    SDAutoUnlockZPLKInfo opening = script.info();
    opening.supportsConfirmationACK = false;
    script.send(info, opening);
    script.send(token, script.token());
    script.answerRanging();
    script.startLink();
    const End end = endOfAttempt();
    EXPECT_EQ(end.error, Error());
    EXPECT_EQ(end.device.hintToken.size(), 16u);
    EXPECT_FALSE(isUnlocked(desk));
}

TEST_F(Hostile, FramesOfAnEarlierAttemptAreNotTaken) {
    const std::vector<Bytes> recorded = framesOfAnUnlock("Watch");
    ScriptedWatch script(*this);
    script.beginAttempt();
    for (const Bytes& frame : recorded) script.sendBytes(frame);
    EXPECT_FALSE(script.last(response));
    expectFailure(103);

    // Even with the session key and the new identifier: the key store knows the old token.
    script.beginAttempt();
    script.send(info, script.info());
    const SDUnlockSessionAuthToken old = script.token();
    expectFailure(103);
    script.beginAttempt();
    script.send(info, script.info());
    script.token();
    script.send(token, old);
    script.answerRanging();
    script.startLink();
    expectFailure(101);
}

TEST_F(Hostile, MessagesOutOfTurnNeitherUnlockNorStopTheClock) {
    ScriptedWatch script(*this);
    const auto acknowledge = [&] { script.send(acknowledgement, SDAutoUnlockSessionConfirmationACK()); };
    script.beginAttempt();
    acknowledge();
    const SDAutoUnlockZPLKInfo opening = script.info();
    script.send(info, opening);
    acknowledge();
    const SDUnlockSessionAuthToken honest = script.token();
    script.send(token, honest);
    const Instant accepted = world.engine.now();
    desk.setFact(facts::externalDisplay, true);  // only a computer that waits for one goes on
    acknowledge();
    world.advance(5s);
    script.send(token, honest);
    SDUnlockSessionKeyExchangeRequest again;
    again.key = opening.keyData.get();
    again.usingRecord = true;
    script.send(request, again);
    expectFailure(138);
    EXPECT_EQ(world.engine.now() - accepted, 10s);

    script.beginAttempt();
    script.send(token, honest);
    expectFailure(101);

    script.beginAttempt();
    again.key = script.info().keyData.get();
    script.send(request, again);
    script.send(token, script.token());
    expectFailure(114);
}

TEST_F(Hostile, AnOpeningMustBeWhole) {
    const struct {
        const char* name;
        std::function<void(SDAutoUnlockZPLKInfo&)> spoil;
        std::int64_t code;
    } cases[] = {
        {"no address", [](auto& opening) { opening.zplkInfo = Bytes(); }, 114},
        {"a short address", [](auto& opening) { opening.zplkInfo = *fromHex("0a050102030405"); }, 114},
        {"no link information",
         [](auto& opening) {
             opening.zplkInfo = Bytes{0x0a, 0x7f};
         },
         114},
        {"an error is read first", [](auto& opening) { opening.zplkInfo = Bytes(), opening.errorCode = 199; }, 199},
        {"old", [](auto& opening) { opening.version = 2; }, 126},
        {"no step", [](auto& opening) { opening.keyData = std::nullopt; }, 103},
        {"a bad step", [](auto& opening) { opening.keyData = Bytes{1}; }, 101},
    };
    ScriptedWatch script(*this);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        script.beginAttempt();
        SDAutoUnlockZPLKInfo opening = script.info();
        each.spoil(opening);
        script.send(info, opening);
        EXPECT_TRUE(script.last(confirmation));
        expectFailure(each.code);
    }
    EXPECT_FALSE(desk.log->contains("Starting ZPLK"));
}

TEST_F(Hostile, PlainAndCutFramesAreNotTaken) {
    ScriptedWatch script(*this);
    script.beginAttempt();
    const auto sendSpoiled = [&](SDAutoUnlockMessageType type, const proto::Record& message) {
        const SDAutoUnlockSessionWrapper plain = script.plain(type, message);
        script.sendBytes(plain.data());
        const Bytes whole = script.encrypted(plain);
        for (auto end = whole.begin(); end != whole.end(); ++end) script.sendBytes({whole.begin(), end});
    };
    const SDAutoUnlockZPLKInfo opening = script.info();
    sendSpoiled(info, opening);
    EXPECT_FALSE(script.last(response));
    script.send(info, opening);
    sendSpoiled(token, script.token());
    sendSpoiled(acknowledgement, SDAutoUnlockSessionConfirmationACK());
    script.answerRanging();
    script.startLink();
    expectFailure(103);
}

TEST_F(Hostile, AFailureToDecryptOnlyEndsTheAttempt) {
    ScriptedWatch script(*this);
    SDAutoUnlockDecryptionFailed failure;
    failure.errorCode = 145;  // the code of a closed lid, which is not counted
    for (int round = 0; round < 5; ++round) {
        script.beginAttempt();
        SDAutoUnlockSessionWrapper wrapper = script.plain(SDAutoUnlockMessageTypeDecryptionFailed, failure);
        wrapper.sessionID = std::nullopt;
        script.sendBytes(wrapper.data());
        EXPECT_EQ(endOfAttempt().error, autoUnlockError(145, "Decryption failure"));
    }
    for (const Carried& frame : takeFrames())
        if (frame.from == "Desk") {
            EXPECT_EQ(frame.bytes[1], envelope::encryptedVersion);
        }
    beginAttempt();
    expectFailure(127);
}

TEST_F(Hostile, AMeasurementAfterTheDeadlineDoesNotCount) {
    ScriptedWatch script(*this);
    script.beginAttempt();
    script.send(info, script.info());
    script.send(token, script.token());
    script.startLink();

    // The watch does not take the failed confirmation, which stays on its way.
    const auto watchQueue = conveydOf(watch).program().mainQueue;
    watchQueue->suspend();
    world.advance(10100ms);
    script.answerRanging();
    world.advance(1s);
    EXPECT_THAT(heard->attempts, IsEmpty());
    watchQueue->resume();
    expectFailure(137);
}

// Two devices near the computer and near the watch take each other's Bluetooth identifiers, and pass all on.
TEST_F(Hostile, ARelayDoesNotBringTheWatchNearer) {
    struct Half {
        explicit Half(const Uuid& ownID) : connections(Program::current().mainQueue, {.ownIdentifier = ownID}) {}
        nearby::Connections connections;
    };
    std::vector<TestDevice*> posers;
    const auto pose = [&](const std::string& name, const TestDevice& as, const TestDevice& beside) -> Half& {
        TestDevice& device = *posers.emplace_back(&addDevice(name));
        device.setFact(facts::bluetoothID, bluetoothIDOf(as).text());
        setDistance(device, beside, 0.2);
        cut(device, as);
        TestProgram& program = device.client();
        return *program.keep(program.run([&] { return std::make_unique<Half>(bluetoothIDOf(as)); }));
    };
    Half &falseWatch = pose("False watch", watch, desk), &falseDesk = pose("False desk", desk, watch);
    const auto forward = [](Half& from, Half& to, Uuid peer) {
        from.connections.setFrameHandler(nearby::frameType::autoUnlock, [&to, peer](auto&, const nearby::Frame& frame) {
            to.connections.queue->async([&to, peer, frame] {
                *to.connections.addClient(peer, 1, nearby::Secrecy::plain);
                to.connections.send(peer, 1, frame);
            });
        });
    };
    forward(falseWatch, falseDesk, bluetoothIDOf(watch));
    forward(falseDesk, falseWatch, bluetoothIDOf(desk));
    cut(desk, watch, ether::ServiceID::link);
    cut(*posers[0], *posers[1]);
    setDistance(desk, watch, 8);

    for (const std::int64_t code : {130, 138}) {
        if (code == 138) cut(desk, watch, ether::ServiceID::ranging);  // out of reach altogether
        const int tokensBefore = desk.log->count("Received SDUnlockSessionAuthToken");
        beginAttempt();
        expectFailure(code);
        EXPECT_EQ(desk.log->count("Received SDUnlockSessionAuthToken"), tokensBefore + 1) << "the relay works";
    }
    falseWatch.connections.queue->program.exit(0);
    falseDesk.connections.queue->program.exit(0);
    world.advance(1s);
    setDistance(desk, watch, 1);
    cut(desk, watch);
    joinAll();
}

// The other way round: what is said to a real watch.

TEST_F(Hostile, AWatchOpensSessionsOnlyForItsComputers) {
    const Bytes recorded = framesOfAnUnlock("Desk").front();
    const auto opening =
        withKeys(watch, [&](auto& keys) { return envelope::readFromBLE(recorded, bluetoothIDOf(desk), keys)->plain; });
    const auto encryptedBy = [&](TestDevice& sender, const SDAutoUnlockSessionWrapper& wrapper) {
        return withKeys(sender, [&](auto& keys) { return envelope::encrypted(wrapper, idOf(watch), keys)->data(); });
    };
    const auto fromDesk = [&](const SDAutoUnlockSessionWrapper& wrapper) {
        sendFrame(desk, watch, encryptedBy(desk, wrapper));
    };

    sendFrame(desk, watch, opening.data());
    sendFrame(phone, watch, opening.data(), true);
    EXPECT_THAT(typesOf(takeFrames(), 400), ElementsAre(301)) << "plain over a plain link; no key for the phone";
    sendFrame(phone, watch, recorded, true);
    EXPECT_TRUE(watch.log->contains("(error code: 191)"));
    EXPECT_EQ(keySessionCount(), 0u);

    // From here on the phone has a session key too.
    for (const auto& [holder, peer] : {std::pair{&watch, &phone}, {&phone, &watch}})
        withKeys(*holder,
                 [&, peer = peer](auto& keys) { keys.secrets.storeRangingKey(SecureBytes(32, 5), idOf(*peer)); });
    SDAutoUnlockSessionWrapper spoiled = opening;
    spoiled.senderID = SDAutoUnlockDataFromUUID(*Uuid::parse(idOf(phone)));
    fromDesk(spoiled);
    spoiled = opening;
    spoiled.payload = Bytes();
    fromDesk(spoiled);
    EXPECT_THAT(typesOf(takeFrames()), ElementsAre(301, 301)) << "another sender; no address";
    EXPECT_EQ(keySessionCount(), 0u);

    // A replay gets a first step, which is of no use. Another device cannot end that session; its timer does.
    spoiled = opening;
    spoiled.sessionID = Bytes(16, 1);
    fromDesk(spoiled);
    spoiled = opening;
    spoiled.useProxy = true;
    fromDesk(spoiled);
    EXPECT_THAT(typesOf(takeFrames()), ElementsAre(301, 301, 301, 301));
    EXPECT_EQ(keySessionCount(), 1u) << "the computer's new session ends its old one";
    const Uuid session = *envelope::uuidIn(opening.sessionID);
    sendFrame(phone, watch, encryptedBy(phone, envelope::forBLE(confirmation, session, {})));
    TestDevice& tablet = add("Tablet", "tablet");
    withTransport(tablet, [&](auto& transport) {
        transport.sendPayload({{}, idOf(watch), confirmation, session}, {});
    });
    world.advance(10s);
    EXPECT_EQ(keySessionCount(), 1u);
    world.advance(5s);
    EXPECT_EQ(keySessionCount(), 0u);
    hangUp(desk, watch);
    hangUp(phone, watch);
}

// The frames are genuine, so the watch opens a session for them. But it gives no token, and believes in no unlock.
TEST_F(Hostile, AWatchTakesNoRecordedAttemptForAnUnlock) {
    const std::vector<Bytes> recorded = framesOfAnUnlock("Desk");
    for (const bool withResponse : {true, false}) {
        SCOPED_TRACE(withResponse ? "all three" : "the opening and the confirmation");
        sendFrame(desk, watch, recorded[0]);
        if (withResponse) sendFrame(desk, watch, recorded[1]);
        sendFrame(desk, watch, recorded[2]);
        world.advance(15s);
        EXPECT_EQ(keySessionCount(), 0u);
        EXPECT_EQ(watch.log->count("unlocked by Cuffin"), 1);
        for (const Carried& frame : takeFrames()) {
            EXPECT_NE(frame.type, acknowledgement);
            if (frame.type != token) continue;
            EXPECT_FALSE(proto::decodeOrEmpty<SDUnlockSessionAuthToken>(frame.wrapper.payload.value()).authToken.has());
        }
        hangUp(desk, watch);
    }
}

TEST_F(Hostile, AStrangerCannotKeepPhoneAndWatchAwake) {
    const Bytes trigger = envelope::forBLE(SDAutoUnlockMessageTypeProxyTrigger, {}, {}).data();
    const auto wakesWatch = [&](TestDevice& sender, bool encryptedLink) {
        sendFrame(sender, phone, trigger, encryptedLink);
        hangUp(sender, phone);
        return watch.log->contains("Received trigger message");
    };
    TestDevice& stranger = add("Stranger", "computer", "lee@example.com");
    EXPECT_FALSE(wakesWatch(stranger, false));

    stranger.setFact(facts::bluetoothID, bluetoothIDOf(desk).text());
    restartConveyd(stranger);
    const int framesBefore = phone.log->count("Received wrapper");
    EXPECT_FALSE(wakesWatch(stranger, false)) << "with the computer's Bluetooth identifier";
    EXPECT_GT(phone.log->count("Received wrapper"), framesBefore);
    EXPECT_FALSE(wakesWatch(stranger, true));

    cut(stranger);
    EXPECT_TRUE(wakesWatch(desk, true));
}

}  // namespace
