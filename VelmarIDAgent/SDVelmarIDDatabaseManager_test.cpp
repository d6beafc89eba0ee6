#include "VelmarIDAgent/SDVelmarIDDatabaseManager.h"

#include <gtest/gtest.h>

#include "Daemon/status/Preferences.h"
#include "VelmarIDAgent/TestAccounts.h"
#include "platform/notices/NotificationCenter.h"

namespace {

using Names = std::vector<std::string_view>;
using Database = SDVelmarIDDatabaseManager;

constexpr auto identityChanged = SFVelmarIDIdentityDidChangeNotification,
               recordChanged = SFVelmarIDValidationRecordDidChangeNotification;

constexpr const char* ann = "ann@example.com";

struct AccountDatabase : testing::Test {
    AccountDatabase() {
        TestAccounts(world).signIn(phone, {ann});
        program.run([&] {
            for (const auto name : {identityChanged, recordChanged})
                program.keep(
                    NotificationCenter::current()->observe(name, [=, this](auto&) { posted.push_back(name); }));
        });
    }

    Names postedBy(const std::function<void(Database&)>& change) {
        program.run([&] { change(*Database::sharedManager()); });
        world.settle();
        return std::exchange(posted, {});
    }
    std::optional<SFVelmarIDAccount> stored(const std::string& velmarID) {
        return phone.run([&] { return Database().accountForVelmarID(velmarID); });
    }
    bool isUsable(const SFVelmarIDIdentity& identity) {
        return phone.run([&] { return !identity.isInvalid(); });
    }

    Names posted;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& program = phone.client();
};

TEST_F(AccountDatabase, AnnouncesOnlyChangesAndRemovesOnlyItemsThatAreNoLongerNamed) {
    SFVelmarIDIdentity identity = *stored(ann)->identity;
    EXPECT_EQ(postedBy([](Database&) {}), (Names{identityChanged, recordChanged}));
    EXPECT_EQ(postedBy([](Database& database) { database.addVelmarID(ann); }), Names{});
    EXPECT_EQ(postedBy([](Database& database) { database.removeVelmarID("bob"); }), Names{});

    identity.altQSID = "another";
    EXPECT_EQ(postedBy([&](Database& database) { database.setIdentity(identity, ann); }), Names{});
    EXPECT_EQ(stored(ann)->altQSID, "another");
    EXPECT_EQ(postedBy([](Database& database) { database.setIdentityLinkedToCurrentUser(true, ann); }),
              Names{identityChanged});
    EXPECT_TRUE(isUsable(identity));

    EXPECT_EQ(postedBy([](Database& database) { database.addVelmarID("bob"); }),
              (Names{identityChanged, recordChanged}));
    EXPECT_FALSE(stored(ann) || isUsable(identity));
}

TEST_F(AccountDatabase, AWriteThatFailsLeavesTheStoredAccountWhole) {
    const SFVelmarIDAccount before = *stored(ann);
    const Path preferences = phone.device.libraryFolder() / "Preferences", aside = phone.folder / "aside";
    postedBy([&](Database& database) {
        std::filesystem::rename(preferences, aside);
        *replaceFile(preferences, {});
        database.setIdentity({}, ann);
        std::filesystem::remove(preferences);
        std::filesystem::rename(aside, preferences);
    });
    EXPECT_TRUE(phone.log->contains("Failed to write VelmarIDAccount"));
    EXPECT_EQ(stored(ann), before);
    EXPECT_TRUE(isUsable(*before.identity));
}

TEST_F(AccountDatabase, StartsWithoutWhatItCannotRead) {
    phone.setPreference(daemonDefaultsDomain, "PersonInfoCache", archivedData(archive(*stored(ann))));
    EXPECT_TRUE(stored(ann));
    EXPECT_TRUE(phone.log->contains("Failed to unarchive PersonInfoCache"));
    phone.setPreference(daemonDefaultsDomain, "VelmarIDAccount", toBytes("nonsense"));
    EXPECT_FALSE(stored(ann));
}

}  // namespace
