#include "platform/passes/PassLibrary.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

TEST(WalletPass, IsAnObjectWithATextForItsDescription) {
    const std::string tooLarge = R"({"description": ")" + std::string(WalletPass::sizeMax, 'x') + "\"}";
    for (const std::string& text :
         std::vector<std::string>{"", "[]", "{}", R"({"description": 1})", R"({"description": " "})", tooLarge})
        EXPECT_FALSE(WalletPass::fromData(toBytes(text))) << text.substr(0, 30);
}

TEST(PassLibrary, KeepsEachPassOnceAndListsPastADamagedFile) {
    TestWorld world;
    const auto library = world.addDevice().run([] { return Program::current().shared<PassLibrary>(); });
    const WalletPass pass = *WalletPass::fromData(toBytes(R"({"description": "Ferry", "seat": 7})"));
    std::vector<PassLibrary::AddStatus> statuses;
    library->addPasses({pass, pass}, [&](auto status) { statuses.push_back(status); });
    world.settle();
    *replaceFile(library->folder / "damaged.json", asBytes("{"));

    EXPECT_EQ(statuses, std::vector{PassLibrary::AddStatus::added});
    ASSERT_EQ(library->passes().size(), 1u);
    EXPECT_EQ(library->passes()[0].localizedDescription, "Ferry");
    EXPECT_EQ(library->passes()[0].data, pass.data);

    remove_all(library->folder);
    EXPECT_TRUE(library->load());
    *replaceFile(library->folder, asBytes("no folder"));
    EXPECT_FALSE(library->load()) << "what cannot be listed is not empty";
}

}  // namespace
