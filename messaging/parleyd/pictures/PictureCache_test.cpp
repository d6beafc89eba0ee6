#include "messaging/parleyd/pictures/PictureCache.h"

#include <gtest/gtest.h>

#include "platform/chatter/IMDServiceController.h"
#include "platform/chatterbase/Names.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/SettingsFile.h"
#include "platform/testing/TestWorld.h"

namespace {

struct Pictures : testing::Test {
    std::string add(std::string_view content, const std::string& name) {
        return program.run([&] { return cache.addPicture(toBytes(content), name, &service); });
    }
    bool isOnDisk(const std::string& key) const { return exists(folder / (key + ".jpg")); }
    Dictionary mapFile() const { return SettingsFile(folder / "PictureNameMap.plist").read(); }

    const IMDService service{"Quillet"};
    std::vector<Notification> posted;
    TestWorld world;
    TestProgram& program = world.addDevice().client();
    PictureCache& cache = *program.run([] { return Program::current().shared<PictureCache>().get(); });
    const Path folder = program.device.folder / kPictureCachePath;
};

TEST_F(Pictures, AreWrittenLaterAndComeBackAfterThePurge) {
    program.run([&] {
        program.keep(
            NotificationCenter::current()->observe("", [&](const Notification& each) { posted.push_back(each); }));
    });
    const std::string key = add("abc", "bob");
    EXPECT_EQ(key, "a9993e364706816aba3e25717850c26c9cd0d89d");
    program.run([&] {
        cache.addCustomKey("custom", key);
        cache.markName("bob", true);
        cache.addKey(key, "bob", &service);
        EXPECT_FALSE(cache.nameIsDirty("bob"));
    });
    ASSERT_EQ(posted.size(), 2u);
    EXPECT_EQ(posted[0].name, kPictureCacheNameChangedNotification);
    EXPECT_EQ(posted[1].userInfo.at(kPictureCacheDataKey), toBytes("abc"));

    world.advance(14s);
    EXPECT_FALSE(isOnDisk(key));
    world.advance(2s);
    EXPECT_TRUE(isOnDisk(key));
    EXPECT_TRUE(mapFile().empty());
    world.advance(45s);
    EXPECT_EQ(mapFile().at("services"), (Dictionary{{"Quillet", Dictionary{{"bob", key}}}}));

    program.run([&] {
        EXPECT_EQ(cache.keyForName("bob", &service), key);
        EXPECT_EQ(cache.pictureForCustomKey("custom"), toBytes("abc"));
        cache.removeName("bob", &service);
        EXPECT_EQ(cache.keyForName("bob", &service), std::nullopt);
    });
    EXPECT_FALSE(posted.back().userInfo.contains(kPictureCacheHashKey));
}

TEST_F(Pictures, KeepTheirKeysWhileTheyAreOnTheirWayAndLoseThemWithTheirFile) {
    const std::string key = add("new", "bob");
    program.run([&] { cache.writePictureCache(); });
    EXPECT_TRUE(mapFile().get("keys", Dictionary()).contains(key));

    world.settle();
    ASSERT_TRUE(remove(folder / (key + ".jpg")));
    program.run([&] {
        EXPECT_TRUE(cache.hasPictureForKey(key));
        EXPECT_EQ(cache.pictureForKey(key), std::nullopt);
        EXPECT_FALSE(cache.hasPictureForKey(key));
        EXPECT_EQ(cache.keyForName("bob", &service), std::nullopt);
    });
}

TEST_F(Pictures, AKeyNeverLeavesTheFolder) {
    *makeFolders(folder);
    *replaceFile(folder / "../x.jpg", toBytes("private"));
    program.run([&] {
        EXPECT_EQ(cache.picturePathForKey("../x"), std::nullopt);
        EXPECT_EQ(cache.pictureForKey("../x"), std::nullopt);
    });
}

TEST_F(Pictures, AReplacedOneIsPrunedAfterADayAndAnUnusedOneAfterAWeek) {
    const std::string replaced = add("old", "bob"), current = add("new", "bob");
    const auto pruneAfter = [&](Duration time) {
        world.advance(time);
        program.run([&] {
            cache.keyForName("bob", &service);
            cache.pruneCache();
        });
        world.settle();
        return std::pair(isOnDisk(replaced), isOnDisk(current));
    };
    EXPECT_EQ(pruneAfter(23h), std::pair(true, true));
    EXPECT_EQ(pruneAfter(2h), std::pair(false, true));
    EXPECT_EQ(pruneAfter(6 * 24h), std::pair(false, false));
}

TEST(PictureMaps, TooManyKeysExpireTheOldest) {
    PictureMaps maps;
    for (int number = 1; number < 3072; ++number) maps.keyMap[std::to_string(number)] = Date{-1.0 * number};
    EXPECT_TRUE(maps._expiredKeys().empty());
    maps.keyMap["newest"] = Date{1};
    const std::vector<std::string> expired = maps._expiredKeys();
    ASSERT_EQ(expired.size(), 1536u);
    EXPECT_EQ(expired.front(), "3071");
    EXPECT_EQ(expired.back(), "1536");
}

TEST_F(Pictures, AfterTheShutdownTheyLiveOnlyInMemory) {
    const std::string key = add("abc", "bob");
    program.run([&] {
        NotificationCenter::current()->post(IMDaemonWillShutdownNotification);
        EXPECT_EQ(cache.pictureForKey(key), toBytes("abc"));
        EXPECT_EQ(cache.pictureCachePath(), std::nullopt);
    });
    world.advance(10min);
    EXPECT_TRUE(is_empty(folder));
}

}  // namespace
