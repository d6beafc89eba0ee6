/*
 * Checks which texts count as a pass, then takes one library on a test device through adding,
 * listing and two states of a lost folder. Adding completes later, so the world is settled before
 * the statuses and the folder are looked at.
 */
#include "platform/passes/PassLibrary.h"

#include <gtest/gtest.h>

#include "platform/passes/WalletPassLibrary.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(WalletPass, IsAnObjectWithATextForItsDescription) {
    // The filler alone has sizeMax characters, so the JSON around it takes the text over the
    // limit.
    const std::string tooLarge = R"({"description": ")" + std::string(WalletPass::sizeMax, 'x') + "\"}";
    for (const std::string& text :
         std::vector<std::string>{"", "[]", "{}", R"({"description": 1})", R"({"description": " "})", tooLarge})
        EXPECT_FALSE(WalletPass::fromData(toBytes(text))) << text.substr(0, 30);
}

TEST(PassLibrary, KeepsEachPassOnceAndListsPastADamagedFile) {
    TestWorld world;
    TestDevice& device = world.addDevice();
    const auto library = device.run([] { return Program::current().shared<PassLibrary>(); });
    const WalletPass pass = *WalletPass::fromData(toBytes(R"({"description": "Ferry", "seat": 7})"));
    std::vector<PassLibrary::AddStatus> statuses;
    // Both copies have one file name, and the callback runs once for the call, not once for each
    // pass.
    library->addPasses({pass, pass}, [&](auto status) { statuses.push_back(status); });
    world.settle();
    *replaceFile(library->folder / "damaged.json", asBytes("{"));

    EXPECT_EQ(statuses, std::vector{PassLibrary::AddStatus::added});
    const std::vector<WalletPass> passes = *library->load();
    ASSERT_EQ(passes.size(), 1u);
    EXPECT_EQ(passes[0].localizedDescription, "Ferry");
    EXPECT_EQ(passes[0].data, pass.data);

    // This is no database, and WalletPassLibrary must still list the ferry pass.
    const Path payments = device.device.libraryFolder() / "Wallet/Payments.sqlite";
    *makeFolders(payments.parent_path());
    *replaceFile(payments, asBytes(std::string(4096, 'x')));
    EXPECT_EQ(device.run([] { return WalletPassLibrary().load()->size(); }), 1u);

    remove_all(library->folder);
    EXPECT_TRUE(library->load());
    *replaceFile(library->folder, asBytes("no folder"));
    EXPECT_FALSE(library->load()) << "what cannot be listed is not empty";
}

}  // namespace
