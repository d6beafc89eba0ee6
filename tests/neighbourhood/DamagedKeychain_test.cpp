/*
 * Checks that a synced keychain item whose row in etherd's database is spoilt keeps no other item
 * from a device that joins later. Two items are added on one device, a row is damaged while etherd
 * is down, and a second device of the account must then hold both, and a third item added
 * afterwards.
 */
#include <gtest/gtest.h>

#include "platform/database/Database.h"
#include "platform/keychain/KeychainItem.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

void add(TestDevice& device, const std::string& account) {
    device.run([&] {
        KeychainItemAdd({{kKeychainClass, kKeychainClassGenericPassword},
                         {kKeychainAttrAccount, account},
                         {kKeychainAttrSynchronizable, true},
                         {kKeychainValueData, toBytes("secret")}});
    });
}

bool has(TestDevice& device, const std::string& account) {
    Value found;
    return KeychainItems(device.device)
               .copyMatching({{kKeychainClass, kKeychainClassGenericPassword},
                              {kKeychainAttrAccount, account},
                              {kKeychainAttrSynchronizable, true}},
                             &found) == 0;
}

TEST(DamagedKeychain, OneItemThatCannotBeReadHoldsUpNoOther) {
    TestNeighbourhood hood;
    TestDevice& phone = hood.addDevice("Phone", {.account = "ann@example.com"});
    for (const char* account : {"a", "b"}) add(phone, account);
    hood.world.advance(10s);

    // The file is edited while etherd is down; it starts again, and opens the damaged database,
    // once a client connects.
    hood.ether.kill();
    ASSERT_TRUE(sql::Database::open(hood.ether.stateFolder / "keychain.sqlite", {})
                    ->run("UPDATE items SET sealed = x'00' WHERE number = 1"));
    TestDevice& desk = hood.addDevice("Desk", {.account = "ann@example.com"});
    add(phone, "c");
    hood.world.advance(1min);
    for (const char* account : {"a", "b", "c"}) EXPECT_TRUE(has(desk, account)) << account;
}

}  // namespace
