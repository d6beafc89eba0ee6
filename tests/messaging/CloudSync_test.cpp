#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "platform/chatterbase/DaemonFacts.h"
#include "platform/jobs/Jobs.h"
#include "platform/power/PowerFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "tests/messaging/OnePhone.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct CloudSync : OnePhone {
    void fail(const char* step) {
        phone.setFact(facts::nimbaseAnswers, Dictionary{{"fail", Array{step}}, {"storageNeeded", 500}});
    }
    bool isOn() { return phone.run(nimbaseSyncingEnabled); }
    Value preference(std::string_view key) { return Defaults(IMNimbaseDefinesDomain, phone.device).value(key); }
    std::optional<double> intervalOf(const std::string& activity) {
        return inDaemon([&](IMDaemon&) {
            return jobs::find("com.velmar.messages." + activity).value_or(jobs::Job()).intervalSeconds;
        });
    }

    static constexpr const char* switched = "didAttemptToSetEnabledTo:result:";
    TestListener& settings =
        listen(kCHBListenerCapAccounts | kCHBListenerCapMessageHistory | kCHBListenerCapFileTransfers);
};

TEST_F(CloudSync, IsSwitchedOnUnlessTheExitRecordIsInTheWay) {
    struct Case {
        bool hasExitRecord;
        const char* failing;
        bool works;
    };
    for (const Case& each : {Case{false, "", true},
                             {false, "fetchExitRecord", false},
                             {true, "deleteExitRecord", false},
                             {true, "", true}}) {
        SCOPED_TRACE(each.failing);
        fail(each.failing);
        if (each.hasExitRecord) settings.request("writeExitRecord");
        phone.log->clear();
        settings.request("setNimbaseEnabled:", {true});
        EXPECT_EQ(isOn(), each.works);
        EXPECT_EQ(logged("fileBugWithSubType"), each.works ? 0 : 1);
        EXPECT_EQ(preference("ExitRecordDate").isNull(), each.works || !each.hasExitRecord);
        EXPECT_EQ(preference(IMNimbaseStartingEnabledSettingChange), 0);
        EXPECT_EQ(settings.take("updateNimbaseStateWithDictionary:").back()[0].as<Dictionary>()->at("starting"), false);
        settings.request("setNimbaseEnabled:", {false});
        EXPECT_THAT(settings.take(switched), ElementsAre(Array{true, each.works}, Array{false, true}));
    }
}

TEST_F(CloudSync, ALateAnswerDoesNotSwitchItOnAgain) {
    settings.request("writeExitRecord");
    inDaemon([](IMDaemon& daemon) {
        const IMMessageContext context{daemon.listeners.begin()->localObject};
        for (const bool enabled : {true, false}) daemon.dispatcher().serve({"setNimbaseEnabled:", {enabled}}, context);
    });
    EXPECT_THAT(settings.take(switched), ElementsAre(Array{false, true}, Array{true, false}));
    EXPECT_FALSE(isOn());
    EXPECT_FALSE(preference("ExitRecordDate").isNull());
}

TEST_F(CloudSync, AsksForStorageOnlyWithoutABackup) {
    const auto check = [&](const char* failing) {
        fail(failing);
        settings.request("performAdditionalStorageRequiredCheck");
        return settings.take("forAccountId:error:").at(0);
    };
    EXPECT_EQ(check("firstSync"), (Array{true, 0u, {}, {}}));
    settings.request("setNimbaseEnabled:", {true});
    settings.request("toggleNimbrelBackupsIfNeeded");
    EXPECT_THAT(settings.take("didAttemptToDisableNimbrelBackups:error:"), ElementsAre(Array{0, {}}));
    EXPECT_EQ(check(""), (Array{true, 500u, "ann@example.com", {}}));
    EXPECT_EQ(check("quota")[0], false);
    EXPECT_EQ(unarchive<Error>(check("firstSync")[3])->text, "Is first sync check failed");
}

TEST_F(CloudSync, APeriodicSyncAsksForTheRampStateUnlessItIsAllowed) {
    settings.request("initiatePeriodicSync");
    EXPECT_EQ(logged("Cached Feature allowed"), 1);
    fail("ramp");
    settings.request("fetchLatestRampState");
    EXPECT_EQ(
        settings.take("didFetchRampState:").at(0)[0].as<Dictionary>()->at("IMNimbaseRampStateFetchHadServerError"),
        true);
    settings.request("initiatePeriodicSync");
    EXPECT_EQ(logged("Not ramped in"), 1);
    EXPECT_EQ(logged("beginFullSyncPeriodic"), 2);

    settings.request("printCachedSalt");
    EXPECT_EQ(logged(*preference("DeDupeSalt").as<std::string>()), 0);
}

