/*
 * Checks archiving, the reading of malformed fields, which kinds make a container, and how
 * repeated protocols are counted. The archive test goes through archived data, so it covers more
 * than encode() and decode() alone.
 */
#include "vuvidir/SFNode.h"

#include <gtest/gtest.h>

#include "platform/values/Archive.h"

TEST(SFNode, CrossesAnArchiveWithItsSiblings) {
    const auto node = SFNodeCreate("Ada", "0123456789ab");
    // Zero, so that the copy must tell flags that are set to 0 from none.
    node->flags = 0;
    node->iconData = {1, 2, 3};
    node->portNumber = 8770;
    SFNodeAddKind(*node, kSFNodeKindPerson);
    // The node lists itself, which tests that encoding ends. It also makes a reference cycle.
    node->siblingNodes = SFNodeList{node, SFNodeCreate("Ada", "ba9876543210")};

    const auto copy = unarchiveNode(*unarchivedValue(archivedData(archive(*node)), {SFNode::className}));
    // Breaks the cycle, without which the node would never be freed.
    node->siblingNodes.reset();

    ASSERT_TRUE(copy && copy->siblingNodes);
    EXPECT_TRUE(SFNodeEqual(*copy, *node));
    EXPECT_EQ(copy->displayName, "Ada");
    EXPECT_EQ(copy->flags, 0u);
    EXPECT_EQ(copy->portNumber, 8770);
    EXPECT_EQ(copy->iconData, node->iconData);
    EXPECT_EQ(copy->kinds, node->kinds);
    ASSERT_EQ(copy->siblingNodes->size(), 2u);
    EXPECT_EQ(copy->siblingNodes->back()->realName, "ba9876543210");
    EXPECT_FALSE(copy->siblingNodes->front()->siblingNodes);
}

TEST(SFNode, FieldsOfTheWrongTypeReadAsNone) {
    // 70000 is too big for a 16-bit port. The siblings are an array, so they give a list, though
    // an empty one.
    const auto node =
        SFNode::decode({{"realName", 5}, {"flags", "x"}, {"portNumber", 70000}, {"siblingNodes", Array{1, "a"}}});
    EXPECT_EQ(node->realName, "");
    EXPECT_FALSE(node->flags || node->portNumber);
    EXPECT_EQ(node->siblingNodes, SFNodeList{});
}

TEST(SFNode, OnlyNeighbourhoodsAndServersHaveChildren) {
    const std::pair<SFNameSet, bool> cases[] = {
        {SFNodeCreateRoot(kSFBrowserKindFlicket)->kinds, true},
        {{"Workgroup"}, true},
        {{"Hallonet"}, true},
        {{"Hallonet", "Person"}, false},
        {{"Connected", "Volume"}, false},
        {{}, false},
    };
    for (const auto& [kinds, container] : cases) {
        SFNode node;
        node.kinds = kinds;
        EXPECT_EQ(SFNodeIsContainer(node), container) << testing::PrintToString(kinds);
    }
}

TEST(SFNode, AProtocolStaysUntilItIsLostAsOftenAsFound) {
    SFNode node;
    for (const auto protocol : {kSFNodeProtocolSMB, kSFNodeProtocolKFP, kSFNodeProtocolSMB})
        SFNodeAddProtocol(node, protocol);
    EXPECT_EQ(SFNodeCopyProtocols(node), (std::vector<std::string>{"smb", "kfp"}));
    // One smb entry of two goes, so both names remain; the second removal takes the last.
    SFNodeRemoveProtocol(node, kSFNodeProtocolSMB);
    EXPECT_EQ(SFNodeCopyProtocols(node).size(), 2u);
    SFNodeRemoveProtocol(node, kSFNodeProtocolSMB);
    EXPECT_EQ(SFNodeCopyProtocols(node), std::vector<std::string>{"kfp"});
}
