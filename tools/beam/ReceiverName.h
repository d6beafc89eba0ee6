#pragma once

#include "vuvidir/SFNode.h"

// What the user calls a device. Anybody can call a device anything, so where there are accounts only these surely have
// the name: a contact who is shown by it, an own device, unless a contact has it too, and a stranger who is asked for
// as "Ann (not a contact)". Of several, "Ann (contact)" or "Ann (your own device)" means one.
class ReceiverName {
public:
    explicit ReceiverName(std::string_view text);

    SFNodeList among(const SFNodeList& nodes) const;  // those who surely have it, or else all who do
    bool isSurely(const SFNode& named) const;

    // What to call each of the nodes that are near, or of those that have the name `asked`, to tell them apart.
    static std::vector<std::string> distinctNames(const SFNodeList& nodes, const std::optional<ReceiverName>& asked);

private:
    bool isShownFor(const SFNode& node) const;

    std::string name_;
    std::string_view standing_;  // empty: any
};
