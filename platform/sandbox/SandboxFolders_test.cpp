/*
 * Builds a small folder tree around one permitted folder and checks which paths the sandbox opens,
 * creates and removes. The fixture lays out files, links and a pipe anew for each test, inside the
 * permitted folder and next to it. One test goes through a table of paths for reading. The other
 * follows new files from creation to being dropped or put in place, and makes sure that nothing
 * outside changes.
 */
#include "platform/sandbox/SandboxFolders.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace {

struct Sandbox : testing::Test {
    Sandbox() {
        *makeFolders(inside / "deep");
        *makeFolders(home / "inside too");
        for (const Path& file : {inside / "deep/file", home / "secret", home / "inside too/file"})
            *replaceFile(file, toBytes("content"));
        // Both links lead out of the permitted folder. One is met as the last name of a path, the
        // other in its middle.
        create_symlink(home / "secret", inside / "link");
        create_directory_symlink(home, inside / "door");
        mkfifo((inside / "pipe").c_str(), ownerOnlyFile);
    }

    // The order counts: members are initialised as declared, and each of these is built from the
    // one before it.
    const TemporaryFolder scratch;
    const Path home = scratch.path(), inside = home / "inside";
    const SandboxFolders sandbox{{inside}};
};

TEST_F(Sandbox, OpensOnlyRegularFilesInside) {
    // "inside too" begins with the text "inside", so comparing paths as plain text would let it
    // pass. The path of eleven characters holds a zero byte after "..", where a C function would
    // take it to end; its length is given so that the string keeps the rest.
    const std::pair<Path, int> cases[] = {
        {inside / "deep/file", 0},
        {inside / "deep/missing", posix::noSuchFile},
        {inside / "pipe", posix::invalidArgument},
        {inside / "deep", posix::invalidArgument},
        {home / "secret", posix::accessDenied},
        {home / "inside too/file", posix::accessDenied},
        {inside / "../secret", posix::accessDenied},
        {inside / "..", posix::accessDenied},
        {inside / "link", posix::accessDenied},
        {inside / "door/secret", posix::accessDenied},
        {inside / std::string("..\0x/secret", 11), posix::accessDenied},
        {"deep/file", posix::accessDenied},
        {"", posix::accessDenied},
    };
    for (const auto& [path, code] : cases) EXPECT_EQ(sandbox.open(path).error().code, code) << path;
    // The content has exactly seven bytes, so the limit itself is still allowed.
    EXPECT_EQ(*sandbox.open(inside / "deep/file")->readAll(7), toBytes("content"));
}

TEST_F(Sandbox, AFileAppearsWholeOrNotAtAllAndNeverOutside) {
    // The last path goes up twice from a folder that does not exist and would end at home / "new".
    for (const Path& path : {home / "new", inside / "door/new", inside / "made/../../new"})
        EXPECT_EQ(sandbox.create(path).error().code, posix::accessDenied) << path;
    EXPECT_EQ(sandbox.remove(inside / "door/secret").error().code, posix::accessDenied);

    *sandbox.create(inside / "a/b/dropped")->write(toBytes("half"));
    // The new file was dropped at the end of its statement without being put in place: the half is
    // gone, while the folders made for it stay.
    EXPECT_TRUE(is_empty(inside / "a/b"));

    // Putting a file in place replaces the link itself and does not write through it, so the file
    // it pointed to keeps its content.
    NewFile overLink = *sandbox.create(inside / "link");
    *overLink.write(toBytes("new"));
    *overLink.putInPlace();
    EXPECT_EQ(*readFile(inside / "link"), toBytes("new"));
    EXPECT_EQ(*readFile(home / "secret"), toBytes("content"));
}

}  // namespace
