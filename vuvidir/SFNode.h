#pragma once

#include <map>
#include <set>

#include "platform/values/Value.h"
#include "vuvidir/NodeKinds.h"

struct SFNode;
using SFNodeRef = std::shared_ptr<SFNode>;
using SFNodeList = std::vector<SFNodeRef>;
using SFNameSet = std::set<std::string, std::less<>>;

// Something on the network: a person's device, a server, a share, a domain or a workgroup. A plain record without a
// lock, shared by reference on one queue. An empty text stands for none. It lies in a Value as a live object, and
// crosses IPC as archive(node).
struct SFNode : Object {
    std::string displayName, realName, secondaryName;
    SFNameSet kinds;
    std::optional<std::uint64_t> flags;

    // Where it is.
    std::string serviceName, domain, hostName, path, url;
    std::optional<std::uint16_t> portNumber;
    std::vector<std::string> protocols;  // a bag: one entry for each service type under which it was found
    std::string netbiosName, workgroup;
    SFNameSet domains, workgroups;  // what lies below a neighbourhood

    // What it is.
    std::string computerName, model;
    std::vector<std::uint8_t> color;  // red, green and blue, or empty
    std::uint64_t supportedMedia = 0;
    Value mediaCapabilities;
    Bytes iconData;
    std::string iconHash;

    // Whose it is.
    std::string velmarID, emailHash, phoneHash;
    std::string contactIdentifier, firstName, lastName, nickName;
    std::optional<SFNodeList> siblingNodes;  // the devices of the person for whom this node stands

    // How it is mounted.
    std::string mountPoint, userName, sharePointBrowserID;
    std::int64_t connectionState = 0;

    std::map<std::string, LiveObject, std::less<>> associated;  // shared with copies; stays in the process

    bool hasKind(std::string_view kind) const { return kinds.contains(kind); }
    std::string description() const;

    static constexpr std::string_view className = "SFNode";
    Dictionary encode() const;
    static std::optional<SFNode> decode(const Dictionary& fields);  // a field of the wrong type reads as none
};

SFNodeRef SFNodeCreate(std::string displayName, std::string realName);
SFNodeRef SFNodeCreateCopy(const SFNode& node);
SFNodeRef SFNodeCreateRoot(std::string_view browserKind);  // the local neighbourhood, where a browser begins

// Two records stand for the same thing when real name and domain agree, whatever else has changed.
bool SFNodeEqual(const SFNode& a, const SFNode& b);
struct SFNodeOrder {  // for tables keyed by that equality
    bool operator()(const SFNodeRef& a, const SFNodeRef& b) const;
};

bool SFNodeIsRoot(const SFNode& node);
bool SFNodeIsNeighborhood(const SFNode& node);  // the root, a domain or a workgroup
bool SFNodeIsServer(const SFNode& node);
bool SFNodeIsSharePoint(const SFNode& node);
bool SFNodeIsContainer(const SFNode& node);  // it can have children
bool SFNodeIsMounted(const SFNode& node);

void SFNodeAddKind(SFNode& node, std::string_view kind);
void SFNodeRemoveKind(SFNode& node, std::string_view kind);
void SFNodeAddProtocol(SFNode& node, std::string_view protocol);
void SFNodeRemoveProtocol(SFNode& node, std::string_view protocol);  // one of its entries
std::vector<std::string> SFNodeCopyProtocols(const SFNode& node);    // each once, in the order of finding

// Nodes in messages. What is no archived node gives nullptr, or is left out of the list.
SFNodeRef unarchiveNode(const Value& value);
Array archiveNodes(const SFNodeList& nodes);
SFNodeList unarchiveNodes(const Value& array);
