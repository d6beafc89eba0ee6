/*
 * Exercises the helpers on a simulated device, with a fresh world for each fixture test, and on
 * temporary folders where the file system matters. Calls that depend on the current program go
 * through run, which gives them that program's shared objects. Work that was queued is checked
 * only after settle. Where many inputs share a rule, a table pairs each with its expected result.
 */
#include <gtest/gtest.h>
#include <sys/xattr.h>

#include "Daemon/flicket/support/CurrentPeers.h"
#include "Daemon/flicket/support/FilesCopied.h"
#include "Daemon/flicket/support/FlicketAlerts.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/accounts/AccountStore.h"
#include "platform/alerts/UserAlerts.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/TestWorld.h"
#include "vuvidir/OperationKeys.h"

namespace {

struct FlicketSupport : testing::Test {
    // The order matters: the device comes from the world and the program from the device, and
    // members are initialised as declared.
    TestWorld world;
    TestDevice& device = world.addDevice();
    TestProgram& daemon = device.client();
};

TEST(FlicketFiles, TheNextName) {
    const auto times = [](std::size_t count) { return std::string(count, 'a'); };
    // A final number after a space is counted up; other names get " 2" before the extension. Zero,
    // 2147483647 and "2.5" are not counted up. The long names start at 255 bytes and must not
    // exceed that: 251 + 4 becomes 249 + 2 + 4, and 249 + 2 + 4 becomes 248 + 3 + 4 as 9 grows to
    // 10. The "€" takes three bytes and goes as a whole, which leaves 254. A 253-letter ending is
    // not treated as an extension and is cut itself.
    const std::pair<std::string, std::string> cases[] = {
        {"Photo.jpg", "Photo 2.jpg"},
        {"Photo 2.jpg", "Photo 3.jpg"},
        {"My Photo.jpg", "My Photo 2.jpg"},
        {"Report 2.5.pdf", "Report 2.5 2.pdf"},
        {"plan.xyz123", "plan 2.xyz123"},
        {"site v1.2", "site v1.2 2"},
        {"a.tar.unknown", "a 2.tar.unknown"},
        {"Dr. No", "Dr. No 2"},
        {"x 0.txt", "x 0 2.txt"},
        {"Top 10songs", "Top 10songs 2"},
        {"a.tar.gz", "a 2.tar.gz"},
        {"a\t9", "a 10"},
        {"a 2147483647", "a 2147483647 2"},
        {".png", ".png 2"},
        {times(251) + ".bin", times(249) + " 2.bin"},
        {times(249) + " 9.bin", times(248) + " 10.bin"},
        {times(252) + "€", times(252) + " 2"},
        {"a." + times(253), "a." + times(251) + " 2"},
    };
    for (const auto& [name, next] : cases) EXPECT_EQ(SDGenerateUniqueFileName(name), next);
}

TEST(FlicketFiles, APlaceholderIsMarkedAndReplacesNothing) {
    const TemporaryFolder folder;
    // Some file systems refuse user attributes, so the folder is tried first and the mark is
    // expected only if it takes them.
    const bool takesMarks = setxattr(folder.path().c_str(), "user.probe", "", 0, 0) == 0;
    for (const PlaceholderKind kind : {PlaceholderKind::file, PlaceholderKind::folder}) {
        const Path path = folder.path() / "x";
        ASSERT_TRUE(createPlaceholder(path, kind));
        EXPECT_EQ(isFileIncomplete(path), takesMarks);
        EXPECT_EQ(createPlaceholder(path, kind).error().code, posix::exists);
        remove(path);
    }
    EXPECT_FALSE(isFileIncomplete(folder.path()));
}

TEST(FlicketFiles, AnyNameSurvivesAsAURL) {
    EXPECT_EQ(fileURLForPath("/a b/c.txt"), "file:///a%20b/c.txt");
    // The literal "%41" must not come back as "A", and the byte 0xff, which is not valid UTF-8,
    // must survive.
    EXPECT_EQ(createPosixPathFromURL(fileURLForPath("/100%41?#/写\xff")), "/100%41?#/写\xff");
}

TEST_F(FlicketSupport, TemporaryFoldersComeAndGoEachByItself) {
    const TemporaryFolder folder;
    const auto make = [&] { return daemon.run([&] { return *SDUniqueTemporaryFolder(folder.path()); }); };
    const Path first = make(), second = make();
    SDCleanupUniqueTemporaryFolder(first);
    EXPECT_TRUE(is_directory(second));
    SDCleanupUniqueTemporaryFolder(second);
    // The hidden parents must be gone too, not just the folders that were returned.
    EXPECT_TRUE(is_empty(folder.path()));
}

TEST_F(FlicketSupport, TheServiceTypeFollowsThePreferences) {
    EXPECT_EQ(daemon.run(flicketServiceType), "_flicket._tcp.");
    device.setPreference("EnableDemoMode", true);
    // Demo mode stays on for all the cases, yet only the null choice lets it through.
    const std::pair<Value, const char*> cases[] = {
        {{}, "_flicket-demo._tcp."}, {true, "_flicket-alt._tcp."},  {false, "_flicket._tcp."},
        {"1", "_flicket-alt._tcp."}, {"0", "_flicket._tcp."},       {"abcdefghij", "_flicket-abcdefg._tcp."},
        {1, "_flicket._tcp."},       {"abc", "_flicket-abc._tcp."},
    };
    for (const auto& [choice, type] : cases) {
        device.setPreference("AlternateService", choice);
        EXPECT_EQ(daemon.run(flicketServiceType), type);
    }
}

TEST(FilesCopied, NeverPointsPastTheLastFile) {
    // The destination starts with 99, so a result of 99 means untouched and null means erased. The
    // count "1" is text, not a number, and changes nothing.
    const struct {
        Value files, copied, stored;
    } cases[] = {{Array(3), 1, 1},   {Array(3), 3, 2},    {Array(), 0, 0},
                 {Array(3), {}, {}}, {Array(3), "1", 99}, {{}, 1, 99}};
    for (const auto& c : cases) {
        Dictionary source, destination{{kSFOperationFilesKey, c.files}, {kSFOperationFilesCopiedKey, 99}};
        if (!c.copied.isNull()) source[kSFOperationFilesCopiedKey] = c.copied;
        storeFilesCopied(destination, source);
        EXPECT_EQ(destination.at(kSFOperationFilesCopiedKey), c.stored);
    }
}

TEST_F(FlicketSupport, PeerChangesArePostedUnlessTheLastRecordGoes) {
    const int first = 1, second = 2;
    auto& posted = daemon.keep(std::vector<const void*>());
    daemon.keep(daemon.run([&] {
        return NotificationCenter::current()->observe(
            kFlicketPeerChanged, [&](const Notification& change) { posted.push_back(change.object); });
    }));
    daemon.run([&] {
        addCurrentPeerInfo({{"n", 1}}, &first);
        addCurrentPeerInfo({{"n", 2}}, &second);
        EXPECT_EQ(copyCurrentPeerInfo(), (Dictionary{{"n", 1}}));
        removeCurrentPeerInfo(&first);
        // Nothing is left to remove for this owner, so no second notice follows.
        removeCurrentPeerInfo(&first);
        EXPECT_EQ(copyCurrentPeerInfo(), (Dictionary{{"n", 2}}));
        removeCurrentPeerInfo(&second);
        EXPECT_FALSE(copyCurrentPeerInfo());
    });
    world.settle();
    // Two additions and the first removal; the last removal empties the list and posts nothing.
    EXPECT_EQ(posted, (std::vector<const void*>{&first, &second, &first}));
}

TEST_F(FlicketSupport, ErrorsCarryTheirTextsAndCauses) {
    daemon.run([] {
        EXPECT_EQ(sharingOperationError(kSFOperationErrorFileNotReadable, "%@ %n").text, "“%@ %n” could not be read.");
        EXPECT_NE(sharingOperationError(kSFOperationErrorWirelessDisabled).text.find("Wi-Fi"), std::string::npos);
        const Error wrapped = asSharingOperationError(posixError(posix::brokenPipe));
        EXPECT_TRUE(wrapped.is(kErrorDomainSFOperation, -1));
        EXPECT_EQ(wrapped.text, "The transfer failed.");
        EXPECT_EQ(wrapped.underlying(), posixError(posix::brokenPipe));
        EXPECT_EQ(asSharingOperationError(wrapped), wrapped);
    });
    TestDevice& other = world.addDevice("other");
    // This fact switches the wording from Wi-Fi to WLAN for the same code.
    other.setFact(facts::fennamoorRegion, true);
    const Error error = other.run([] { return sharingOperationError(kSFOperationErrorWirelessDisabled); });
    EXPECT_NE(error.text.find("WLAN"), std::string::npos);
}

struct Settings : SettingsOpener {
    void openSensitiveURL(std::string_view url) override { opened += url; }
    std::string opened;
};

TEST_F(FlicketSupport, TheMissingAccountAlertIsUpOnceAndLeadsToTheSettings) {
    // The answer is true though showing fails, and the failure must not block the alert later.
    EXPECT_TRUE(daemon.run(showMissingVelmarIDAlertIfNeeded));  // nothing can show it yet
    const auto user = std::make_shared<ScriptedAlerts>();
    const auto settings = std::make_shared<Settings>();
    daemon.program().publish<UserAlerts>(user);
    daemon.program().publish<SettingsOpener>(settings);

    // Asking twice per round puts up one alert, and the answer lets the next round show a new one,
    // hence two in the end.
    for (const auto answer : {UserAlert::Answer::otherButton, UserAlert::Answer::defaultButton}) {
        EXPECT_TRUE(daemon.run(showMissingVelmarIDAlertIfNeeded));
        EXPECT_TRUE(daemon.run(showMissingVelmarIDAlertIfNeeded));
        user->answer(answer);
        world.settle();
    }
    // The opener appends, so a single copy proves that Cancel opened nothing.
    EXPECT_EQ(settings->opened, "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE");

    *daemon.run([] { return AccountStore().setPrimaryAccount(Account{.username = "a@example.com"}); });
    EXPECT_FALSE(daemon.run(showMissingVelmarIDAlertIfNeeded));
    EXPECT_FALSE(daemon.run(showWirelessAutoriaAlertIfNeeded));
    EXPECT_EQ(user->shown.size(), 2u);
}

}  // namespace
