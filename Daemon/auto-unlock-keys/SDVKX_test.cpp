#include "Daemon/auto-unlock-keys/VKXSession.h"

#include <gtest/gtest.h>

#include "keystore-client/RemoteSessions.h"
#include "platform/keystore/RecordingService.h"

namespace {

namespace status = vkx::status;

struct KeyStoreCalls : testing::Test, drivex::RecordingProgram {
    KeyStoreCalls() {
        addService(vkx::serviceName);
        run([] { SDVKXKeybagUUID(); });  // opens the connection
        service->seen.clear();
    }

    const Bytes key{1};
    const SDVKXKeys keys{key, key};
};

TEST_F(KeyStoreCalls, EachStatusMeansWhatItShould) {
    struct Case {
        vkx::Status status;
        bool confirms, disables, hasRecord;
        std::int64_t finalizes;
    };
    const Case cases[] = {
        {status::success, true, true, true, 0},         {status::failed, false, false, false, 172},
        {status::notFound, false, true, false, 172},    {status::notAuthenticated, false, false, false, 147},
        {status::keyUnknown, false, false, false, 172}, {status::recordUnavailable, false, false, true, 172},
        {status::notReady, false, false, true, 172},
    };
    service->scalar = 7;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.status);
        service->result = c.status;
        run([&] {
            EXPECT_EQ(SDVKXConfirmSession(7), c.confirms);
            EXPECT_EQ(SDVKXDisablePairing(keys), c.disables);
            EXPECT_EQ(SDVKXCreateAuthSession(keys, {}, SDVKXProbe::yes).recordExists(), c.hasRecord);
            EXPECT_EQ(SDVKXAuthSession(keys, {}).vkxSessionID(), c.status ? -1 : 7);
            EXPECT_EQ(SDVKXFinalizeEscrowPairing(7, key, auto_unlock_log), c.finalizes);
        });
    }
}

TEST_F(KeyStoreCalls, AFullTableIsClearedOnlyOnce) {
    service->result = status::noMemory;
    run([&] { EXPECT_FALSE(SDVKXPairingSession(keys, true).sessionIsValid()); });
    std::vector<std::uint32_t> selectors;
    for (const auto& call : service->seen) selectors.push_back(call.selector);
    EXPECT_EQ(selectors, (std::vector<std::uint32_t>{44, 64, 44}));
}

TEST(PeerStates, FollowFromTokenAndRecords) {
    const std::pair<vkx_peer_state, std::string_view> cases[] = {
        {{0, 0, 0}, "SDVKXPeerStateTokenAvailable"},   {{2, 0, 0}, "SDVKXPeerStateOnlyEscrowAvailable"},
        {{0, 1, 0}, "SDVKXPeerStateUnknown"},          {{1, 1, 0}, "SDVKXPeerStateNoPasscodeUnlockWithinWindow"},
        {{4, 1, 0}, "SDVKXPeerStatePasscodeDisabled"}, {{5, 1, 0}, "SDVKXPeerStateNotAvailable"},
        {{0, 0, 1}, "SDVKXPeerStateNotSetUp"},
    };
    for (const auto& [state, name] : cases) EXPECT_EQ(SDVKXPeerStateToString(SDVKXPeerStateForState(state)), name);
}

}  // namespace
