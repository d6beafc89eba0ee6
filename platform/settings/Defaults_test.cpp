#include "platform/settings/Defaults.h"

#include <gtest/gtest.h>

#include "platform/launch/NotifyName.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(Defaults, readsAWrongTypeAsAbsent) {
    struct Case {
        Value stored;
        std::optional<bool> boolean;
        std::optional<std::int64_t> integer;
        std::optional<std::string> text;
    };
    const Case cases[] = {
        {{}, {}, {}, {}},    {true, true, {}, {}},      {1, {}, 1, {}},
        {"1", true, 1, "1"}, {"yes", false, {}, "yes"}, {Array{1}, {}, {}, {}},
    };
    TestWorld world;
    const Defaults defaults("domain", world.addDevice().device);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.stored.description());
        ASSERT_TRUE(defaults.set("key", c.stored));
        EXPECT_EQ(defaults.boolean("key"), c.boolean);
        EXPECT_EQ(defaults.integer("key"), c.integer);
        EXPECT_EQ(defaults.text("key"), c.text);
    }
    EXPECT_FALSE(defaults.set("key", Endpoint{1, 2}));
    EXPECT_EQ(defaults.value("key"), Value(Array{1}));
}

TEST(Defaults, aReadSeesTheLastWriteHoweverQuicklyTheyFollow) {
    TestWorld world;
    const Defaults defaults("domain", world.addDevice().device);
    for (int i = 0; i < 500; ++i) {
        ASSERT_TRUE(defaults.set("key", 10 + i % 10));
        ASSERT_TRUE(defaults.set("key", 20 + i % 10));
        ASSERT_EQ(defaults.integer("key"), 20 + i % 10);
    }
}

TEST(Defaults, theManagedCopyWinsAndOnlyChangesFromOutsideAreTold) {
    int told = 0;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& app = phone.client();
    const Defaults defaults(sharingPreferencesDomain, phone.device);
    app.keep(app.run([&] {
        return NotifyName(std::string(prefsChangedName)).observe(Program::current().mainQueue, [&] { ++told; });
    }));

    app.run([] { *Defaults(sharingPreferencesDomain).set("key", "own"); });
    world.settle();
    EXPECT_EQ(told, 0);

    phone.setManagedPreference(sharingPreferencesDomain, "key", "forced");
    EXPECT_EQ(told, 1);
    EXPECT_TRUE(defaults.isManaged("key"));
    EXPECT_EQ(defaults.text("key"), "forced");
    EXPECT_EQ(defaults.all(), (Dictionary{{"key", "forced"}}));

    phone.setManagedPreference(sharingPreferencesDomain, "key", {});
    EXPECT_EQ(defaults.text("key"), "own");
}

TEST(Defaults, aDomainStaysInItsFolderAndADamagedFileIsReplaced) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Defaults defaults("../../out", phone.device);
    ASSERT_TRUE(defaults.set("a", 1));
    const Path file = phone.device.libraryFolder() / "Preferences/..:..:out.plist";
    ASSERT_TRUE(exists(file));

    *replaceFile(file, asBytes("bplist00 cut off"));
    EXPECT_TRUE(defaults.all().empty());
    ASSERT_TRUE(defaults.set("b", 2));
    EXPECT_EQ(defaults.all(), (Dictionary{{"b", 2}}));
}

}  // namespace
