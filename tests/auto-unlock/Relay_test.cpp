// No lock asks a phone to relay, and no phone opens a session for one. Here the test does both.

#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/nearby/LinkNotifications.h"
#include "tests/auto-unlock/UnlockHome.h"

namespace {

using testing::ElementsAre;

// Holds the desk's end of a relayed attempt and notes each end it reports. The frame handler in
// Relay hands frames to the session for as long as the pointer is set.
struct RelayedLock final : SDAutoUnlockSessionDelegate {
    void sessionDidCompleteWithError(Session&, const Error& error) override {
        ends.push_back(error);
        // The pointer is emptied before invalidate(), so a frame that comes later finds no
        // session. The temporary keeps the object alive until the call returns.
        std::exchange(session, nullptr)->invalidate();
    }

    std::shared_ptr<SDAutoUnlockLockSession> session;
    std::vector<std::uint32_t> typesHeard;
    std::vector<Error> ends;
};

// Enabling comes first, because the watch needs its keys for the desk before it can prepare a
// first step for it. The preference is set before the caches are reloaded, and the cached step is
// then taken without a test for absence.
struct Relay : testing::Test, UnlockHome {
    Relay() {
        enableAndLock();
        watch.setPreference("AUCachedVKXSessionsEnabled", true);
        withKeys(watch, [&](auto& keys) {
            keys.sessions.reloadVKXCaches();
            firstStep = *keys.sessions.vkxCacheForDeviceID(idOf(desk))->escrowFirstStepData();
        });
        // The phone opens a key session just for frames that ask for a proxy, and lets others
        // pass.
        onFrames(phone, [](Parts& parts, const UnlockFrame& frame) {
            if (frame.wrapper.useProxy) parts.keySessions.createKeySessionWithBLEDevice(frame);
        });
        onFrames(desk, [this](Parts&, const UnlockFrame& frame) {
            // The type is noted before the session is looked at, so a frame that arrives after the
            // end is still counted.
            relayed.typesHeard.push_back(frame.wrapper.messageType);
            if (relayed.session) relayed.session->handleMessageWithWrapper(frame.wrapper);
        });
    }

    // The subscription is kept in the device's own Parts, which the handler refers to, and the
    // handler runs on the context's queue like the rest of the session code.
    void onFrames(const TestDevice& device, std::function<void(Parts&, const UnlockFrame&)> handler) {
        withParts(device, [handler](Parts& parts) {
            const auto received = [handler, &parts](const Notification& notification) {
                const auto wrapper = proto::decodeOrEmpty<SDAutoUnlockSessionWrapper>(
                    notification.userInfo.get(SDNearbyAgentNotificationInfoKeyBLEData, Bytes()));
                // Both the device and the session ID are dereferenced, so a frame given to a
                // handler must carry both.
                handler(parts, {*bleDeviceIn(notification, SDNearbyAgentNotificationInfoKeyBLEDevice),
                                *envelope::uuidIn(wrapper.sessionID), wrapper});
            };
            parts.subscriptions.push_back(NotificationCenter::current()->observeOn(
                parts.context->queue, SDNearbyAgentNotificationUnlockBLEDataReceived, received));
        });
    }

    // The device named here is a mixture: the unique ID is the watch's, whose keys count, but the
    // Bluetooth ID is the phone's, so the frames go there.
    void openThroughPhone(AttemptType type = AttemptType::unlock) {
        withParts(desk, [&](Parts& parts) {
            relayed.session = std::make_shared<SDAutoUnlockLockSession>(
                SDAutoUnlockPairingSession::Basics{parts.context, relayed, sessionID},
                SFAutoUnlockDevice{.uniqueID = idOf(watch), .bluetoothID = bluetoothIDOf(phone)},
                SDAutoUnlockLockSession::Attempt{.type = type, .useProxy = true});
            // The session is stored before it starts, because an end reported from within start()
            // would go through that pointer.
            relayed.session->start();
        });
    }

