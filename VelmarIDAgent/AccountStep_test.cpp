#include "VelmarIDAgent/AccountStep.h"

#include <gtest/gtest.h>

#include "VelmarIDAgent/SDVelmarIDDatabaseManager.h"
#include "VelmarIDAgent/TestAccounts.h"

namespace {

const TestAccounts::Person ann{.name = "ann@example.com"};

SFVelmarIDAccount storedAccount(TestDevice& device) {
    return device.run([] { return SDVelmarIDDatabaseManager().accountForVelmarID(ann.name).value(); });
}

TEST(AccountStep, FollowsFromWhatTheStoredAccountLacks) {
    TestWorld world;
    TestDevice &phone = world.addDevice("phone"), &tablet = world.addDevice("tablet");
    const TestAccounts accounts(world), strangers(world);
    world.engine.setWallTime(world.engine.wallTime().plusSeconds(40 * Date::secondsPerDay));
    accounts.signIn(phone, ann);
    strangers.signIn(tablet, ann);
    accounts.giveAnchor(tablet);
    const SFVelmarIDAccount good = storedAccount(phone);
    const Date start = world.engine.wallTime();

    using Account = SFVelmarIDAccount;
    using enum AccountStep;
    struct Case {
        const char* name;
        AccountStep next;
        void (*change)(Account&) = nullptr;
        int daysLater = 0;
    };
    const Case cases[] = {
        {"all good", none},
        {"no identity", requestIdentity, [](Account& account) { account.identity.reset(); }},
        {"neither", requestIdentity, [](Account& account) { account = {.velmarID = ann.name}; }},
        {"no key", requestIdentity, [](Account& account) { account.identity->privateKeyPersistentReference = {}; }},
        {"a certificate in its last month", requestIdentity, {}, 340},
        {"no record", requestInfo, [](Account& account) { account.validationRecord.reset(); }},
        {"a record that is to be looked at again", requestInfo, {}, 31},
        {"a damaged record", requestInfo, [](Account& account) { account.validationRecord->data.pop_back(); }},
        {"a record of nobody", startOver, [](Account& account) { account.validationRecord->altQSID.clear(); }},
        {"another's record", startOver, [](Account& account) { account.validationRecord->altQSID = "another"; }},
        {"a certificate that lies ahead", wait, {}, -35},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        SFVelmarIDAccount account = good;
        if (each.change) each.change(account);
        world.engine.setWallTime(start.plusSeconds(each.daysLater * Date::secondsPerDay));
        EXPECT_EQ(phone.run([&] { return nextStep(account); }), each.next);
    }

    world.engine.setWallTime(start);
    SFVelmarIDAccount forged = storedAccount(tablet);
    forged.validationRecord = good.validationRecord;
    EXPECT_EQ(tablet.run([&] { return nextStep(forged); }), replaceIdentity);
}

}  // namespace
