#include "Daemon/paired-unlock/AutoUnlockProvider.h"
#include "platform/kondu/Connection.h"
#include "platform/qdn/QDNDevice.h"
#include "platform/settings/DeviceFacts.h"
#include "tests/unlock/PairedDevices.h"
#include "tools/cli/ScriptedTerminal.h"
#include "tools/unlock/AutoCommands.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFCompanionProtocols.h"

namespace {

using Texts = std::vector<std::string>;
using Manager = std::shared_ptr<SFUnlockProtocol>;

const SFAutoUnlockDevice kims{.uniqueID = "kim"}, anns{.uniqueID = "ann"};

std::string textOf(const Error& error) { return error ? error.domain + " " + std::to_string(error.code) : "ok"; }

struct FakeAutoUnlock final : AutoUnlockProvider {
    void addObserver(const std::shared_ptr<Observer>& added) override { observer = added; }
    void removeObserver(const std::shared_ptr<Observer>&) override { observer.reset(); }

    void repairCloudPairing() override { calls.push_back("repair"); }
    void eligibleDevicesRequestFromBundleID(std::string bundleID, SFUnlockProtocol::DevicesReply reply) override {
        calls.push_back("eligible for " + bundleID);
        reply({watch}, {});
    }
    void enableAutoUnlockWithDevice(SFAutoUnlockDevice device, SecureBytes passcode) override {
        calls.push_back("enable " + device.uniqueID + " with " + std::string(asText(passcode)));
    }
    void cancelEnablingAutoUnlockForDevice(SFAutoUnlockDevice device) override {
        calls.push_back("cancel " + device.uniqueID);
    }
    void cancelEnablingAllDevices() override { calls.push_back("cancel all"); }
    void disableAutoUnlockForDevice(SFAutoUnlockDevice device, SFUnlockProtocol::FlagReply reply) override {
        calls.push_back("disable " + device.uniqueID);
        reply(disables, {});
    }
    void attemptAutoUnlockForType(std::int64_t type) override { calls.push_back("attempt " + std::to_string(type)); }
    void cancelAutoUnlock() override { calls.push_back("cancel attempt"); }
    void autoUnlockStateWithCompletionHandler(SFUnlockProtocol::AutoUnlockStateReply reply) override {
        reply(SFAutoUnlockState::notInProgress, {});
    }
    void authPromptInfoWithCompletionHandler(SFUnlockProtocol::PromptInfoReply reply) override { reply({}, {}); }

    Texts calls;
    std::weak_ptr<Observer> observer;
    SFAutoUnlockDevice watch = kims;
    bool disables = true;
};

struct NotingClient final : SFUnlockClientProtocol {
    void keyDeviceLocked(SFAutoUnlockDevice device) override { heard.push_back("locked " + device.uniqueID); }
    void enabledDevice(SFAutoUnlockDevice device) override { heard.push_back("enabled " + device.uniqueID); }
    void failedToEnableDevice(SFAutoUnlockDevice, Error error) override { heard.push_back("enable: " + textOf(error)); }
    void beganAttemptWithDevice(SFAutoUnlockDevice device) override { heard.push_back("began " + device.uniqueID); }
    void completedUnlockWithDevice(SFAutoUnlockDevice device) override { heard.push_back("by " + device.uniqueID); }
    void failedUnlockWithError(Error error) override { heard.push_back("attempt: " + textOf(error)); }

    Texts heard;
};

struct UnlockEndpoint : PairedDevices {
    UnlockEndpoint() {
        enable();
        phone.daemon.run([&] { Program::current().publish<AutoUnlockProvider>(autoUnlock); });
    }

    auto noting(std::string name) {
        return
            [app = app, name](const auto&, const Error& error) { app->heard.push_back(name + ": " + textOf(error)); };
    }

