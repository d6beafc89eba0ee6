#include "platform/chatterbase/IMSystemMonitor.h"
#include "platform/launch/NotifyName.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/settings/LockFacts.h"
#include "tests/messaging/OnePhone.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct Listeners : OnePhone {
    static Texts keysOf(const Dictionary& dictionary) {
        Texts keys;
        for (const auto& [key, value] : dictionary) keys.push_back(key);
        return keys;
    }

    void tellReceived(const IMItem& item) {
        inDaemon([&](IMDaemon& daemon) {
            daemon.broadcasterForChatDatabaseListenersWithMessageContext().send(
                "account:chat:style:chatProperties:groupID:chatPersonCentricID:messageReceived:", "", "", 45, Value(),
                "", Value(), item);
        });
        world.settle();
    }

    std::uint64_t postsOf(const char* name) {
        return phone.run([&] { return NotifyName(name).posts(); });
    }
};

TEST_F(Listeners, TheSetUpHoldsWhatTheCapabilitiesAskFor) {
    store({.guid = "M1"});
    store({.guid = "M2"}, chatWith("+15550101", "SMS"));
    const Dictionary full = *listen(kCHBListenerCapSendMessages).setupInformation;
    EXPECT_THAT(keysOf(full),
                ElementsAre("DBModificationStamp", "chats", "serviceNames", "services", "vcCapabilities"));
    EXPECT_EQ(full.at("serviceNames"), (Array{"Quillet", "SMS", "Visavi"}));

    constexpr Capabilities bare = kCHBListenerCapOneTimeCode;
    const std::pair<ListenerSetup, Texts> cases[] = {
        {{}, {"serviceNames", "services", "vcCapabilities"}},
        {{.allowedServices = {"SMS"}, .deniedServices = {"SMS"}}, {"vcCapabilities"}},
        {{bare}, {}},
        {{bare | kCHBListenerCapChatCountsObserver}, {"lastFailedMessageDate", "unreadMessageCount"}},
        {{bare | kCHBListenerCapSendMessages | kCHBListenerCapOnDemandChatRegistry}, {}},
        {{.capabilities = bare | kCHBListenerCapSendMessages,
          .context = {{"chatContext", full.at("DBModificationStamp")}}},
         {"DBModificationStamp"}},
    };
    for (const auto& [setup, keys] : cases) EXPECT_EQ(keysOf(*listenWith(phone, setup).setupInformation), keys);

    phone.setPreference(kCHBTextAppBundleIdentifier, "listenerCapTruncatedChatRegistryCount", 1);
    EXPECT_THAT(listen(kCHBListenerCapSendMessages | kCHBListenerCapTruncatedChatRegistry)
                    .setupInformation->get("chats", Array()),
                SizeIs(1));
}

TEST_F(Listeners, ASetUpThatWouldOutgrowAFrameKeepsTheNewestChats) {
    for (int number = 1; number <= 20; ++number) {
        IMDChat chat = chatWith(std::to_string(number));
        chat.displayName.assign(1'000'000, 'x');
        store({.guid = chat.guid}, chat);
    }
    const Array chats = listen(kCHBListenerCapChats).setupInformation.value_or(Dictionary()).get("chats", Array());
    ASSERT_EQ(chats.size(), 16u);
    EXPECT_EQ(chats.back().as<Dictionary>()->at("identifier"), "5");
    EXPECT_EQ(logged("has room for only 16 of 20"), 1);
}

TEST_F(Listeners, ASetUpAlwaysFitsHoweverMuchTheAccountsCarry) {
    constexpr int accounts = 20;
    TestListener& manager = listen(kCHBListenerCapAccounts | kCHBListenerCapManageStatus);
    for (int number = 1; number <= accounts; ++number)
        manager.request("addAccount:defaults:service:", {std::to_string(number), Dictionary{{"a", 1}}, "Quillet"});
    manager.request("changeMyStatus:forAccount:", {std::string(1'000'000, 'x'), Value()});
    store({.guid = "M"});

    const Dictionary information = listen(kCHBListenerCapChats).setupInformation.value_or(Dictionary());
    EXPECT_THAT(information.get("chats", Array()), SizeIs(1));
    const Array services = information.get("services", Array());
    ASSERT_THAT(services, SizeIs(3));
    EXPECT_GE(services[0].as<Dictionary>()->get("accountInfo", Array()).size(), std::size_t{accounts});
}

TEST_F(Listeners, ThereAre196Requests) {
    EXPECT_EQ(inDaemon([](IMDaemon& daemon) { return daemon.dispatcher().rows().size(); }), 196u);
}

