// Nothing in the daemon starts an offer. Here the test does.

#include <gmock/gmock.h>

#include "Daemon/auto-unlock/SuggestionRecords.h"
#include "Daemon/metrics/AutoUnlockRecords.h"
#include "Daemon/metrics/MetricIdentifiers.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "tests/auto-unlock/UnlockHome.h"

namespace {

struct Suggestions : testing::Test, UnlockHome {
    void withSuggestions(const TestDevice& device, const std::function<void(SDAutoUnlockSuggestionManager&)>& action) {
        withParts(device, [&](Parts& parts) { action(*parts.suggestionManager); });
    }

    // An empty name means that nothing is suggested.
    std::string suggestedName() {
        std::string name;
        withSuggestions(desk,
                        [&](auto& manager) { name = manager.suggestedPeer().value_or(SFAutoUnlockDevice()).name; });
        return name;
    }
};

TEST_F(Suggestions, FindsAWatchThatWasAskedToAdvertise) {
    const auto scan = [&] {
        withSuggestions(desk, [&](auto& manager) { manager.startScanningForQDNDeviceIDs({idOf(watch)}); });
    };
    // The request travels as a message, and the watch's log shows that it arrived before the scan
    // begins.
    withSuggestions(desk, [&](auto& manager) { manager.sendStartAdvertisingToDeviceID(idOf(watch)); });
    EXPECT_TRUE(watch.log->contains("Received SDAutoUnlockMessageTypeStartAdvertising"));
    withSuggestions(watch, [](auto& manager) { manager.updateSuggestionService(); });
    scan();
    world.advance(20s);
    // Renewed after 20 seconds, so the watch is still advertising when the second scan starts.
    withSuggestions(watch, [](auto& manager) { manager.updateSuggestionService(); });
    world.advance(11s);
    EXPECT_EQ(suggestedName(), "") << "it does not say that it is unlocked";
    // The 31 seconds that have passed are enough for a fruitless scan to end by itself.
    EXPECT_EQ(ether.scannerCount(), 0u);

    // With this system version the watch is suggested without saying that it is unlocked.
    watch.setFact(facts::systemVersion, "4.0.0");
    scan();
    // Nothing is suggested at 2.9 seconds and the watch is at 3.1, so the scan waits about 3
    // seconds before it settles on a device.
    world.advance(2900ms);
    EXPECT_EQ(suggestedName(), "");
    world.advance(200ms);
    EXPECT_EQ(suggestedName(), "Watch");

    EXPECT_THAT(stateOf(watch), testing::HasSubstr("Unlock flags: 0x10"));
    // The last renewal was 11 + 2.9 + 0.2 = 14.1 seconds ago when the flag was still up, and is
    // 30.1 seconds ago now.
    world.advance(16s);
    EXPECT_THAT(stateOf(watch), testing::HasSubstr("Unlock flags: 0x00"));
}

TEST_F(Suggestions, EnablingNotesThatItWasOfferedAndEndsTheOffers) {
    desk.setFact(facts::internalBuild, true);
    withSuggestions(desk, [&](auto& manager) {
        EXPECT_TRUE(manager.shouldSendRequestsForDeviceID(idOf(watch)));
        manager.suggestedDeviceID.set(idOf(watch), 60s);
        // This one lapses during the 2 seconds below while the 60-second one lives on, which is
        // why the record says yes to upsell and no to setupRetry.
        manager.setupRetryDeviceID.set(idOf(watch), 1s);
    });
    world.advance(2s);
    enableAndLock();
    const auto records = RecordedMetrics(desk.folder).records<QMTSharingAutoUnlockSetup>(metricID::autoUnlockSetup);
    EXPECT_EQ(records.at(0).at("upsell"), Value(true));
    EXPECT_EQ(records.at(0).at("setupRetry"), Value(false));

    // The watch has now really unlocked the desk, so unlocking the screen gives no reason to offer
    // setup again.
    ASSERT_FALSE(attempt().error);
    withSuggestions(desk, [&](auto& manager) {
        EXPECT_FALSE(manager.shouldSendRequestsForDeviceID(idOf(watch)));
        EXPECT_TRUE(featureSuggestedForDeviceID(idOf(watch)));
        manager.screenLockUnlocked();
        EXPECT_FALSE(manager.setupRetryDevice());
    });
    // The preference overrides that, and the retry is offered for a watch that already works.
    desk.setPreference("AUAlwaysShowSetupRetry", true);
    withSuggestions(desk, [](auto& manager) {
        manager.screenLockUnlocked();
        EXPECT_EQ(manager.setupRetryDevice().value().name, "Watch");
    });
}

}  // namespace
