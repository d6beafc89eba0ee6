#include "keystore-client/RemoteSessions.h"

#include <gtest/gtest.h>

#include "VCMLib/VCMLib.h"
#include "keystore-client/KeyBags.h"
#include "platform/crypto/Ciphers.h"
#include "platform/keystore/CredentialContexts.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/SigningKey.h"
#include "platform/keystore/SoftServices.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"

using namespace vkx;
using namespace vkx::session;

namespace {

constexpr std::string_view passcode = "1234";

// A device whose daemon has the soft services, and the long-term keys that it holds.
struct Side {
    Side(Engine& engine, std::uint64_t seed) : device(engine, folder.path(), seed) { restartDaemon(); }

    void restartDaemon() {
        daemon.emplace(device, "daemon");
        daemon->mainQueue->sync(registerSoftKeyServices);
    }
    void reboot() {
        setLockState(facts::bagLocked);
        remove_all(device.runFolder());
        restartDaemon();
    }

    template <class Function, class... Arguments>
    auto call(Function function, Arguments&&... arguments) {
        return daemon->mainQueue->syncValue([&] { return function(arguments...); });
    }

    void makeKey() { ASSERT_EQ(call(vkx_create_signing_key, bag, 9, &local), status::success); }
    void trust(const Side& peer) {
        ASSERT_EQ(call(vkx_sign_signing_key, bag, 10, local, 11, peer.local, &remote), status::success);
    }
    Status open(std::uint32_t flags, ByteView secret = {}) {
        return call(vkx_remote_session, bag, flags, local, remote, secret, &handle);
    }
    Status step(SecureBytes& message) { return call(vkx_remote_session_step, handle, SecureBytes(message), &message); }
    SecureBytes token() {
        SecureBytes token;
        EXPECT_EQ(call(vkx_remote_session_token, handle, &token), status::success);
        return token;
    }
    vkx_peer_state peerState() {
        vkx_peer_state state;
        EXPECT_EQ(call(vkx_remote_peer_get_state, bag, remote, &state), status::success);
        return state;
    }

    void setLockState(std::int64_t state) { ASSERT_TRUE(Facts(device).set(facts::lockState, state)); }
    bool locked() const { return Facts(device).get(facts::lockState) == facts::bagLocked; }

    const TemporaryFolder folder;
    Device device;
    std::optional<Program> daemon;
    KeyBagHandle bag = deviceKeyBag;
    SecureBytes local, remote;
    SessionHandle handle = -1;
};

struct RemoteSessions : testing::Test {
    RemoteSessions() {
        for (Side* side : {&phone, &watch})
            EXPECT_TRUE(setDevicePasscode(side->device, passcode, passcodeRoundsForTests));
        phone.makeKey();
        watch.makeKey();
        phone.trust(watch);
        watch.trust(phone);
    }

    // Answers the first status that is not success.
    Status exchange(Kind kind, ByteView phoneSecret = {}, ByteView watchSecret = {}) {
        if (const Status failure = phone.open(kind | originator, phoneSecret)) return failure;
        if (const Status failure = watch.open(kind, watchSecret)) return failure;
        SecureBytes message;
        for (Side* side : {&phone, &watch, &phone, &watch}) {
            if (const Status failure = side->step(message)) return failure;
        }
        EXPECT_TRUE(message.empty());
        return status::success;
    }

    // Leaves the watch locked.
    void enableUnlock() {
        ASSERT_TRUE(setDevicePasscode(watch.device, passcode, passcodeRoundsForTests));
        ASSERT_EQ(exchange(createEscrow), status::success);
        ASSERT_EQ(phone.call(vkx_remote_peer_confirm, phone.handle, &secret), status::success);
        ASSERT_EQ(watch.call(vkx_remote_peer_setup, watch.handle, asBytes(passcode), nullptr), status::success);
        ASSERT_EQ(watch.call(vkx_lock_bag, userKeyBag), status::success);
    }
    void confirm() { EXPECT_EQ(phone.call(vkx_remote_peer_confirm, phone.handle, nullptr), status::success); }

