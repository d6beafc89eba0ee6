/*
 * Turns node records into dictionaries and back, compares them, and derives from their kinds what
 * they are. Two tables pair archive keys with members, so encode() and decode() walk the same
 * lists. Sibling nodes are read through unarchiveNodes() and unarchiveNode(), which lead back to
 * decode(). The predicates build on one another: a container is a neighbourhood or a server, and a
 * server must first be neither a person nor a share point.
 */
#include "vuvidir/SFNode.h"

#include <algorithm>
#include <tuple>

#include "platform/values/Archive.h"

namespace {

// A text member added to SFNode crosses an archive only if it stands here too. The keys are part
// of the archived form: after renaming one, data written under the old key reads as empty.
constexpr std::pair<std::string_view, std::string SFNode::*> textFields[] = {
    {"displayName", &SFNode::displayName},
    {"realName", &SFNode::realName},
    {"secondaryName", &SFNode::secondaryName},
    {"serviceName", &SFNode::serviceName},
    {"domain", &SFNode::domain},
    {"hostName", &SFNode::hostName},
    {"path", &SFNode::path},
    {"url", &SFNode::url},
    {"netbiosName", &SFNode::netbiosName},
    {"workgroup", &SFNode::workgroup},
    {"computerName", &SFNode::computerName},
    {"model", &SFNode::model},
    {"iconHash", &SFNode::iconHash},
    {"velmarID", &SFNode::velmarID},
    {"emailHash", &SFNode::emailHash},
    {"phoneHash", &SFNode::phoneHash},
    {"contactIdentifier", &SFNode::contactIdentifier},
    {"firstName", &SFNode::firstName},
    {"lastName", &SFNode::lastName},
    {"nickName", &SFNode::nickName},
    {"mountPoint", &SFNode::mountPoint},
    {"userName", &SFNode::userName},
    {"sharePointBrowserID", &SFNode::sharePointBrowserID},
};

constexpr std::pair<std::string_view, SFNameSet SFNode::*> setFields[] = {
    {"kinds", &SFNode::kinds},
    {"domains", &SFNode::domains},
    {"workgroups", &SFNode::workgroups},
};

bool hasAnyKind(const SFNode& node, std::initializer_list<std::string_view> kinds) {
    return std::ranges::any_of(kinds, [&](std::string_view kind) { return node.hasKind(kind); });
}

}  // namespace

std::string SFNode::description() const { return "<SFNode " + realName + " \"" + displayName + "\">"; }

Dictionary SFNode::encode() const {
    Dictionary fields{
        {"protocols", toArray(protocols)}, {"supportedMedia", supportedMedia}, {"connectionState", connectionState}};
    // Empty texts are left out, which loses nothing: decode() reads an absent key as empty.
    for (const auto& [key, field] : textFields)
        if (!(this->*field).empty()) fields[key] = this->*field;
    for (const auto& [key, field] : setFields) fields[key] = Array((this->*field).begin(), (this->*field).end());
    // Flags of 0 are written, for they differ from no flags.
    if (flags) fields["flags"] = *flags;
    if (portNumber) fields["portNumber"] = *portNumber;
    if (!color.empty()) fields["color"] = color;
    if (!mediaCapabilities.isNull()) fields["mediaCapabilities"] = mediaCapabilities;
    if (!iconData.empty()) fields["iconData"] = iconData;
    if (siblingNodes) {
        // A node may be among its own siblings, so theirs are left out.
        Array siblings;
        for (const auto& sibling : *siblingNodes) {
            // The copy lets the list be dropped without touching the sibling itself. With the list
            // kept, a node among its own siblings would be encoded without end.
            SFNode device = *sibling;
            device.siblingNodes.reset();
            siblings.push_back(archive(device));
        }
        fields["siblingNodes"] = std::move(siblings);
    }
    return fields;
}

std::optional<SFNode> SFNode::decode(const Dictionary& fields) {
    SFNode node;
    for (const auto& [key, field] : textFields) node.*field = fields.get(key, "");
    for (const auto& [key, field] : setFields)
        for (auto& name : textsIn(fields.at(key))) (node.*field).insert(std::move(name));
    node.protocols = textsIn(fields.at("protocols"));
    node.flags = fields.at("flags").to<std::uint64_t>();
    // A number that does not fit gives none: 70000 is over 65535.
    node.portNumber = fields.at("portNumber").to<std::uint16_t>();
    node.color = fields.get("color", Bytes{});
    node.supportedMedia = fields.get("supportedMedia", std::uint64_t{0});
    node.mediaCapabilities = fields.at("mediaCapabilities");
    node.iconData = fields.get("iconData", Bytes{});
    node.connectionState = fields.get("connectionState", std::int64_t{0});
    // Tells no list from an empty one: the member stays unset unless the field holds an array.
    if (fields.find<Array>("siblingNodes")) node.siblingNodes = unarchiveNodes(fields.at("siblingNodes"));
    return node;
}

