#include "keystore-client/Connection.h"

#include <gtest/gtest.h>

#include "keystore-client/KeyBags.h"
#include "keystore-client/uncalled/BagFiles.h"
#include "platform/keystore/RecordingService.h"
#include "platform/testing/FullDisk.h"

using namespace vkx;

namespace {

struct KeyStoreConnection : testing::Test, drivex::RecordingProgram {};

TEST_F(KeyStoreConnection, IsOpenedAndCheckedOnce) {
    addService(serviceName);
    run([] {
        EXPECT_EQ(vkx_lock_bag(0), status::success);
        EXPECT_EQ(vkx_lock_bag(0), status::success);
    });
    EXPECT_EQ(service->opened, 1);
    ASSERT_EQ(service->seen.size(), 3u);
    EXPECT_EQ(service->seen[0].selector, 0u);
}

TEST_F(KeyStoreConnection, CallersWaitForAServiceThatComesLateAndOnlyTheFirstMatchIsOpened) {
    std::vector<Status> results;
    for (const char* label : {"first", "second"}) {
        program.makeQueue(label)->async([&] { results.push_back(vkx_lock_bag(0)); });
    }
    engine.advance(5s);
    EXPECT_TRUE(results.empty());

    const auto second = std::make_shared<drivex::RecordingService>();
    program.shared<drivex::Registry>()->add("elsewhere", serviceName, service);
    program.shared<drivex::Registry>()->add("further", serviceName, second);
    engine.runUntilIdle();
    EXPECT_EQ(results, std::vector(2, status::success));
    EXPECT_EQ(service->opened, 1);
    EXPECT_EQ(second->opened, 0);
}

TEST_F(KeyStoreConnection, IsTriedAgainAfterEachFailure) {
    const Instant start = engine.now();
    run([] { EXPECT_EQ(vkx_lock_bag(0), status::failed); });
    EXPECT_EQ(engine.now() - start, 30s);
    EXPECT_EQ(log->count("failed to open connection to VelmarKeyStore"), 1);

    addService(serviceName);
    service->result = status::notReady;
    run([] { EXPECT_EQ(vkx_lock_bag(0), status::failed); });
    EXPECT_EQ(service->closed, 1);

    service->result = status::success;
    run([] {
        EXPECT_EQ(vkx_lock_bag(0), status::success);
        EXPECT_EQ(get_vkxtest_client_connection(), 0u);
    });
}

TEST(BagFiles, SavesPrivatelyAndRefusesALink) {
    const TemporaryFolder folder;
    const Path path = folder.path() / "bag", link = folder.path() / "link";
    SecureBytes loaded;
    EXPECT_FALSE(_vkx_load_file(path, &loaded));
    ASSERT_TRUE(_vkx_save_file(path, asBytes("old")));
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(path).permissions(), perms::owner_read | perms::owner_write);
    create_symlink(path, link);
    EXPECT_FALSE(_vkx_save_file(link, asBytes("new")));
    ASSERT_TRUE(_vkx_load_file(path, &loaded));
    EXPECT_EQ(asText(loaded), "old");
}

TEST(BagFiles, AShortWriteFailsAndLeavesTheOldFile) {
    const TemporaryFolder folder;
    const Path path = folder.path() / "bag";
    ASSERT_TRUE(_vkx_save_file(path, asBytes("old")));

    {
        const FullDisk disk(10);
        EXPECT_FALSE(_vkx_save_file(path, Bytes(100)));
    }
    EXPECT_EQ(*readFile(path), toBytes("old"));
}

}  // namespace