    VirtualEngine engine;
    Side phone{engine, 1}, watch{engine, 2};
    SecureBytes secret;
};

TEST_F(RemoteSessions, EscrowCreationNeedsThePasscodeAndGivesBothOneToken) {
    ASSERT_EQ(phone.open(createEscrow | originator), status::success);
    ASSERT_EQ(watch.open(createEscrow), status::success);
    SecureBytes message;
    ASSERT_EQ(phone.step(message), status::success);
    EXPECT_EQ(message.size(), 32u);
    ASSERT_EQ(watch.step(message), status::success);
    EXPECT_EQ(message.size(), 96u);
    const SecureBytes token = watch.token();
    EXPECT_EQ(watch.call(vkx_remote_peer_setup, watch.handle, asBytes(passcode), nullptr), status::failed);
    ASSERT_EQ(phone.step(message), status::success);
    EXPECT_EQ(phone.token(), token);
    ASSERT_EQ(phone.call(vkx_remote_peer_confirm, phone.handle, &secret), status::success);
    EXPECT_EQ(secret.size(), 32u);
    EXPECT_EQ(asText(message).find(asText(secret)), std::string::npos);
    ASSERT_EQ(watch.step(message), status::success);

    EXPECT_EQ(watch.call(vkx_remote_peer_setup, watch.handle, ByteView{}, nullptr), status::notAuthenticated);
    ASSERT_TRUE(setDevicePasscode(watch.device, passcode, passcodeRoundsForTests));
    EXPECT_EQ(watch.call(vkx_remote_peer_setup, watch.handle, asBytes("4321"), nullptr), status::notAuthenticated);
    EXPECT_EQ(watch.peerState(), (vkx_peer_state{5, 0, 1}));
    EXPECT_EQ(watch.call(vkx_remote_peer_setup, watch.handle, asBytes(passcode), nullptr), status::success);
    EXPECT_EQ(watch.peerState(), (vkx_peer_state{5, 0, 0}));
}

TEST_F(RemoteSessions, TheSecretUnlocksAndThenEachTokenOnce) {
    enableUnlock();
    EXPECT_EQ(phone.open(unlockWithToken | originator), status::notFound);
    EXPECT_EQ(watch.open(unlockWithToken), status::recordUnavailable);
    EXPECT_EQ(exchange(unlockWithSecret, Bytes(32)), status::notAuthenticated);
    EXPECT_EQ(exchange(stash, secret), status::success);
    std::uint32_t word = 0;
    EXPECT_EQ(watch.call(vkx_get_lock_state, deviceKeyBag, &word), status::success);
    EXPECT_EQ(word, lockStateLocked | lockStateBeenUnlocked);

    for (const Kind kind : {unlockWithSecret, unlockWithToken}) {
        ASSERT_TRUE(DeviceLock(watch.device).lock());
        ASSERT_EQ(exchange(kind, kind == unlockWithSecret ? secret : ByteView{}), status::success);
        EXPECT_FALSE(watch.locked());
        EXPECT_FALSE(Facts(watch.device).get(facts::uiLocked));
        EXPECT_EQ(watch.peerState(), (vkx_peer_state{0, 0, 0}));
        confirm();
    }
    ASSERT_EQ(exchange(unlockWithToken), status::success);  // not confirmed: the phone keeps the used token
    watch.setLockState(facts::bagLocked);
    EXPECT_EQ(exchange(unlockWithToken), status::notAuthenticated);
    EXPECT_TRUE(watch.locked());
    EXPECT_EQ(watch.peerState(), (vkx_peer_state{5, 0, 0}));
}

TEST_F(RemoteSessions, ARecordOutlivesRestartsButWaitsForTheUser) {
    EXPECT_EQ(watch.open(unlockWithSecret), status::notFound);
    enableUnlock();
    const Task setbacks[] = {[&] { watch.reboot(); },
                             [&] { watch.call(vkx_remote_peer_drop, deviceKeyBag, ByteView{}); }};
    for (const Task& setback : setbacks) {
        setback();
        EXPECT_EQ(watch.open(unlockWithSecret), status::recordUnavailable);
        EXPECT_EQ(watch.peerState(), (vkx_peer_state{1, 1, 0}));
        watch.setLockState(facts::bagUnlocked);
        watch.setLockState(facts::bagLocked);
        EXPECT_EQ(exchange(unlockWithSecret, secret), status::success);
        watch.setLockState(facts::bagLocked);
    }

    watch.setLockState(facts::bagLocking);
    EXPECT_EQ(watch.open(unlockWithSecret), status::notReady);
    watch.setLockState(facts::bagLocked);
    EXPECT_EQ(watch.open(resetEscrow | originator), status::notPrivileged);
    EXPECT_EQ(watch.open(resetEscrow), status::success);
    EXPECT_EQ(watch.open(unlockWithSecret), status::notFound);
}

TEST_F(RemoteSessions, EnablingAgainEndsTheOldTokens) {
    enableUnlock();
    ASSERT_EQ(exchange(unlockWithSecret, secret), status::success);
    confirm();
    enableUnlock();
    EXPECT_EQ(phone.open(unlockWithToken | originator), status::notFound);
    EXPECT_EQ(watch.open(unlockWithToken), status::recordUnavailable);
}

TEST_F(RemoteSessions, RecordsThatAreDroppedDuringAnExchangeNoLongerUnlock) {
    enableUnlock();
    ASSERT_EQ(phone.open(unlockWithSecret | originator, secret), status::success);
    ASSERT_EQ(watch.open(unlockWithSecret), status::success);
    SecureBytes message;
    for (Side* side : {&phone, &watch, &phone}) ASSERT_EQ(side->step(message), status::success);
    ASSERT_EQ(watch.call(vkx_remote_peer_drop, deviceKeyBag, ByteView{}), status::success);
    EXPECT_EQ(watch.step(message), status::recordUnavailable);
    EXPECT_TRUE(watch.locked());
}

TEST_F(RemoteSessions, OnlyAnUnlockedOriginatorProvesItself) {
    enableUnlock();
    ASSERT_EQ(exchange(unlockWithSecret, secret), status::success);
    confirm();
    ASSERT_EQ(phone.open(unlockWithToken | originator), status::success);
    ASSERT_EQ(watch.open(unlockWithToken), status::success);
    SecureBytes message;
    phone.step(message);
    watch.step(message);

    const auto assertion = DeviceLock(phone.device).holdUnlocked();
    ASSERT_EQ(phone.call(vkx_lock_bag, deviceKeyBag), status::success);
    EXPECT_TRUE(phone.locked());
    EXPECT_TRUE(Facts(phone.device).get(facts::uiLocked));
    EXPECT_EQ(phone.step(message), status::recordUnavailable);
    for (const Kind kind : {unlockWithToken, unlockWithSecret, stash, authorization})
        EXPECT_EQ(phone.open(kind | originator, secret), status::recordUnavailable) << kind;

    ASSERT_TRUE(setDevicePasscode(phone.device, ""));
    EXPECT_EQ(phone.open(unlockWithSecret | originator, secret), status::notPermitted);
}

TEST_F(RemoteSessions, ARecordOutlivesAChangedPasscodeButNotARemovedOne) {
    enableUnlock();
    ASSERT_TRUE(setDevicePasscode(watch.device, "9999", passcodeRoundsForTests));
    EXPECT_TRUE(watch.locked());
    EXPECT_EQ(exchange(unlockWithSecret, secret), status::success);

    ASSERT_TRUE(setDevicePasscode(watch.device, ""));
    EXPECT_EQ(Facts(watch.device).get(facts::lockState), facts::bagDisabled);
    for (const Kind kind : {unlockWithToken, unlockWithSecret, stash, authorization})
        EXPECT_EQ(watch.open(kind), status::recordUnavailable) << kind;
    EXPECT_EQ(watch.open(createEscrow), status::notPermitted);
    EXPECT_EQ(watch.peerState(), (vkx_peer_state{4, 1, 0}));

    ASSERT_TRUE(setDevicePasscode(watch.device, passcode, passcodeRoundsForTests));
    EXPECT_EQ(Facts(watch.device).get(facts::lockState), facts::bagUnlocked);
    EXPECT_EQ(watch.open(unlockWithToken), status::notFound);
    ASSERT_TRUE(setDevicePasscode(watch.device, ""));
    EXPECT_EQ(watch.open(unlockWithSecret), status::notFound);
}

TEST_F(RemoteSessions, KeysBelongToTheirBag) {
    Uuid before, after;
    phone.call(vkx_get_bag_uuid, deviceKeyBag, &before);
    phone.restartDaemon();
    phone.call(vkx_get_bag_uuid, userKeyBag, &after);
    EXPECT_EQ(before, after);
    EXPECT_NE(before, Uuid{});
    EXPECT_EQ(phone.call(vkx_validate_local_key, deviceKeyBag, 9, phone.local), status::success);
    EXPECT_EQ(phone.call(vkx_validate_local_key, deviceKeyBag, 9, watch.local), status::keyUnknown);

    const SecureBytes signedOnce = phone.remote;
    phone.trust(watch);
    EXPECT_EQ(phone.remote, signedOnce);
    phone.remote = watch.local;  // not countersigned
    EXPECT_EQ(phone.open(createEscrow | originator), status::keyUnknown);
    phone.local[30] ^= 1;
    EXPECT_EQ(phone.open(createEscrow | originator), status::keyDamaged);
}

TEST_F(RemoteSessions, AChangedKeyFailsOnThePhone) {
    watch.makeKey();
    watch.trust(phone);
    ASSERT_EQ(phone.open(createEscrow | originator), status::success);
    ASSERT_EQ(watch.open(createEscrow), status::success);
    SecureBytes message;
    ASSERT_EQ(phone.step(message), status::success);
    ASSERT_EQ(watch.step(message), status::success);
    EXPECT_EQ(phone.step(message), status::badSignature);
    EXPECT_EQ(phone.call(vkx_remote_peer_confirm, phone.handle, &secret), status::failed);
    EXPECT_EQ(phone.call(vkx_remote_session_token, phone.handle, &secret), status::failed);
}

TEST_F(RemoteSessions, NeitherAReplayNorAProofOfAnotherKindUnlocks) {
    enableUnlock();
    ASSERT_EQ(phone.open(stash | originator, secret), status::success);
    ASSERT_EQ(watch.open(unlockWithSecret), status::success);
    SecureBytes greeting, message;
    phone.step(greeting);
    watch.step(message = greeting);
    ASSERT_EQ(phone.step(message), status::success);
    SecureBytes proof = message;
    EXPECT_EQ(watch.step(message), status::badSignature);
    EXPECT_TRUE(watch.locked());

    ASSERT_EQ(watch.open(stash), status::success);
    ASSERT_EQ(watch.step(greeting), status::success);
    EXPECT_EQ(watch.step(proof), status::badSignature);
}

// The keys of an exchange travel openly, so anybody can seal a message for it. Only the phone can sign one.
TEST_F(RemoteSessions, AStrangersMessageIsRefusedWhateverItsLength) {
    enableUnlock();
    const SecureBytes strangersKey(ciphers::keySize, 1), greeting = ciphers::agreementPublicKey(strangersKey);
    const auto longTermKey = [](const Side& side) { return secureCopy(SigningKey::parse(side.local)->publicKey()); };
    for (const std::size_t length : {0, 10, 64, 96}) {
        ASSERT_EQ(watch.open(unlockWithSecret), status::success);
        SecureBytes message = greeting;
        ASSERT_EQ(watch.step(message), status::success);
        const ByteView watchsKey = ByteView(message).first(ciphers::keySize);
        const SecureBytes transcript = joined({longTermKey(phone), greeting, longTermKey(watch), watchsKey});
        const SecureBytes shared = *ciphers::agree(strangersKey, watchsKey);
        message = ciphers::sealOnce(ciphers::deriveKey(shared, "vkx proof", transcript), Bytes(length));
        EXPECT_EQ(watch.step(message), status::badSignature) << length;
    }
    EXPECT_TRUE(watch.locked());
}

TEST_F(RemoteSessions, TheTableIsBoundedAndNoHandleComesTwice) {
    SecureBytes message;
    EXPECT_EQ(phone.step(message), status::badArgument);  // on -1
    for (int count = 1; count <= 32; ++count) {
        ASSERT_EQ(phone.open(createEscrow | originator), status::success);
        EXPECT_EQ(phone.handle, count);
    }
    EXPECT_EQ(phone.open(createEscrow | originator), status::noMemory);
    for (const SessionHandle other : {0, 31, 99}) EXPECT_EQ(phone.call(vkx_reset_session, other), status::success);
    EXPECT_EQ(phone.step(message), status::success);

    EXPECT_EQ(phone.call(vkx_remote_session_reset_all), status::success);
    EXPECT_EQ(phone.step(message), status::badArgument);
    ASSERT_EQ(phone.open(createEscrow | originator), status::success);
    EXPECT_EQ(phone.handle, 33);
}

TEST_F(RemoteSessions, TwoBagsOfOneProgramHoldASessionUntilOneIsUnloaded) {
    watch.daemon->mainQueue->sync([&] {
        KeyBagHandle bag = 0;
        SecureBytes key, signedKey, signedLocal, message;
        SessionHandle a = 0, b = 0;
        ASSERT_EQ(vkx_create_bag(asBytes(passcode), 0, &bag), status::success);
        vkx_create_signing_key(bag, 9, &key);
        vkx_sign_signing_key(userKeyBag, 11, watch.local, 9, key, &signedKey);
        vkx_sign_signing_key(bag, 9, key, 11, watch.local, &signedLocal);
        ASSERT_EQ(vkx_remote_session(userKeyBag, createEscrow | originator, watch.local, signedKey, {}, &a), 0);
        ASSERT_EQ(vkx_remote_session(bag, createEscrow, key, signedLocal, {}, &b), 0);
        for (const SessionHandle side : {a, b, a, b}) {
            ASSERT_EQ(vkx_remote_session_step(side, SecureBytes(message), &message), status::success);
        }
        EXPECT_EQ(vkx_remote_peer_setup(b, asBytes(passcode), nullptr), status::success);

        KeyBagHandle later = 0;
        ASSERT_EQ(vkx_create_bag({}, 0, &later), status::success);
        EXPECT_EQ(vkx_unload_bag(bag), status::success);
        EXPECT_EQ(vkx_unload_bag(bag), status::badArgument);
        EXPECT_EQ(vkx_unload_bag(userKeyBag), status::notPermitted);
        EXPECT_EQ(vkx_remote_session_token(b, &message), status::badArgument);
        EXPECT_EQ(vkx_remote_session_token(a, &message), status::success);
        EXPECT_EQ(vkx_create_signing_key(later, 9, &key), status::success);
    });
}

TEST_F(RemoteSessions, AnAuthorizationPutsItsCredentialIntoTheContext) {
    enableUnlock();
    VCMContextRef context;
    ASSERT_EQ(watch.call(VCMContextCreate, &context), kVCMErrorSuccess);
    Bytes form;
    watch.daemon->mainQueue->sync(
        [&] { VCMContextGetExternalForm(context.get(), [&](ByteView bytes) { append(form, bytes); }); });
    const auto contains = [&] {
        return watch.call(VCMContextContainsCredentialTypeEx, context.get(), kVCMCredentialTypeKinvaleUnlock,
                          kVCMScopeAny);
    };
    EXPECT_EQ(exchange(authorization, secret, Bytes(16)), status::badArgument);
    EXPECT_EQ(exchange(authorization, Bytes(32), form), status::notAuthenticated);
    EXPECT_EQ(contains(), kVCMErrorNotFound);
    EXPECT_EQ(exchange(authorization, secret, form), status::success);
    EXPECT_EQ(contains(), kVCMErrorSuccess);
    EXPECT_TRUE(watch.locked());

    watch.restartDaemon();
    context = watch.call(VCMContextCreateWithExternalForm, form);
    EXPECT_EQ(contains(), kVCMErrorSuccess);
    EXPECT_EQ(watch.call(VCMContextDelete, context, VCMDestroy::yes), kVCMErrorSuccess);
    EXPECT_FALSE(watch.call(VCMContextCreateWithExternalForm, form));
}

TEST(SoftKeyServices, OneContextTooManyEndsTheOldest) {
    VirtualEngine engine;
    Side side(engine, 1);
    std::vector<VCMContextRef> contexts(CredentialContexts::countMax + 1);
    for (VCMContextRef& context : contexts) ASSERT_EQ(side.call(VCMContextCreate, &context), kVCMErrorSuccess);
    const auto isThere = [&](const VCMContextRef& context) {
        return side.call(VCMContextCreateWithExternalForm, context->handle) != nullptr;
    };
    EXPECT_FALSE(isThere(contexts[0]));
    EXPECT_TRUE(isThere(contexts[1]) && isThere(contexts.back()));
}

TEST(SoftKeyServices, RegisteringThemWritesNothing) {
    VirtualEngine engine;
    const Side side(engine, 1);
    EXPECT_TRUE(is_empty(side.folder.path()));
}

}  // namespace
