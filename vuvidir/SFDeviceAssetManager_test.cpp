/*
 * Checks which bundle a request yields and that its note lasts until a purge. The fixture ships
 * one product with the folders "3" and "fallback", and ask() turns the outcome into a word: the
 * bundle's folder name, "error", or "none" without an answer. The world's time has to be moved on
 * before an answer is read.
 */
#include "vuvidir/SFDeviceAssetManager.h"

#include <gtest/gtest.h>

#include "platform/plinthos/HomeFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

using Query = SFDeviceAssetQuery;

struct DeviceAssets : testing::Test {
    DeviceAssets() {
        for (const char* color : {"3", "fallback"}) *makeFolders(assets.path() / "accessory-6012" / color);
    }

    std::string ask(const Query& query) {
        answer = "none";
        phone.run([&] {
            SFDeviceAssetManager(SFMainQueue(), assets.path())
                .getAssetBundleForDeviceQuery(query, {[this](auto bundle, auto, bool isFallback, const Error& error) {
                                                          answer = error ? "error" : bundle->path.filename().string();
                                                          EXPECT_EQ(isFallback, answer == "fallback");
                                                      },
                                                      3s});
        });
        // Longer than the request's 3 s, so "none" means that the timeout brought no answer
        // either.
        world.advance(10s);
        return answer;
    }

    // Declared before the world, so the folder and the answer outlive it.
    TemporaryFolder assets;
    std::string answer;
    TestWorld world;
    TestDevice& phone = world.addDevice();
};

TEST_F(DeviceAssets, TheFactAndTheShippedFoldersDecide) {
    // With "present" the folders decide; the other facts win although folder "3" exists.
    const struct {
        const char* fact;
        std::uint32_t product, color;
        const char* want;
    } cases[] = {
        {"present", 0x6012, 3, "3"},         {"present", 0x6012, 9, "fallback"}, {"present", 0x7777, 3, "error"},
        {"fallback", 0x6012, 3, "fallback"}, {"error", 0x6012, 3, "error"},      {"silent", 0x6012, 3, "none"},
    };
    for (const auto& c : cases) {
        phone.setFact(facts::assets, c.fact);
        EXPECT_EQ(ask(Query::withBluetoothProductIdentifier(c.product, c.color)), c.want) << c.fact << " " << c.color;
    }
}

TEST_F(DeviceAssets, ARequestIsNotedInItsFolderUntilItIsPurged) {
    // The material spells a path to a folder that the fixture made, but as a single name it must
    // find none.
    const Query hostile = Query::withWatchProductType("/../../x", "M1", "../accessory-6012/3");
    EXPECT_EQ(ask(hostile), "error");
    const Path notes = phone.device.libraryFolder() / "DeviceAssets";
    EXPECT_FALSE(std::filesystem::is_empty(notes));

    phone.run([&] { SFDeviceAssetManager().purgeAssetsMatchingQuery(hostile); });
    world.settle();
    // Would fail too if slashes in the query had made folders among the notes.
    EXPECT_TRUE(std::filesystem::is_empty(notes));
}

}  // namespace