SFNodeRef SFNodeCreate(std::string displayName, std::string realName) {
    auto node = std::make_shared<SFNode>();
    node->displayName = std::move(displayName);
    node->realName = std::move(realName);
    return node;
}

SFNodeRef SFNodeCreateCopy(const SFNode& node) { return std::make_shared<SFNode>(node); }

SFNodeRef SFNodeCreateRoot(std::string_view browserKind) {
    auto root = SFNodeCreate(std::string(browserKind), "");
    SFNodeAddKind(*root, kSFNodeKindRoot);
    SFNodeAddKind(*root, kSFNodeKindDomain);
    root->domains.emplace(kSFLocalDomain);
    if (browserKind == kSFBrowserKindNetwork) SFNodeAddKind(*root, kSFNodeKindWorkgroup);
    return root;
}

bool SFNodeEqual(const SFNode& a, const SFNode& b) { return a.realName == b.realName && a.domain == b.domain; }

// Orders by the two members that SFNodeEqual() compares, so the two functions must change
// together. Neither member may change while the node is a key in an ordered table, or lookups can
// miss it. Both references must be set, as they are followed unchecked.
bool SFNodeOrder::operator()(const SFNodeRef& a, const SFNodeRef& b) const {
    return std::tie(a->realName, a->domain) < std::tie(b->realName, b->domain);
}

bool SFNodeIsRoot(const SFNode& node) { return node.hasKind(kSFNodeKindRoot); }

bool SFNodeIsNeighborhood(const SFNode& node) {
    return hasAnyKind(node, {kSFNodeKindRoot, kSFNodeKindDomain, kSFNodeKindWorkgroup});
}

bool SFNodeIsServer(const SFNode& node) {
    // These outweigh the kinds below: Hallonet with Person is no server, nor is Connected with
    // Volume.
    if (node.hasKind(kSFNodeKindPerson) || SFNodeIsSharePoint(node)) return false;
    return hasAnyKind(node, {kSFNodeKindHallonet, kSFNodeKindNetbios, kSFNodeKindOptDisc, kSFNodeKindManaged,
                             kSFNodeKindRecent, kSFNodeKindConnected});
}

bool SFNodeIsSharePoint(const SFNode& node) { return hasAnyKind(node, {kSFNodeKindVolume, kSFNodeKindPrinter}); }

bool SFNodeIsContainer(const SFNode& node) { return SFNodeIsNeighborhood(node) || SFNodeIsServer(node); }

bool SFNodeIsMounted(const SFNode& node) { return !node.mountPoint.empty() || node.hasKind(kSFNodeKindConnected); }

void SFNodeAddKind(SFNode& node, std::string_view kind) { node.kinds.emplace(kind); }

void SFNodeRemoveKind(SFNode& node, std::string_view kind) { node.kinds.erase(std::string(kind)); }

void SFNodeAddProtocol(SFNode& node, std::string_view protocol) { node.protocols.emplace_back(protocol); }

void SFNodeRemoveProtocol(SFNode& node, std::string_view protocol) {
    // Takes out just the first match, as each finding added its own entry: smb, kfp, smb becomes
    // kfp, smb, and smb still counts as present.
    if (const auto found = std::ranges::find(node.protocols, protocol); found != node.protocols.end())
        node.protocols.erase(found);
}

std::vector<std::string> SFNodeCopyProtocols(const SFNode& node) {
    std::vector<std::string> protocols;
    // Searching the result keeps the order of first appearance, which a sorted set would lose:
    // smb, kfp, smb gives smb, kfp.
    for (const auto& protocol : node.protocols)
        if (std::ranges::find(protocols, protocol) == protocols.end()) protocols.push_back(protocol);
    return protocols;
}

SFNodeRef unarchiveNode(const Value& value) {
    auto node = unarchive<SFNode>(value);
    return node ? std::make_shared<SFNode>(std::move(*node)) : nullptr;
}

Array archiveNodes(const SFNodeList& nodes) {
    Array array;
    // Each reference must be set, as it is followed unchecked.
    for (const auto& node : nodes) array.push_back(archive(*node));
    return array;
}

SFNodeList unarchiveNodes(const Value& array) {
    SFNodeList nodes;
    // A value that is no array gives an empty list, and an element that is no node is skipped, so
    // an array of 1 and "a" gives an empty list too.
    if (const Array* values = array.as<Array>())
        for (const Value& value : *values)
            if (auto node = unarchiveNode(value)) nodes.push_back(std::move(node));
    return nodes;
}