    void sendAllRequests(SFUnlockProtocol& manager) {
        const std::string device(QDNDefaultPairedDevice);
        const SecureBytes passcode = secureCopy(asBytes("1234"));
        manager.repairCloudPairing();
        manager.eligibleAutoUnlockDevicesWithCompletionHandler(noting("eligible"));
        manager.enableAutoUnlockWithDevice(kims, passcode, app);
        manager.cancelEnablingAutoUnlockForDevice(kims);
        manager.disableAutoUnlockForDevice(kims, noting("disable"));
        manager.attemptAutoUnlockWithClientProxy(app);
        manager.cancelAutoUnlock();
        manager.autoUnlockStateWithCompletionHandler(noting("state"));
        manager.authPromptInfoWithCompletionHandler(noting("prompt"));
        manager.enableUnlockWithDevice(device, true, passcode, noting("paired enable"));
        manager.unlockEnabledWithDevice(device, noting("paired enabled"));
        manager.unlockStateForDevice(device, noting("paired state"));
        manager.establishStashBagWithCompletionHandler(noting("paired stash"));
        manager.disableUnlockWithDevice(device, noting("paired disable"));
    }

    // On one connection of that program. Nothing for each one that is refused.
    std::vector<Manager>& createManagers(TestProgram& program, int count,
                                         const std::function<void(SFUnlockProtocol&)>& use) {
        struct Line {
            std::shared_ptr<kondu::Connection> connection =
                kondu::Connection::toService(std::string(kSFCompanionServiceName), Program::current().mainQueue);
            std::vector<Manager> managers;
        };
        Line& line = *program.run([] { return Program::current().shared<Line>().get(); });
        for (; count > 0; --count, world.settle())
            program.run([&] {
                line.connection->remote<SFCompanionProtocol>()->createUnlockManagerWithReply(
                    [&](const std::shared_ptr<kondu::Target>& target, const Error&) {
                        if (line.managers.emplace_back(kondu::makeProxy<SFUnlockProtocol>(target)))
                            use(*line.managers.back());
                    });
            });
        return line.managers;
    }

    void report(const std::function<void(AutoUnlockProvider::Observer&)>& call) {
        phone.daemon.run([&] {
            if (const auto observer = autoUnlock->observer.lock()) call(*observer);
        });
        world.settle();
    }

