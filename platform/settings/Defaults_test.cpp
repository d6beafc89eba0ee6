#include "platform/settings/Defaults.h"

#include <gtest/gtest.h>

#include "platform/launch/NotifyName.h"
#include "platform/settings/DynamicStore.h"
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

// A file is kept in memory once the clock that dates files has moved on from its change.
void awaitLaterDateThan(const Path& file) {
    const Path later = file.native() + ".later";
    const auto date = last_write_time(file);
    do *replaceFile(later, {});
    while (last_write_time(later) < date + 20ms);
}

TEST(Defaults, aDomainStaysInItsFolderAndADamagedFileIsKeptAsItIs) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Defaults defaults("../../out", phone.device);
    ASSERT_TRUE(defaults.set("a", 1));
    const Path file = phone.device.libraryFolder() / "Preferences/..:..:out.plist";
    ASSERT_TRUE(exists(file));

    awaitLaterDateThan(file);
    EXPECT_EQ(defaults.integer("a"), 1);
    for (const std::string damaged : {"bplist00 cut off", ""}) {
        SCOPED_TRACE(damaged);
        *replaceFile(file, asBytes(damaged));
        EXPECT_EQ(defaults.integer("a"), 1) << "a program that has read it goes on";
        EXPECT_EQ(defaults.stored.read(), Dictionary());
        const std::string refusal = defaults.set("b", 2).error().text;
        EXPECT_TRUE(refusal.starts_with(file.native() + " is damaged; ")) << refusal;
        EXPECT_FALSE(defaults.remove("a"));
        EXPECT_EQ(asText(*readFile(file)), damaged);
    }

    const DynamicStore store(phone.device);
    ASSERT_TRUE(store.set("a", 1));
    *replaceFile(phone.device.runFolder() / "dynamic-store.plist", asBytes("damaged"));
    EXPECT_TRUE(store.set("b", 2)) << "what comes back by itself starts afresh";
    EXPECT_EQ(store.copyAll(), (Dictionary{{"b", 2}}));
}

}  // namespace