    // The watch's session is found by the ID the desk chose, so this works once the relay has
    // reached the watch and until that session is gone.
    void onWatchsSession(const std::function<void(SDAutoUnlockKeySession&)>& action) {
        withParts(watch, [&](Parts& parts) { action(*parts.keySessions.sessionWithID(sessionID)); });
    }

    const Uuid sessionID{{7}};
    Bytes firstStep;
    RelayedLock relayed;
};

TEST_F(Relay, CarriesAWholeAttempt) {
    openThroughPhone();
    onWatchsSession([&](auto& session) { session.sendZPLKInfoWithKeyData(firstStep); });

    // A single end holding an empty error means one success and no second report.
    EXPECT_THAT(relayed.ends, ElementsAre(Error()));
    EXPECT_TRUE(isUnlocked(desk));
    EXPECT_THAT(relayed.typesHeard, ElementsAre(301, 9, 11));
    // The bound of 400 lets the relay's types 304 to 306 through.
    EXPECT_THAT(typesOf(takeMessages(), 400), ElementsAre(304, 305, 305, 305, 305, 305, 306));
    EXPECT_THAT(leftovers(), testing::IsEmpty());
}

TEST_F(Relay, AnswersFromWhatTheWatchHasPreparedOnce) {
    SDAutoUnlockWatchInfo info;
    withParts(watch, [&](Parts& parts) {
        parts.ownInfo.storeWatchZPLKInfoCache();
        info.zplkInfo = parts.ownInfo.watchZPLKInfoCache()->data();
        info.cachedKeyExchangeData = parts.context->keys->sessions.serializedExchangeRequests();
        parts.context->transport->sendPayload(
            {info.data(), std::string(QDNDefaultPairedDevice), SDAutoUnlockMessageTypeWatchInfo}, {});
    });
    // Drops the watch's own info message, so that front() below is the first one sent for the
    // attempt.
    takeMessages();
    openThroughPhone();

    EXPECT_THAT(relayed.typesHeard, ElementsAre(301, 7));
    // The relayed message is a wrapper inside the payload of another, hence the second decoding.
    const auto forwarded =
        proto::decodeOrEmpty<SDAutoUnlockSessionWrapper>(takeMessages().front().wrapper.payload.value());
    EXPECT_EQ(forwarded.zplkCacheID, proto::decodeOrEmpty<SDAutoUnlockZPLKInfoCache>(info.zplkInfo.value()).cacheID);
    EXPECT_TRUE(forwarded.vkxSessionID.has());
    // Both stores are empty after one answer, so a second attempt could not be given the same
    // prepared data.
    withParts(phone, [](Parts& parts) {
        EXPECT_FALSE(parts.pairedWatch.caches->companionZPLKInfoCache);
        EXPECT_TRUE(parts.pairedWatch.caches->cachedKeyExchangeRequests.empty());
    });
    EXPECT_THAT(leftovers(), testing::IsEmpty());
}

TEST_F(Relay, HoldsTheTokenBackForTheUsersAnswer) {
    openThroughPhone(AttemptType::authorization);
    onWatchsSession([&](auto& session) { session.sendKeyExchangeRequestWithData(firstStep); });
    EXPECT_THAT(relayed.typesHeard, ElementsAre(7));

    // Only the paired phone speaks for the lock.
    withTransport(desk, [&](auto& transport) {
        // A confirmation with an empty payload, sent straight from the desk to the watch, and then
        // a completion sent to the phone. Neither may end the attempt.
        const Bytes failure = envelope::forBLE(SDAutoUnlockMessageTypeSessionConfirmation, sessionID, {}).data();
        transport.sendPayload({failure, idOf(watch), SDAutoUnlockMessageTypeProxyMessage, sessionID}, {});
        transport.sendPayload({{}, idOf(phone), SDAutoUnlockMessageTypeProxyComplete, sessionID}, {});
    });
    world.settle();
    // Finding the session here shows that it outlived both messages; the one end below then comes
    // from the user's refusal.
    onWatchsSession([](auto& session) { session.setUnlockAllowed(false, 0); });
    EXPECT_THAT(relayed.ends, ElementsAre(autoUnlockError(179, "User denied authorization request")));
}

}  // namespace
