#include <gtest/gtest.h>
#include <sys/stat.h>

#include "platform/plugins/ClassTable.h"
#include "platform/plugins/SharedObject.h"

namespace {

TEST(ClassTable, MakesOnlyWhatIsListed) {
    using Errors = ClassTable<std::exception, const char*>;
    const Errors table{Errors::row<std::range_error>("range"), Errors::row<std::logic_error>("logic")};
    const auto made = std::dynamic_pointer_cast<std::logic_error>(table.make("logic", "why"));
    ASSERT_TRUE(made);
    EXPECT_STREQ(made->what(), "why");
    EXPECT_FALSE(table.make("other", "why"));
}

TEST(SharedObject, IsLoadedOnlyWhereNobodyElseCanWrite) {
    std::string folder = testing::TempDir() + "pluginXXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    const Path file = Path(folder) / "Plugin";
    EXPECT_EQ(SharedObject::load(file).error().code, posix::noSuchFile);
    std::filesystem::copy(TEST_PLUGIN, file);

    for (const auto& [folderMode, fileMode] : {std::pair(0777, 0644), {0755, 0664}}) {
        chmod(folder.c_str(), folderMode);
        chmod(file.c_str(), fileMode);
        EXPECT_EQ(SharedObject::load(file).error().code, posix::notPermitted);
    }
    chmod(file.c_str(), 0644);
    const auto plugin = SharedObject::load(file);
    ASSERT_TRUE(plugin);
    EXPECT_EQ((*plugin->function<int()>("answer"))(), 42);
    EXPECT_FALSE(plugin->function<int()>("question"));
    std::filesystem::remove_all(folder);
}

}  // namespace
