#include "messaging/agents/Scythewell/Scythewell.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "platform/chatter/store/Chatterstore.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/Names.h"
#include "platform/chatterbase/NimbaseNames.h"
#include "platform/launch/NotifyName.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

using Texts = std::vector<std::string>;
constexpr double minute = 60, day = Date::secondsPerDay;

struct Scythewell : testing::Test {
    Scythewell() { phone.setPreference("com.velmar.scythewell", "DeletesFrom", ago(day)); }

    Date ago(double seconds) const { return world.engine.wallTime().plusSeconds(-seconds); }

    void add(const std::string& guid, double age, IMItem item = {}) {
        item.guid = guid;
        item.time = nanoseconds(ago(age));
        IMDChat chat{.guid = "chat"};
        *store.messages.addNewItem(item, chat);
    }
    Path file(const Path& name, double age, const Path& linkTo = {}) {
        const Path path = phone.folder / name;
        *makeFolders(path.parent_path());
        linkTo.empty() ? *replaceFile(path, {}) : create_symlink(linkTo, path);
        const timespec time{static_cast<time_t>(ago(age).since1970)}, both[]{time, time};
        utimensat(AT_FDCWD, path.c_str(), both, AT_SYMLINK_NOFOLLOW);
        return path;
    }
    void cleanUpInDays(int days) {
        const auto then = static_cast<time_t>(ago(-days * day).since1970);
        set("TargetAttachmentCleanupDate", std::localtime(&then)->tm_wday + 1);
    }
    void set(std::string_view key, Value value) { phone.setPreference(kCHBTextAppBundleIdentifier, key, value); }
    void pass() {
        phone.post(keepMessagesChangedName);
        world.advance(20s);
    }
    Texts left() { return guidsOf(*store.messages.messagesAfterRow(0, 100)); }
    std::uint64_t posts(const char* name) {
        return phone.run([&] { return NotifyName(name).posts(); });
    }

    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& agent = phone.install(builtManifest("com.velmar.scythewell"), scythewellMain);
    Chatterstore store{phone.device, StoreFile::pathOn(phone.device)};
};