TEST_F(CloudSync, ActivitiesFollowTheBagAndTheInstallAtEachLaunch) {
    settings.leave();
    const auto intervals = [&] {
        parleyd.restart();
        std::vector<double> seconds;
        for (const char* name : {"chatSyncing", "messageSyncing", "attachmentFileSizeUpdate", "nimbaseMetricsLogging",
                                 "nimbaseLogDumping"})
            seconds.push_back(intervalOf(name).value_or(0));
        return seconds;
    };
    EXPECT_THAT(intervals(), ElementsAre(14400, 86400, 86400, 86400, 0));
    phone.setFact(facts::serverBags, Dictionary{{"0", Dictionary{{"quillet-chat-sync-interval", 600}}}});
    phone.setFact(facts::internalBuild, true);
    phone.setPreference(messagingDaemonIdentifier, "RunningInAutomation", true);
    phone.setPreference(IMNimbaseDefinesDomain, "disableCoreBrennickSync", true);
    EXPECT_THAT(intervals(), ElementsAre(600, 0, 86400, 600, 3600));
    phone.setFact(facts::accountName, {});
    EXPECT_THAT(intervals(), testing::Each(0));
}

TEST_F(CloudSync, ActivitiesRunAgainAndAgainAlsoOverRestarts) {
    phone.setFact(facts::externalPower, true);
    world.advance(3h);
    parleyd.restart();
    world.advance(1h + 1min);
    EXPECT_EQ(logged("Ignoring activity request to sync chats"), 1);

    settings.request("setNimbaseEnabled:", {true});
    world.advance(20h);
    EXPECT_EQ(logged("beginChatSyncPeriodic:YES"), 5);
    EXPECT_EQ(logged("beginFullSyncPeriodic:YES"), 1);
    EXPECT_EQ(logged("updateAttachmentFileSizesWithActivity"), 1);
    EXPECT_EQ(logged("Set log Nimbase metrics activity YES"), 1);
}

TEST_F(CloudSync, PurgedAttachmentsAreFetchedUntilNothingMoves) {
    const Path back = world.folder() / "back.jpg";
    *replaceFile(back, toBytes("picture"));
    inDaemon([&](IMDaemon& daemon) {
        for (const auto& [guid, path] : {std::pair("back", back), std::pair("gone", back / "nowhere")})
            *daemon.hub.store.attachments.storeAttachment(
                {.guid = guid, .path = path, .cloudState = IMFileTransfer::CloudState::purged});
    });
    store({.guid = "M", .fileTransferGUIDs = {"back", "gone"}});
    const Array ids{"bob@example.com"}, services{"Quillet"};
    const auto count = [&] {
        return settings
            .request("loadUncachedAttachmentCountForIDs:style:onServices:chatID:queryID:", {ids, 45, services, {}, {}})
            .results;
    };
    const auto batchesOfADownload = [&](TestListener& caller, const Array& named) {
        caller.request("downloadPurgedAttachmentsForIDs:style:onServices:chatID:", {named, 45, services, {}});
        EXPECT_THAT(settings.take("finishedDownloadingPurgedAssetsForChatIDs:"), SizeIs(named.size()));
        return settings.take("completedTransferGUIDs:");
    };

    EXPECT_EQ(count(), Array{0u});
    settings.request("setNimbaseEnabled:", {true});
    EXPECT_EQ(count(), Array{2u});
    const std::vector<Array> batches = batchesOfADownload(settings, ids);
    ASSERT_THAT(batches, SizeIs(6));
    EXPECT_EQ(batches[0], (Array{ids, Array{"back"}}));
    EXPECT_EQ(count(), Array{1u});
    settings.request("loadIsDownloadingPurgedAttachmentsForIDs:style:onServices:chatID:queryID:",
                     {ids, 45, services, {}, {}});
    EXPECT_EQ(settings.take("isDownloadingQuery:chatID:services:finishedWithResult:").at(0)[3], false);

    phone.setFact(facts::serverBags,
                  Dictionary{{"1", Dictionary{{"nimbase-client-download-purged-attachments-max-retry-count", 2}}}});
    EXPECT_THAT(batchesOfADownload(settings, ids), SizeIs(2));
    EXPECT_THAT(batchesOfADownload(listen(0), ids), SizeIs(1));
    EXPECT_THAT(batchesOfADownload(settings, {}), IsEmpty());
}

}  // namespace