TEST_F(Listeners, BroadcastersChooseByCapabilityNameAndService) {
    TestListener& both = listen(kCHBListenerCapChats | kCHBListenerCapDatabaseUpdateObserver, "both");
    TestListener& noSMS =
        listenWith(phone, {.capabilities = kCHBListenerCapAccounts, .deniedServices = {"SMS"}}, "noSMS");
    const std::tuple<std::function<Broadcaster(IMDaemon&)>, std::size_t, std::size_t> cases[] = {
        {[](IMDaemon& daemon) { return daemon.broadcasterForChatDatabaseListenersWithMessageContext(); }, 1, 0},
        {[](IMDaemon& daemon) { return daemon.broadcasterForService(""); }, 1, 1},
        {[](IMDaemon& daemon) { return daemon.broadcasterForService("SMS"); }, 1, 0},
        {[](IMDaemon& daemon) { return daemon.broadcasterWithID("noSMS"); }, 0, 1},
        {[](IMDaemon& daemon) {
             return daemon.broadcasterForListenersWithCapabilities(kCHBListenerCapAccounts, "SMS", {});
         },
         0, 0},
    };
    for (const auto& each : cases) {
        inDaemon([&](IMDaemon& daemon) { std::get<0>(each)(daemon).send("databaseUpdated"); });
        EXPECT_THAT(both.take("databaseUpdated"), SizeIs(std::get<1>(each)));
        EXPECT_THAT(noSMS.take("databaseUpdated"), SizeIs(std::get<2>(each)));
    }
}

TEST_F(Listeners, AnIncomingMessageWakesTheAppWhichEndsWhenItIsQuiet) {
    tellReceived({.guid = "own", .flags = messageFlag::fromMe});
    tellReceived({.guid = "typing", .flags = messageFlag::typing});
    EXPECT_EQ(logged("Refusing/Dumping invocation"), 2);
    EXPECT_EQ(appOf(phone).starts(), 0);

    tellReceived({.guid = "first", .handle = "bob@example.com", .text = "a\033[2Jb"});
    world.advance(9s);
    tellReceived({.guid = "second"});
    const std::vector<Dictionary> shown = screenOf(phone).notifications();
    ASSERT_THAT(shown, SizeIs(2));
    const Dictionary& first = shown[shown[0].at("identifier") == "first" ? 0 : 1];
    EXPECT_EQ(first.at("title"), "bob@example.com");
    EXPECT_EQ(first.at("body"), "a [2Jb");
    world.advance(9s);
    EXPECT_TRUE(appOf(phone).running());
    world.advance(2s);
    EXPECT_EQ(appOf(phone).exitStatuses(), std::vector{0});

    tellReceived({.guid = "third"});
    EXPECT_THAT(screenOf(phone).notifications(), SizeIs(3));
}

TEST_F(Listeners, NoAppIsWokenBeforeTheFirstUnlock) {
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    tellReceived({.guid = "early"});
    EXPECT_EQ(logged("We are under first lock"), 1);
    EXPECT_EQ(appOf(phone).starts(), 0);
    phone.setFact(facts::lockState, facts::bagUnlocked);
    tellReceived({.guid = "late"});
    EXPECT_THAT(screenOf(phone).notifications(), SizeIs(1));
}

TEST_F(Listeners, AOneTimeCodeIsToldUntilItIsConsumedWhichReadsItsMessage) {
    store({.guid = "M"});
    TestListener& client = listen(kCHBListenerCapOneTimeCode);
    const Dictionary code{{"guid", "M"}, {"code", "1234"}};
    for (int time = 0; time < 2; ++time) client.request("simulateOneTimeCodeArriving:", {code});
    client.take("oneTimeCodesDidChange:");
    client.request("requestOneTimeCodeStatus");
    client.request("consumeCodeWithMessageGUID:", {"M"});
    EXPECT_EQ(client.take("oneTimeCodesDidChange:"), (std::vector{Array(1, Array(1, code)), Array(1, Array())}));
    EXPECT_EQ(inDaemon([](IMDaemon& daemon) { return *daemon.hub.store.messages.unreadCount(); }), 0);
}

