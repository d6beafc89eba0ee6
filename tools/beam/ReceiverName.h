#pragma once

#include "vuvidir/SFNode.h"

// What the user calls a device. Anybody can call a device anything, so a contact's name means only the devices that
// prove to be that contact's, and the user's own; and the name of an own device, only that one. Of several that have
// the name, "Ann (contact)", "Ann (your own device)" or "Ann (not a contact)" means one.
class ReceiverName {
public:
    explicit ReceiverName(std::string_view text);

    SFNodeList among(const SFNodeList& nodes) const;
    bool namesContact() const { return namesContact_; }
    bool namesKnown() const { return namesKnown_; }  // a contact or an own device

    // What to call each of the nodes that are near, or of those that have the name `asked`, to tell them apart.
    static std::vector<std::string> distinctNames(const SFNodeList& nodes, const std::optional<ReceiverName>& asked);

private:
    bool isShownFor(const SFNode& node) const;

    std::string name_;
    std::string_view standing_;  // empty: any
    bool namesContact_, namesKnown_;
};
