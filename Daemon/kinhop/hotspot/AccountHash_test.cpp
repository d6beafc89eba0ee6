#include "Daemon/kinhop/hotspot/AccountHash.h"

#include <gtest/gtest.h>

#include "platform/settings/AccountFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

// The expected values are those of Python's hmac and hashlib.
TEST(AccountHashes, TurnWithTheAccountsDay) {
    int changes = 0;
    TestWorld world;  // at midnight UTC of the day 9131
    TestDevice& phone = world.addDevice();
    phone.setFact(facts::accountName, "kim");
    phone.setFact(facts::accountAltQSID, "000417-kim");
    TestProgram& program = phone.client();
    const auto yes = [] { return true; };
    AccountHash& hash = *program.keep(
        std::make_unique<AccountHash>(program.program().mainQueue, AccountHash::Owner{yes, yes, [&] { ++changes; }}));
    const auto onAir = [&] { return program.run([&] { return toHex(hash.hashData().value_or(Bytes())); }); };

    EXPECT_EQ(onAir(), "6f749988");  // the account's offset counts from the second time on
    EXPECT_EQ(onAir(), "482630d4");
    world.advance(std::chrono::seconds(67851 + 29));
    EXPECT_EQ(changes, 2);
    world.advance(2s);
    EXPECT_EQ(changes, 3);
    EXPECT_EQ(onAir(), "6f749988");
    world.advance(24h);
    EXPECT_EQ(changes, 4);
    for (const double ahead : {1e7, 0.0}) {
        phone.clock.setAhead(ahead);
        world.settle();
    }
    EXPECT_EQ(changes, 6);

    phone.setFact(facts::accountName, "");
    EXPECT_EQ(onAir(), "");
    EXPECT_FALSE(hash.nextCrossover());
}

}  // namespace