TEST_F(Listeners, AQueueIsBoundedAndWaitsUntilItIsAskedFor) {
    inDaemon([](IMDaemon& daemon) {
        for (int number = 1; number <= 1002; ++number) {
            EXPECT_EQ(daemon.shouldQueueBroadcasterInvocationsForCapability(kCHBListenerCapChats), number <= 15);
            daemon.broadcasterForChatListenersWithMessageContext().send("leftChat:", std::to_string(number));
        }
        daemon.emptyBroadcasterInvocationQueue(IMDaemon::Deliver::yes, kCHBListenerCapChats);
        EXPECT_TRUE(daemon.broadcasterForListenersWithCapabilities(kCHBListenerCapVelmarLegacyVC));
        EXPECT_FALSE(
            daemon.broadcasterForListenersWithCapabilities(kCHBListenerCapVelmarLegacyVC | kCHBListenerCapChats));
    });
    EXPECT_EQ(logged("dropping the oldest"), 2);

    TestListener& app = listen(kCHBListenerCapChats);
    app.request("setListenerCapabilities:", {kCHBListenerCapChats});
    EXPECT_THAT(app.take("setupComplete:info:"), IsEmpty());
    EXPECT_THAT(app.take("leftChat:"), IsEmpty());
    app.request("setListenerCapabilities:", {kCHBListenerCapChats | kCHBListenerCapAccounts});
    EXPECT_THAT(app.take("setupComplete:info:"), SizeIs(1));
    const std::vector<Array> waited = app.take("leftChat:");
    ASSERT_THAT(waited, SizeIs(1000));
    EXPECT_EQ(waited.front(), Array{"3"});
    app.request("requestPendingMessages");
    EXPECT_THAT(app.take("leftChat:"), IsEmpty());
}

TEST_F(Listeners, WhatStrangersSendToACallAppThatNeverComesFillsNoMemory) {
    inDaemon([](IMDaemon& daemon) {
        for (int number = 1; number <= 40; ++number)
            daemon.broadcasterForAVConferenceListenersWithMessageContext().send(
                "account:conference:receivedUpdateFrom:data:", "", std::to_string(number), "", Bytes(1'000'000));
    });
    TestListener& callApp = listen(kCHBListenerCapVelmarVC, kCHBVCAppBundleIdentifier);
    callApp.request("requestPendingVCInvites");
    const std::vector<Array> waited = callApp.take("receivedUpdateFrom:data:");
    ASSERT_THAT(waited, SizeIs(16));
    EXPECT_EQ(waited.back()[1], "40");
}

TEST_F(Listeners, AnInvitationLaunchesTheCallAppAndWaitsForIt) {
    constexpr const char* launch = "kCHBVCAppBundleIdentifierLaunchNotification";
    inDaemon([](IMDaemon& daemon) {
        daemon.broadcasterForAVConferenceListenersWithMessageContext().send(
            "account:conference:receivedInvitationFrom:properties:", "", "", "bob", Value());
    });
    EXPECT_EQ(postsOf(launch), 1u);

    TestListener& callApp = listen(kCHBListenerCapVelmarVC, kCHBVCAppBundleIdentifier);
    phone.post("com.velmar.private.telephony.visavi_launchnotification");
    phone.post("com.velmar.private.telephony.visavi_audio_launchnotification");
    EXPECT_EQ(postsOf(launch), 1u);
    EXPECT_EQ(postsOf("kCHBACAppBundleIdentifierLaunchNotification"), 1u);

    callApp.heard.clear();
    callApp.request("requestPendingVCInvites");
    ASSERT_THAT(callApp.heard, SizeIs(2));
    EXPECT_EQ(callApp.heard[0].second[2], "bob");
    EXPECT_EQ(callApp.heard[1].first, "pendingVCRequestComplete");

    phone.run([] { NotifyName("kCallvaneAVCallStateChanged").setState(1); });
    inDaemon([](IMDaemon& daemon) { daemon.listeners.removeListener(kCHBVCAppBundleIdentifier); });
    world.settle();
    EXPECT_EQ(postsOf("kCallvaneAVCallStateChanged"), 1u);
    EXPECT_EQ(phone.run([] { return NotifyName("kCallvaneAVCallStateChanged").state(); }), 0u);
}

TEST_F(Listeners, AnInvitationAndItsEndWaitForTheCallAppAlsoBeforeTheFirstUnlock) {
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    inDaemon([](IMDaemon& daemon) {
        const Broadcaster told = daemon.broadcasterForAVConferenceListenersWithMessageContext();
        told.send("account:conference:receivedInvitationFrom:properties:", "", "", "bob", Value());
        told.send("account:conference:receivedCancelInvitationFrom:properties:", "", "", "bob", Value());
    });
    EXPECT_EQ(postsOf("kCHBVCAppBundleIdentifierLaunchNotification"), 1u);
    TestListener& callApp = listen(kCHBListenerCapVelmarVC, kCHBVCAppBundleIdentifier);
    callApp.request("requestPendingVCInvites");
    EXPECT_THAT(callApp.take("InvitationFrom:properties:"), SizeIs(2));
}

