/*
 * Checks the translation of mount sources into URLs and the reading of a mount table. The first
 * needs only strings. The second writes a table into a temporary folder and reads it through
 * SystemMountTable, so the machine's own mounts play no part.
 */
#include <gtest/gtest.h>

#include "platform/mounts/RemountURL.h"
#include "platform/mounts/SystemMountTable.h"

namespace {

// An empty URL stands for a source that gives none, such as a share without a host or a bracket
// that never closes. In "ana@office@[::1]:mail@home" the last @ before the host ends the user, so
// the earlier one is escaped.
TEST(RemountURL, NamesTheServerOfEachKindOfSource) {
    const struct {
        const char *fileSystem, *source, *url;
    } cases[] = {
        {"cifs", "//attic.local/My Music", "smb://attic.local/My%20Music"},
        {"smb3", "//fd00::1/share", "smb://[fd00::1]/share"},
        {"cifs", "///share", ""},
        {"nfs", "nas:/srv/a:b", "nfs://nas/srv/a%3Ab"},
        {"nfs4", "[fe80::1%eth0]:/", "nfs://[fe80::1%25eth0]/"},
        {"nfs", "[fe80::1", ""},
        {"fuse.sshfs", "ana@nas.example:/srv", "sftp://ana@nas.example/srv"},
        {"fuse.sshfs", "ana@office@[::1]:mail@home", "sftp://ana%40office@[::1]/mail%40home"},
        {"fuse.sshfs", "nas:", "sftp://nas"},
        {"fuse", "https://cloud.example:8443/dav", "https://cloud.example:8443/dav"},
        {"fuse", "file:///disk.img", ""},
        {"tmpfs", "nas:/srv", ""},
        {"ext4", "/dev/sda1", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(remountURL(c.fileSystem, c.source), c.url) << c.source;
}

TEST(SystemMountTable, ListsWhatThePathsLeadToAndNoOptions) {
    const TemporaryFolder folder;
    const Path file = folder.path() / "mountinfo";
    *replaceFile(file, asBytes(R"(1 1 8:1 / / rw - ext4 /dev/sda1 rw
2 1 0:2 / /My\040Music rw - cifs //attic/music rw,username=ana,password=secret
3 1 0:3 / /dvd ro - udf /dev/sr0 ro
4 1 0:4 / /under rw - nfs a:/ rw
5 4 0:5 / /under rw - tmpfs none rw
6 1 0:6 / /deep/er rw - tmpfs none rw
7 6 0:7 / /deep/er/still rw - nfs b:/ rw
8 1 0:8 / /deep rw - tmpfs none rw
9 8 0:9 / /deep/er rw - fuse.sshfs c:/srv rw
)"));
    // Mount 5 covers 4 at the same path. Mount 8 on /deep hides 6, and with it 7, which stands on
    // 6; 9 stands on 8 and so remains.
    EXPECT_EQ(
        *SystemMountTable(file).volumes(),
        (std::vector<MountedVolume>{{"/"},
                                    {"/My Music", "smb://attic/music"},
                                    {.path = "/dvd", .isOptical = true},
                                    {"/under"},
                                    {"/deep"},
                                    {.path = "/deep/er", .remountURL = "sftp://c/srv", .isServedByProcess = true}}));
    EXPECT_FALSE(SystemMountTable(folder.path() / "missing").volumes());
}

}  // namespace
