/*
 * Checks how domains become a tree, how several sources fold into one node table, and which
 * servers reach the sidebar. The input nodes come from server(), and each outcome is written out
 * as compact text, so that one comparison covers content and order at once. The expected texts
 * therefore depend on the sorting and on the case of letters.
 */
#include "Daemon/browsing/DomainTree.h"
#include "Daemon/browsing/NodeTable.h"
#include "Daemon/browsing/Sidebar.h"
#include "Daemon/browsing/TestBrowsing.h"
#include "Daemon/status/SDStatusMonitor.h"

namespace {

// A NetBIOS node needs its name in two more fields: the table takes its key from netbiosName and
// copies secondaryName into a node that it joins.
SFNodeRef server(const std::string& name, std::string_view kind, std::string url = {}, Texts protocols = {}) {
    const SFNodeRef node = SFNodeCreate(name, name);
    SFNodeAddKind(*node, kind);
    node->url = std::move(url);
    node->protocols = std::move(protocols);
    if (kind == kSFNodeKindNetbios) node->netbiosName = node->secondaryName = name;
    return node;
}

// "x.y(w(v))"
std::string treeText(const DomainTree& tree, const SFNode& parent) {
    Texts children;
    // Each child must name just itself as its domains and its parent as the place where it lies,
    // apart from case. The recursion checks this on every level while it builds the text.
    for (const SFNodeRef& child : tree.childrenForNode(parent)) {
        EXPECT_EQ(child->domains, SFNameSet{child->realName});
        EXPECT_TRUE(equalIgnoringCase(child->domain, parent.realName));
        const std::string below = treeText(tree, *child);
        children.push_back(child->displayName + (below.empty() ? "" : '(' + below + ')'));
    }
    return join(children, " ");
}

TEST(DomainTree, HangsEachDomainBelowTheShortestThatItLiesIn) {
    // One label more than the limit. The last case expects such a domain, like the bare root, to
    // give no node.
    std::string endless;
    for (std::size_t labels = 0; labels <= DomainTree::labelsMax; ++labels) endless += "a.";
    const std::string longLabel(64, 'l');
    // In the first case v.w.x.y is not in the set, yet v appears as a step between w and u. In the
    // second, two spellings make one node. In the third, \032 is read as a space and the escaped
    // dot stays inside the label a.b. The label of 64 letters comes out with 63, and its domain
    // does not hang below x.
    const std::pair<SFNameSet, std::string> cases[] = {
        {{"u.v.w.x.y.", "w.x.y.", "x.y.", "p.q."}, "p.q x.y(w(v(u)))"},
        {{"X.Y.", "x.y.", "a.X.y."}, "x.y(a)"},
        {{R"(My\032Office.example.)", R"(a\.b.My\032Office.example.)"}, "My Office.example(a.b)"},
        {{"a." + longLabel + ".x.", "x."}, "a." + longLabel.substr(1) + " x"},
        {{endless, "."}, ""},
    };
    for (const auto& [domains, text] : cases)
        EXPECT_EQ(treeText(DomainTree(domains), *SFNodeCreateRoot(kSFBrowserKindNetwork)), text);
}

TEST(NodeTable, FoldsTheSourcesInTheirOrder) {
    // Kept by name to check at the end that the folding has left a source's node alone.
    const SFNodeRef netbiosAttic = server("attic", kSFNodeKindNetbios);
    NodeTable table;
    table.addHallonetChildren(
        {server("Attic", kSFNodeKindHallonet, "", {"smb"}), server("Screen", kSFNodeKindHallonet, "", {"vnc"})});
    // Has the key of the first Attic, so neither the spelling nor the SMB protocol of that one may
    // change.
    table.addHallonetChildren({server("ATTIC", kSFNodeKindHallonet)});
    // Attic announces smb and stays as it is. Screen announces only vnc, so it takes the NetBIOS
    // kind and the second name.
    table.addNetbiosChildren({netbiosAttic, server("screen", kSFNodeKindNetbios), server("old", kSFNodeKindNetbios)});
    table.addManagedChildren(
        {server("Office", kSFNodeKindManaged, "smb://files.example"), server("OLD", kSFNodeKindManaged, "smb://old")});
    // The first item finds Office through its URL and gives it a new real name. Away is local but
    // not seen, so it is left out. Attic is seen under smb and becomes recent; Screen is seen only
    // under vnc and does not.
    table.addConnectedChildren({server("files.example", kSFNodeKindConnected, "smb://files.example"),
                                server("Far", kSFNodeKindRecent, "smb://far.example"),
                                server("Away", kSFNodeKindRecent, "smb://Away._smb._tcp.local"),
                                server("Attic", kSFNodeKindRecent, "smb://Attic._smb._tcp.local"),
                                server("Screen", kSFNodeKindRecent, "smb://Screen._smb._tcp.local")});
    Texts found;
    for (const SFNodeRef& node : table.nodes())
        found.push_back(node->displayName + '/' + node->realName + '/' + node->secondaryName + ' ' +
                        join({node->kinds.begin(), node->kinds.end()}, "+"));
    // Sorted by key and not by real name: files.example still stands under office, after far.
    EXPECT_EQ(found,
              (Texts{"Attic/Attic/ Hallonet+Recent", "Far/Far/ Recent", "Office/files.example/ Connected+Managed",
                     "old/old/old Managed+Netbios", "Screen/Screen/screen Hallonet+Netbios"}));
    EXPECT_EQ(netbiosAttic->kinds, SFNameSet{"Netbios"});
}

TEST(Sidebar, RecentServersGetTheRoomThatTheOthersLeave) {
    // Three connected and three managed servers leave room for one of five recent ones, J, the
    // first by name; four and four leave none. One server of another kind, or one neighborhood, is
    // enough for the last entry.
    const struct {
        std::string connected, managed, recent, other;  // one server for each letter
        std::size_t neighborhoods;
        std::string sidebar;
    } cases[] = {
        {"cBa", "zyx", "nMlkJ", "o", 0, "a*,B*,c*,x,y,z,J,All…"},
        {"abcd", "wxyz", "r", "", 0, "a*,b*,c*,d*,w,x,y,z,All…"},
        {"", "", "", "o", 0, "All…"},
        {"", "", "", "", 1, "All…"},
        {"", "", "", "", 0, ""},
    };
    TestWorld world;
    world.addDevice().run([&] {
        for (const auto& c : cases) {
            SFNodeList servers;
            // The connected servers go in last although they lead the sidebar, so the expected
            // order cannot come from the input.
            for (const auto& [letters, kind] : {std::pair(c.other, kSFNodeKindHallonet),
                                                {c.recent, kSFNodeKindRecent},
                                                {c.managed, kSFNodeKindManaged},
                                                {c.connected, kSFNodeKindConnected}})
                for (const char letter : letters) servers.push_back(server({letter}, kind));
            EXPECT_EQ(
                listText(sidebarNodesFromServerNodes(servers, c.neighborhoods, *SDStatusMonitor::sharedMonitor())),
                c.sidebar);
        }
    });
}

}  // namespace