TEST_F(Listeners, CallCapabilitiesCombineTheAppsAndTheSettings) {
    using namespace callCapability;
    TestListener &observer = listen(0), &video = listen(kCHBListenerCapVelmarVC),
                 &audio = listen(kCHBListenerCapVelmarAC);
    const auto told = [](TestListener& listener) { return listener.take("vcCapabilitiesChanged:").back()[0]; };

    video.request("setVCCapabilities:", {available | camera});
    EXPECT_EQ(told(observer), available | camera);
    audio.request("setVCCapabilities:", {microphone | conferenceActive});
    EXPECT_EQ(told(observer), camera | microphone | conferenceActive);
    EXPECT_EQ(told(video), camera | conferenceActive);
    world.advance(5s);
    EXPECT_EQ(logged("Adding wifi assertion"), 1);

    observer.request("setValue:ofPersistentProperty:", {1, kCHBDaemonPropertyBlockCameraAvailability});
    EXPECT_EQ(told(video), conferenceActive);
    observer.request("setValue:ofPersistentProperty:", {true, kCHBDaemonPropertySoftwareCameraEnabled});
    EXPECT_EQ(told(video), camera | conferenceActive);

    audio.leave();
    EXPECT_EQ(told(observer), available | camera);
    world.advance(1s);
    EXPECT_EQ(logged("Removing wifi assertion"), 1);
}

TEST_F(Listeners, AVolatilePropertyLivesUntilTheLastWhoSetItHasGone) {
    constexpr const char* name = kCHBDaemonPropertyDisableIdleTimer;
    TestListener &observer = listen(0), &first = listen(0), &second = listen(0);
    first.request("setValue:ofProperty:", {1, name});
    second.request("setValue:ofProperty:", {1, name});
    first.leave();
    EXPECT_THAT(observer.take("property:changedTo:from:"), ElementsAre(Array{name, 1, {}}));
    EXPECT_TRUE(inDaemon([](IMDaemon&) { return IMSystemMonitor::sharedInstance().overrideAndDisableIdleTimer; }));
    second.leave();
    EXPECT_THAT(observer.take("property:changedTo:from:"), ElementsAre(Array{name, {}, 1}));
}

TEST_F(Listeners, APersistentPropertyIsToldOnlyWhenItChangesAndIsKept) {
    TestListener& client = listen(0);
    client.request("setValue:ofPersistentProperty:", {5u, "five"});
    parleyd.restart();
    world.advance(2s);
    for (const Value& value : {Value(5u), Value(Array{Value()}), Value(std::string(2 << 20, 'x')), Value()})
        client.request("setValue:ofPersistentProperty:", {value, "five"});
    EXPECT_THAT(client.take("persistentProperty:changedTo:from:"),
                ElementsAre(Array{"five", 5u, {}}, Array{"five", {}, 5}));
}

TEST_F(Listeners, WhoStaysSuspendedIsDisconnectedButForTheMessagesApp) {
    const auto suspend = [&](const std::string& identifier, int process) {
        EXPECT_TRUE(
            screenOf(phone).perform([&](auto& home, auto done) { home.suspendProgram(identifier, process, done); }));
    };
    TestListener &staying = listenWith(phone, {.bundleID = "com.example.staying"}, "staying"),
                 &resumed = listenWith(phone, {.bundleID = "com.example.resumed"}, "resumed");
    tellReceived({.guid = "wakes the app"});
    suspend("com.example.staying", staying.program.peer().process);
    suspend("com.example.resumed", resumed.program.peer().process);
    suspend(kCHBTextAppBundleIdentifier, 0);
    world.advance(4s);
    phone.run(
        [] { PLSLaunchApplicationWithIdentifier("com.example.resumed", LaunchInto::foreground, [](const Error&) {}); });
    world.settle();
    EXPECT_EQ(logged("Removing listener ID"), 0);

    world.advance(1s);
    EXPECT_EQ(logged("Disconnecting suspended object"), 1);
    EXPECT_GE(logged("Removing listener ID: staying"), 1);
    EXPECT_EQ(logged("Removing listener ID: resumed"), 0);
    EXPECT_EQ(logged("was suspended, but isn't anymore"), 1);
    EXPECT_EQ(logged("Textery got suspended. Not disconnecting it"), 1);
}

}  // namespace