TEST_F(Scythewell, DeletesWhatIsOldWithItsFilesSparesTheUnsentAndGivesTheRoomBack) {
    const Path picture = file("Store/SMS/Attachments/x/picture", 0);
    *store.attachments.storeAttachment({.guid = "a", .path = picture});
    *store.file.run(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 1100) "
        "INSERT INTO message (GUID, dateSent, text) SELECT i, i, hex(zeroblob(1000)) FROM n");
    const IMItem lateOverThere{.flags = messageFlag::fromMe | messageFlag::sent,
                               .timeDelivered = nanoseconds(ago(day))};
    add("own, and delivered late", 45 * day, lateOverThere);
    add("old", 31 * day, {.fileTransferGUIDs = {"a"}});
    add("young", 29 * day);
    add("unsent", 31 * day, {.flags = messageFlag::fromMe});
    add("late", 31 * day, {.timeDelivered = nanoseconds(ago(day))});
    add("dated by a clock that was behind", 31 * day);

    for (const Value& days : {Value(), Value(0), Value("soon")}) {
        set(keepMessageForDaysKey, days);
        pass();
    }
    EXPECT_EQ(posts(oldMessagesDeletedName), 0u);
    for (const std::int64_t days : {std::int64_t{200'000}, INT64_MAX}) {
        set(keepMessageForDaysKey, days);
        pass();
    }
    EXPECT_EQ(*store.file.integer("SELECT count(*) FROM message"), 1106);

    set(keepMessageForDaysKey, 30);
    phone.post(keepMessagesChangedName);
    world.advance(14s);
    EXPECT_TRUE(agent.running());
    world.advance(2s);
    EXPECT_EQ(agent.exitStatuses(), std::vector(6, 0));
    EXPECT_EQ(posts(oldMessagesDeletedName), 3u);
    EXPECT_EQ(left(), (Texts{"young", "unsent", "late", "dated by a clock that was behind"}));
    EXPECT_TRUE(*store.messages.wasDeleted("old"));
    EXPECT_FALSE(exists(picture));
    EXPECT_LT(file_size(store.file.path), 200'000u);
    EXPECT_EQ(std::filesystem::file_size(store.file.path.native() + "-wal"), 0u);
}

TEST_F(Scythewell, BeginsAnewWhenTheSettingChangesWhileItRuns) {
    add("old", 31 * day);
    add("younger", 11 * day);
    set(keepMessageForDaysKey, 30);
    phone.post(keepMessagesChangedName);
    world.advance(10s);
    EXPECT_EQ(left(), Texts{"younger"});
    set(keepMessageForDaysKey, 10);
    phone.post(keepMessagesChangedName);
    world.advance(10s);
    EXPECT_EQ(left(), Texts{});
    EXPECT_EQ(agent.exitStatuses(), std::vector{0});
}

TEST_F(Scythewell, OnItsWeekdayItRemovesOrphansAndStalePreviewsAndFollowsNoLink) {
    const Path outside = file("Outside/letter", 9 * day);
    const std::vector<Path> kept{outside, file("Store/SMS/Attachments/x/of a message", 9 * day),
                                 file("Store/SMS/Attachments/y/new", day - minute),
                                 file("Temporary/AnimatedImagePreviews/new", 59 * minute),
                                 file("Temporary/AnimatedImagePreviews/.hidden", day)};
    const std::vector<Path> removed{file("Store/SMS/Attachments/z/orphan", 2 * day),
                                    file("Store/SMS/link", 2 * day, outside.parent_path()),
                                    file("Temporary/AnimatedImagePreviews/old", 61 * minute),
                                    file("Temporary/AnimatedImagePreviews/link", day, outside.parent_path()),
                                    file("Store/Caches/com.velmar.Textery/Plugins/Snapshots/ahead", -61 * minute)};
    *store.attachments.storeAttachment(
        {.guid = "a", .path = "/an/earlier/folder/Store/SMS/Attachments/x/of a message"});
    add("message", 0, {.fileTransferGUIDs = {"a"}});

    cleanUpInDays(1);
    pass();
    cleanUpInDays(0);
    const Path second = file(StoreFile::unprotectedPathOn(phone.device), 0);
    for (const Path& path : removed) EXPECT_TRUE(exists(symlink_status(path))) << path;
    pass();
    EXPECT_TRUE(exists(removed.front())) << "the unprotected file may refer to it";
    remove(second);
    pass();
    for (const Path& path : removed) EXPECT_FALSE(exists(symlink_status(path))) << path;
    for (const Path& path : kept) EXPECT_TRUE(exists(path)) << path;
}

TEST_F(Scythewell, TheEnvironmentMayNameAnotherDeviceWhosePreferencesCount) {
    constexpr const char* variable = "PELLIX_SHARED_RESOURCES_DIRECTORY";
    TestDevice& other = world.addDevice();
    other.setPreference(kCHBTextAppBundleIdentifier, keepMessageForDaysKey, 30);
    add("old", 31 * day);
    setenv(variable, other.folder.c_str(), 1);
    pass();
    unsetenv(variable);
    EXPECT_EQ(left(), Texts());
}

TEST_F(Scythewell, DeletesNothingWhenTheServerSaysSoOrBeforeTheFirstUnlock) {
    add("old", 31 * day);
    set(keepMessageForDaysKey, 30);
    phone.setFact(facts::serverBags, Dictionary{{"0", Dictionary{{"automatic-deletion-disabled", true}}}});
    pass();
    EXPECT_EQ(posts(IMNimbaseKickOffDailySyncNotification), 1u);

    phone.setFact(facts::serverBags, {});
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    pass();
    EXPECT_TRUE(agent.running());
    world.advance(1min);
    EXPECT_FALSE(agent.running());
    EXPECT_EQ(posts(IMNimbaseLogDailyMetricsNotification), 1u);
    EXPECT_EQ(posts(IMNimbaseKickOffDailySyncNotification), 0u);
    EXPECT_EQ(left(), Texts{"old"});
}

}  // namespace
