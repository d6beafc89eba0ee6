#pragma once

#include "vuvidir/SFNode.h"

// Browsable domains as nodes. One that lies in another hangs below it, label by label; the others are children of the
// root under their whole name. Letter case does not count.
class DomainTree {
public:
    static constexpr std::size_t labelsMax = 128;  // a longer domain is passed over

    DomainTree() = default;
    explicit DomainTree(const SFNameSet& domains);  // each with its dot at the end

    SFNodeList childrenForNode(const SFNode& node) const;

private:
    void parseDomain(std::string_view domain);

    // By the parent's name, which is empty for the root, and then by the child's. Both in lower case.
    std::map<std::string, std::map<std::string, SFNodeRef>> children_;
};
