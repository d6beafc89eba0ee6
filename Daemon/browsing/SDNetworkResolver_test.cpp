#include <gtest/gtest.h>

#include "Daemon/browsing/BrowsingRows.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/flicket/peers/TestPeers.h"
#include "platform/values/Archive.h"
#include "vuvidir/SFOperation.h"

namespace {

TEST(NetworkResolver, EveryOperationEndsWithAnAddressOrAnError) {
    std::vector<std::string> ends;
    TestPeers peers;
    installConveyd(peers.phone, {addBrowsingRows});
    TestProgram& app = entitledClient(peers.phone);
    peers.publish({"The Den", "_optdisc._tcp.", "local"}, {{"path", "/disk1"}});
    peers.publish({"Attic", "_smb._tcp.", "local"});

    const struct {
        const char* name;
        std::string protocol, serviceName, url;
        Error discoveryFailure;
        std::string end;
    } cases[] = {
        {"by its service", "optdisc", "The Den", "", {}, "http://others.local:8080/disk1"},
        {"by its URL",
         "optdisc",
         "",
         "http://The%20Den._optdisc._tcp.local/a%20b",
         {},
         "http://others.local:8080/a%20b"},
        {"a plain URL", "optdisc", "", "http://den.example/disk", {}, "http://den.example/disk"},
        {"nothing to go by", "optdisc", "", "", {}, "SFNodeError -2"},
        {"no protocol", "", "The Den", "", {}, "SFNodeError -2"},
        {"a file server", "smb", "Attic", "", {}, "smb://others.local:8080"},
        {"a file server with its URL", "smb", "Attic", "smb://attic", {}, "smb://attic"},
        {"a server without an address", "smb", "", "", {}, "SFNodeError -1"},
        {"an unknown protocol", "gopher", "Attic", "", {}, "SFNodeError -2"},
        {"discovery fails", "optdisc", "The Den", "", discoveryError::make(discoveryError::unknown), "SFNodeError -1"},
    };
    const auto ended = [&ends](SFOperationEvent event, const Dictionary& results) {
        const Error error = unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{});
        ends.push_back(event == kSFOperationEventFinished ? results.at(kSFOperationNodeKey).object<SFNode>()->url
                                                          : error.domain + " " + std::to_string(error.code));
    };
    for (const auto& c : cases) {
        const SFNodeRef node = SFNodeCreate("", "node");
        if (!c.protocol.empty()) SFNodeAddProtocol(*node, c.protocol);
        node->serviceName = c.serviceName;
        node->domain = "local";
        node->url = c.url;
        peers.phoneDiscovery->fail(c.discoveryFailure);
        app.run([&] {
            auto& operation = app.keep(std::make_unique<SFOperation>(kSFOperationKindResolver, ended));
            operation->setProperty(node, kSFOperationNodeKey);
            operation->resume();
        });
        peers.world.advance(1min);
        EXPECT_EQ(std::exchange(ends, {}), std::vector{c.end}) << c.name;
    }
}

}  // namespace
