#include "Daemon/browsing/TestBrowsing.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/values/Archive.h"
#include "vuvidir/SFOperation.h"

namespace {

using Ejecter = TestBrowsing;

TEST_F(Ejecter, EndsOnceAndUnmountsOnlyNetworkVolumesOfTheNode) {
    const auto busy = posixError(posix::busy), refused = posixError(posix::notPermitted);
    const std::string all = "/a /a/inner /b /den /tmp";
    const struct {
        const char* name;
        std::string_view kind;
        std::string realName, mountPoint, protocol;
        std::map<Path, Error> refusals;
        std::string end, left;
        Error failure = {};
    } cases[] = {
        {"a server", kSFNodeKindConnected, "nas", "", "smb", {}, "9 3", "/den /tmp"},
        {"named since", kSFNodeKindConnected, "den.local", "", "smb", {}, "9 1", "/a /a/inner /b /tmp"},
        {"two fail",
         kSFNodeKindConnected,
         "nas",
         "",
         "smb",
         {{"/b", busy}, {"/a", refused}},
         "10 16",
         "/a /b /den /tmp"},
        {"nothing can be listed",
         kSFNodeKindConnected,
         "nas",
         "",
         "smb",
         {},
         "10 -1",
         all,
         posixError(posix::tryAgain)},
        {"gone already", kSFNodeKindConnected, "other", "", "smb", {}, "9 0", all},
        {"not mounted", kSFNodeKindHallonet, "nas", "", "smb", {}, "9 0", all},
        {"its discs", kSFNodeKindConnected, "nas", "", "optdisc", {}, "9 0", all},
        {"no protocol", kSFNodeKindConnected, "nas", "", "", {}, "10 -2", all},
        {"a share", kSFNodeKindVolume, "", "file:///b/", "smb", {}, "9 1", "/a /a/inner /den /tmp"},
        {"a share that has gone", kSFNodeKindVolume, "", "/c", "smb", {}, "9 1", all},
        {"a local volume", kSFNodeKindVolume, "", "/a/../tmp", "smb", {}, "10 -1", all},
        {"a server's local volume", kSFNodeKindConnected, "other", "/tmp", "smb", {}, "10 -1", all},
        {"no path", kSFNodeKindVolume, "", "b", "smb", {}, "10 -1", all},
        {"neither server nor share", kSFNodeKindPerson, "", "/b", "smb", {}, "10 -1", all},
    };
    daemon.run([] { SDStatusMonitor::sharedMonitor()->setServerNameForHost("nas", "den.local"); });
    Texts ends;
    const auto ended = [&ends](SFOperationEvent event, const Dictionary& results) {
        const auto error = unarchive<Error>(results.at(kSFOperationErrorKey));
        EXPECT_TRUE(error || !SFNodeIsMounted(*results.at(kSFOperationNodeKey).object<SFNode>()));
        ends.push_back(formatText("%d %d", event, error ? error->code : results.get(kSFOperationVolumesEjectedKey, 0)));
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        for (const char* path : {"/a", "/a/inner", "/b"}) mounts->mount({path, "smb://nas/share"});
        mounts->mount({"/den", "smb://den.local/share"});
        mounts->mount({"/tmp"});
        mounts->refusals = c.refusals;
        mounts->failure = c.failure;

        const SFNodeRef node = SFNodeCreate("", c.realName);
        SFNodeAddKind(*node, c.kind);
        node->url = "smb://" + c.realName;
        node->mountPoint = c.mountPoint;
        app.run([&] {
            auto& operation = app.keep(std::make_unique<SFOperation>(kSFOperationKindEjecter, ended));
            operation->setProperty(node, kSFOperationNodeKey);
            operation->setProperty(c.protocol, kSFOperationProtocolKey);
            operation->resume();
        });
        world.advance(1min);
        EXPECT_EQ(std::exchange(ends, {}), Texts{c.end});
        mounts->failure = {};
        Texts left;
        for (const MountedVolume& volume : mounts->volumes().valueOr({})) left.push_back(volume.path);
        EXPECT_EQ(join(left, " "), c.left);
        EXPECT_EQ(mounts->watcherCount(), 0u);
    }
}

}  // namespace
