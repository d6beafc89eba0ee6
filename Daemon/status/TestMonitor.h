/*
 * Lets a test question the status monitor inside a simulated phone and read what it posted. The
 * program is created at the first use of daemon(), and start() then wires it up: observer first,
 * then the fake agent, then the monitor. ask() and takePosted() both start the program and let the
 * world settle before they look, so work already queued is done by then. A test changes the
 * answers through the shared agent object, before or between questions.
 */
#pragma once

#include <gtest/gtest.h>

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/accounts/AccountStore.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/testing/TestWorld.h"

using Texts = std::vector<std::string>;

// An account agent whose answers a test sets.
struct FakeAccountAgent : AccountIdentityProvider {
    SFVelmarIDAccountState state = SFVelmarIDAccountState::allGood;
    std::optional<SigningIdentity> identity;
    Dictionary recordInfo;
    std::optional<SFVelmarIDContactInfo> contactInfo;
    Task whileCopyingIdentity = [] {};
    // Has no default: a test that reaches parseValidationRecordData() must set it first, since
    // calling an empty std::function throws.
    std::function<void(std::function<void(Result<Dictionary>)>)> parse;

    SFVelmarIDAccountState accountStateForVelmarID(const std::string&) override { return state; }
    Dictionary validationRecordInfoForVelmarID(const std::string&) override { return recordInfo; }
    std::optional<SFVelmarIDContactInfo> contactInfoForVelmarID(const std::string&) override { return contactInfo; }
    void parseValidationRecordData(Bytes, std::function<void(Result<Dictionary>)> done) override { parse(done); }
    std::optional<SigningIdentity> copyIdentityForVelmarID(const std::string&) override {
        // The answer is taken before the hook runs, so a hook that changes identity affects the
        // next call and not this one.
        const auto answer = identity;
        whileCopyingIdentity();
        return answer;
    }
};

// A phone with a program that has a status monitor and an account agent, from the first question on.
struct TestMonitor : testing::Test {
    Texts posted;
    const std::shared_ptr<FakeAccountAgent> agent = std::make_shared<FakeAccountAgent>();
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram* running = nullptr;

    TestProgram& daemon() {
        if (!running) running = &phone.client({.identifier = "com.velmar.conveyd"}, [this](auto&&...) { start(); });
        return *running;
    }

    // ask(&SDStatusMonitor::screenOn), or any function that takes the monitor.
    template <class Function, class... Arguments>
    auto ask(Function function, const Arguments&... arguments) {
        daemon().start();
        world.settle();
        return daemon().run([&] { return std::invoke(function, *SDStatusMonitor::sharedMonitor(), arguments...); });
    }

    // The last words of the notifications since the call before.
    Texts takePosted() {
        daemon().start();
        world.settle();
        return std::exchange(posted, {});
    }

    void signIn(std::optional<Account> account) {
        phone.run([&] { *AccountStore().setPrimaryAccount(account); });
        world.settle();
    }

private:
    void start() {
        // Keeps what follows the last dot: "a.b.Changed" becomes "Changed". Without a dot, rfind()
        // gives npos, adding 1 wraps to 0, and the whole name stays.
        Program::current().publish<Subscription>(std::make_shared<Subscription>(NotificationCenter::current()->observe(
            "", [this](const Notification& note) { posted.push_back(note.name.substr(note.name.rfind('.') + 1)); })));
        publishProvider<AccountIdentityProvider>(agent);
        // Asked for last, so that the observer and the agent are in place by then.
        SDStatusMonitor::sharedMonitor();
    }
};