    const std::shared_ptr<FakeAutoUnlock> autoUnlock = std::make_shared<FakeAutoUnlock>();
    const std::shared_ptr<NotingClient> app = std::make_shared<NotingClient>();
};

TEST_F(UnlockEndpoint, WithoutTheRightAllIsRefusedAndNothingIsSent) {
    createManagers(phone.device.client({.identifier = "com.example.app"}), 1,
                   [&](auto& manager) { sendAllRequests(manager); });
    const std::string automatic = ": SFAutoUnlockErrorDomain 111", paired = ": SFUnlockErrorDomian 111";
    EXPECT_EQ(app->heard,
              (Texts{"eligible" + automatic, "enable" + automatic, "disable" + paired, "attempt" + automatic,
                     "state" + automatic, "prompt" + automatic, "paired enable" + paired, "paired enabled" + paired,
                     "paired state" + paired, "paired stash" + paired, "paired disable" + paired}));
    EXPECT_EQ(phone.device.log->count("does not have unlock manager entitlement"), 14);
    EXPECT_EQ(autoUnlock->calls, Texts{});
    EXPECT_TRUE(autoUnlock->observer.expired());
    EXPECT_EQ(takeTypes(), Types{});
    EXPECT_TRUE(cycle());
}

TEST_F(UnlockEndpoint, WithTheRightAllIsForwarded) {
    phone.request([&](auto& manager) { sendAllRequests(manager); });
    EXPECT_EQ(autoUnlock->calls, (Texts{"repair", "eligible for com.velmar.unlock", "enable kim with 1234",
                                        "cancel kim", "disable kim", "attempt 1", "cancel attempt"}));
    EXPECT_THAT(app->heard, testing::IsSupersetOf({"eligible: ok", "disable: ok", "state: ok", "prompt: ok",
                                                   "paired enable: SFUnlockErrorDomian 111", "paired enabled: ok",
                                                   "paired state: ok", "paired disable: ok"}));
}

TEST_F(UnlockEndpoint, PassesOnTheReportsOfItsRequestUntilItEnds) {
    phone.request([&](auto& manager) { manager.enableAutoUnlockWithDevice(kims, {}, app); });
    report([](auto& observer) { observer.didEnableWithDevice(anns); });
    report([](auto& observer) { observer.didFailToEnableDevice(anns, SFUnlockErrorWithCode(1)); });
    report([](auto& observer) { observer.didReceiveKeyDeviceLocked(kims); });
    report([](auto& observer) { observer.didEnableWithDevice(kims); });
    report([](auto& observer) { observer.didBeginAttemptWithDevice(anns); });

    phone.request([&](auto& manager) { manager.attemptAutoUnlockWithClientProxy(app); });
    report([](auto& observer) { observer.didEnableWithDevice(kims); });
    report([](auto& observer) { observer.didBeginAttemptWithDevice(kims); });
    report([](auto& observer) { observer.didCompleteUnlockWithDevice(kims); });
    report([](auto& observer) { observer.didFailUnlockWithResults({}, SFUnlockErrorWithCode(1), false); });
    EXPECT_EQ(app->heard, (Texts{"locked kim", "enabled kim", "began kim", "by kim"}));

    autoUnlock->calls.clear();
    phone.client.kill();
    EXPECT_EQ(autoUnlock->calls, Texts{}) << "both had finished";
}

TEST_F(UnlockEndpoint, TheToolSaysWhetherAFailedDisablingHasTurnedItOff) {
    autoUnlock->disables = false;
    for (const bool staysOn : {true, false}) {
        autoUnlock->watch = {.uniqueID = "kim", .name = "Watch", .keyExists = true, .unlockEnabled = staysOn};
        const auto terminal = std::make_shared<ScriptedTerminal>();
        TestProgram& tool = phone.device.client(builtManifest("com.velmar.unlock"), [=] {
            Program::current().publish<Terminal>(terminal);
            autoDisableCommand("Watch");
        });
        world.settle();
        EXPECT_THAT(terminal->takeOutput(), testing::HasSubstr(staysOn ? "Watch still unlocks this computer."
                                                                       : "Off. Watch does not unlock this computer."));
        EXPECT_EQ(tool.exitStatuses(), std::vector{1});
    }
}

TEST_F(UnlockEndpoint, WithoutANameTheToolTurnsAllWatchesOff) {
    const auto terminal = std::make_shared<ScriptedTerminal>();
    phone.device.client(builtManifest("com.velmar.unlock"), [=] {
        Program::current().publish<Terminal>(terminal);
        autoDisableCommand({});
    });
    world.settle();
    EXPECT_EQ(autoUnlock->calls, Texts{"disable "});
    EXPECT_THAT(terminal->takeOutput(), testing::HasSubstr("Off. No watch unlocks this computer."));
}

TEST_F(UnlockEndpoint, AClientThatDiesCancelsWhatItHasBegun) {
    phone.request([](auto&) {});
    phone.client.kill();
    phone.request([&](auto& manager) { manager.attemptAutoUnlockWithClientProxy(app); });
    phone.client.kill();
    EXPECT_EQ(autoUnlock->calls, (Texts{"attempt 1", "cancel all", "cancel attempt"}));
    EXPECT_TRUE(autoUnlock->observer.expired());
}

TEST_F(UnlockEndpoint, AConnectionHoldsSixteenAlsoWhenTheyHaveFinished) {
    TestProgram& stranger = phone.device.client();
    const auto finish = [](SFUnlockProtocol& manager) { manager.cancelAutoUnlock(); };
    std::vector<Manager>& managers = createManagers(stranger, 17, finish);
    EXPECT_TRUE(managers[15] && !managers[16]);
    stranger.run([&] { managers.clear(); });
    world.settle();
    EXPECT_TRUE(createManagers(stranger, 1, finish).back());
}

TEST_F(UnlockEndpoint, OnAnyOtherClassTheLockSideIsNeverWorn) {
    phone.request([&](auto& manager) { manager.enableUnlockWithDevice("other", false, {1}, noting("enable")); });
    EXPECT_EQ(app->heard, Texts{"enable: SFUnlockErrorDomian 104"});
    EXPECT_FALSE(watch.device.log->contains("Key loading"));

    // Started as a tablet, the watch makes its lock manager only for a request.
    watch.device.setFact(facts::deviceClass, "tablet");
    watch.daemon.restart();
    watch.enable("");
    EXPECT_FALSE(cycle());
    EXPECT_EQ(takeResetReason(), 7u);
}

}  // namespace
