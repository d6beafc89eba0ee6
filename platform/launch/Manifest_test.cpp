/*
 * Checks that a manifest with an unknown key or an unfit value is refused, and that one written to
 * disk comes back with its fields, the relative program path resolved against its folder. It is
 * read only while neither the file nor the folder is writable for the group.
 */
#include "platform/launch/Manifest.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "platform/values/PropertyList.h"

namespace {

const Dictionary smallest{{"Identifier", "a"}, {"Program", "../a"}};

TEST(Manifest, refusesWhatItDoesNotUnderstand) {
    const Dictionary cases[] = {
        {{"Identifier", ""}},          {{"Sandboxd", true}}, {{"Sandboxed", "yes"}},
        {{"Services", Array{"a", 1}}}, {{"IdleTimeout", 0}},
    };
    for (const Dictionary& wrong : cases) {
        Dictionary fields = smallest;
        fields.merge(wrong);
        EXPECT_FALSE(Manifest::parse(fields, "/")) << wrong.description();
    }
}

TEST(Manifest, isReadOnlyFromWhatNobodyElseCanWrite) {
    const TemporaryFolder folder;
    const Path file = folder.path() / "a.plist";
    Dictionary fields = smallest;
    fields.merge({{"IdleTimeout", 0.5}, {"Entitlements", Dictionary{{"e", Array{1}}}}});
    *replaceFile(file, *plist::write(fields, plist::Format::xml));

    const Manifest manifest = Manifest::readFolder(folder.path())->at(0);
    EXPECT_EQ(manifest.program, folder.path() / "../a");
    EXPECT_EQ(manifest.idleTimeout, 500ms);
    EXPECT_EQ(manifest.entitlements.at("e"), Value(Array{1}));

    for (const Path& opened : {file, folder.path()}) {
        // 0720 gives the group write permission. Going back to 0700 after each turn means that the
        // second turn fails because of the folder alone.
        chmod(opened.c_str(), 0720);
        EXPECT_EQ(Manifest::readFolder(folder.path()).error().code, posix::notPermitted);
        chmod(opened.c_str(), 0700);
    }
}

}  // namespace
