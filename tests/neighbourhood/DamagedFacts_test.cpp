#include <gtest/gtest.h>

#include "platform/keychain/KeychainItem.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Announcements.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

const Dictionary password{{kKeychainClass, kKeychainClassGenericPassword},
                          {kKeychainAttrAccount, "mail"},
                          {kKeychainAttrSynchronizable, true}};

// Without its facts a device must not look signed out.
TEST(DamagedFacts, TakeNoSyncedPasswordNoPeerAndNoMessage) {
    for (const char* file : {"facts.plist", "urgent-facts.plist"}) {
        SCOPED_TRACE(file);
        TestNeighbourhood hood;
        TestDevice& phone = hood.addDevice("Phone", {.account = "ann@example.com"});
        TestDevice& desk = hood.addDevice("Desk", {.account = "ann@example.com"});
        TestCorrespondent sender(phone), receiver(desk);
        ASSERT_EQ(desk.run([] { return KeychainItemAdd(password); }), 0);
        hood.world.advance(1s);
        hood.ether.setFailure(posixError(posix::connectionRefused));  // what was lost would come back from there
        hood.ether.kill();
        ASSERT_TRUE(sender.send("text", {sender.destinationOf(desk)}));
        hood.world.settle();

        const Result<Bytes> intact = readFile(phone.folder / file);
        *replaceFile(phone.folder / file, asBytes("rubbish"));
        const auto announceFacts = [] {
            for (const char* name : {factsChangedName, facts::accountChangedName}) announce(name);
        };
        phone.run(announceFacts);
        hood.world.advance(1min);
        intact ? *replaceFile(phone.folder / file, *intact) : void(remove(phone.folder / file));
        phone.run(announceFacts);
        hood.world.advance(1min);
        EXPECT_EQ(KeychainItems(phone.device).copyMatching(password), 0);
        hood.ether.setFailure({});
        hood.world.advance(1min);
        EXPECT_EQ(sender.take(TestCorrespondent::Event::Kind::report), std::vector<std::string>{"sent"});
    }
}

}  // namespace
