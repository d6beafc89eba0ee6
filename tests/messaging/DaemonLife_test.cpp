#include <csignal>

#include "platform/chatterbase/DaemonFacts.h"
#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Signals.h"
#include "tests/messaging/OnePhone.h"

namespace {

struct DaemonLife : OnePhone {
    std::uint64_t alivePosts() {
        return phone.run([] { return NotifyName(kCHBDaemonLaunchedDistNotification).posts(); });
    }
    std::uint64_t runningState() {
        return phone.run([] { return NotifyName(daemonRunningNotifyName).state(); });
    }
};

TEST_F(DaemonLife, ClientsWaitForALateDeviceAndThenAllLoadsInOrder) {
    EXPECT_EQ(parleyd.starts(), 0);
    phone.setFact(facts::deviceReady, false);
    const TestListener& client = listen(0);
    for (const int warnings : {1, 2, 3}) {
        EXPECT_EQ(logged("Device is not yet ready, we'll wait for it to come alive"), warnings);
        world.advance(14s);
        EXPECT_EQ(logged("Device is not yet ready"), warnings);
        EXPECT_FALSE(client.setupInformation);
        EXPECT_EQ(runningState(), 0u);
        if (warnings < 3) world.advance(1s);
    }
    phone.setFact(facts::deviceReady, true);
    world.settle();
    EXPECT_TRUE(client.setupInformation);
    EXPECT_EQ(runningState(), 1u);
    EXPECT_EQ(alivePosts(), 1u);

    const std::string log = phone.log->text();
    std::size_t place = 0;
    for (const char* line :
         {"Load complete, bringing up services", "Found service at path", "Loading accounts",
          "Loading parental controls", "Loading chat registry", "Loading transfers", "Kicking off auto reconnect",
          "Setup complete", "Opening up the grant port", "Now accepting grants, setup complete"})
        ASSERT_NE(place = log.find(line, place), log.npos) << line;
}

TEST_F(DaemonLife, LoadsOnceHoweverOftenTheCapabilitiesChange) {
    phone.setFact(facts::deviceReady, false);
    parleyd.start();
    phone.setFact(facts::deviceReady, true);
    inDaemon([](IMDaemon& daemon) {
        daemon._deviceCapabilitiesChanged();
        daemon._deviceCapabilitiesChanged();
    });
    world.settle();
    EXPECT_EQ(alivePosts(), 1u);
    world.advance(1min);
    EXPECT_EQ(logged("Loading accounts"), 1);
    EXPECT_EQ(alivePosts(), 1u);

    inDaemon([](IMDaemon& daemon) { daemon.hub.inconsistencyHandler(); });
    EXPECT_EQ(alivePosts(), 2u);
}

TEST_F(DaemonLife, OnlyAnEndWithoutListenersIsAnnouncedAsOne) {
    const auto posted = std::make_shared<Texts>();
    TestListener& client = listen(0);
    inDaemon([&](IMDaemon&) {
        for (const char* name : {IMDaemonShutdownNotification, IMDaemonWillShutdownNotification})
            parleyd.keep(NotificationCenter::current()->observe(
                name, [posted](const Notification& each) { posted->push_back(each.name); }));
    });
    parleyd.signal(SIGHUP);
    EXPECT_TRUE(parleyd.running());
    client.leave();
    parleyd.signal(SIGQUIT);
    EXPECT_EQ(parleyd.exitStatuses(), std::vector{0});
    EXPECT_EQ(*posted,
              (Texts{IMDaemonShutdownNotification, IMDaemonShutdownNotification, IMDaemonWillShutdownNotification}));
}

TEST_F(DaemonLife, GoesWithTheDeviceAndTakesItsFirstStepsOnce) {
    listen(0);
    phone.stop();
    EXPECT_EQ(logged("System shutting down, going away"), 1);
    EXPECT_EQ(parleyd.exitStatuses(), std::vector{0});

    phone.reboot();
    inDaemon([](IMDaemon& daemon) { daemon.systemDidFinishMigration(); });
    EXPECT_EQ(logged("System finished migration"), 1);
    EXPECT_EQ(logged("Disabling Snapfind"), 1);
    EXPECT_EQ(logged("preview transcoding quality"), 1);

    parleyd.program().mainQueue->async([] { IMDaemon::sharedDaemon()._importFinished(); });
    world.settle();
    EXPECT_EQ(parleyd.exitStatuses(), (std::vector{0, 0}));
    EXPECT_EQ(runningState(), 1u);
}

TEST_F(DaemonLife, DumpsItsStateWithoutAddresses) {
    store({.guid = "M"});
    listen(kCHBListenerCapVelmarVC, "caller");
    phone.log->clear();
    parleyd.signal(dumpSignal());
    for (const char* line : {"===== Service Information ============================================",
                             "               Internal Name: Quillet", "                Is Active: YES",
                             " Chat: <private>", "Listener ID: caller", "VC Capabilities:"})
        EXPECT_GE(logged(line), 1) << line;
    EXPECT_EQ(logged("example.com"), 0);
}

TEST_F(DaemonLife, AnAccountThatWasSwitchedOffAutomaticallyComesBack) {
    inDaemon([](IMDaemon& daemon) {
        daemon.hub.accounts.deactivateAccounts({"Quillet/ann@example.com", "SMS/+15550100"});
        daemon.hub.accounts.accountForAccountID("Quillet/ann@example.com")->setWasDisabledAutomatically(true);
        EXPECT_TRUE(daemon.parentalControls().disableService(""));
        EXPECT_FALSE(daemon.parentalControls().disableService("Quillet"));
        NotificationCenter::current()->post("VisaviDeviceCapabilityChangedNotification");
    });
    inDaemon([](IMDaemon& daemon) {
        EXPECT_TRUE(daemon.hub.accounts.sessionForAccount("Quillet/ann@example.com"));
        EXPECT_FALSE(daemon.hub.accounts.sessionForAccount("SMS/+15550100"));
    });
}

TEST_F(DaemonLife, AccountsThatCouldNotBeReadAreNotOverwrittenOnceTheyAreBack) {
    const auto deactivate = [&](const char* account) {
        inDaemon([=](IMDaemon& daemon) { daemon.hub.accounts.deactivateAccounts({account}); });
    };
    deactivate("Quillet/ann@example.com");
    const Path file = phone.device.libraryFolder() / "Preferences/com.velmar.chatter.accounts.plist";
    const Bytes stored = *readFile(file);
    *replaceFile(file, asBytes("damaged"));
    parleyd.restart();
    world.settle();
    *replaceFile(file, stored);
    deactivate("SMS/+15550100");
    EXPECT_EQ(*readFile(file), stored);
}

}  // namespace
