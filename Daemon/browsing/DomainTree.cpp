/*
 * Sorts the domains so that outer ones come first, splits each name into its levels and hangs it
 * below the outermost domain already at the root, making nodes for the levels between.
 * childrenForNode then only looks up one table, keyed in lower case.
 */
#include "Daemon/browsing/DomainTree.h"

#include <algorithm>

#include "Daemon/browsing/NodeLists.h"
#include "Daemon/flicket/peers/DomainLabels.h"
#include "Daemon/status/ContactForms.h"
#include "platform/values/Text.h"

namespace {

// One level of a domain's name: "w" and "w.x.y".
struct DomainLevel {
    std::string label;  // without its escapes
    std::string_view suffix;
};

// The whole name first. A label that is too long or empty is the last.
std::vector<DomainLevel> levelsOf(std::string_view name) {
    // For "w.x.y" the suffixes are "w.x.y", "x.y" and "y".
    std::vector<DomainLevel> levels;
    for (std::optional rest = name; rest && !rest->empty();) {
        levels.push_back({.suffix = *rest});
        rest = GetNextLabel(*rest, levels.back().label);
    }
    return levels;
}

std::string displayNameForDomain(const std::vector<DomainLevel>& levels) {
    std::vector<std::string> labels;
    for (const DomainLevel& level : levels) labels.push_back(level.label);
    return join(labels, ".");
}

SFNodeRef domainNode(const std::string& displayName, std::string_view name, std::string_view parent) {
    // A name that is not UTF-8 gets an empty display name; the real name keeps it.
    const SFNodeRef node = SFNodeCreate(isUtf8(displayName) ? displayName : "", std::string(name));
    SFNodeAddKind(*node, kSFNodeKindDomain);
    node->domains = {node->realName};
    node->domain = parent;
    return node;
}

}  // namespace

DomainTree::DomainTree(const SFNameSet& domains) {
    std::vector<std::string_view> sorted(domains.begin(), domains.end());
    // So each comes after those in which it lies.
    std::ranges::stable_sort(sorted, [](auto a, auto b) { return std::is_lt(DomainComparatorFunction(a, b)); });
    for (const std::string_view domain : sorted) parseDomain(domain);
}

void DomainTree::parseDomain(std::string_view domain) {
    // Takes off the closing dot. A lone "." leaves nothing and is passed over.
    const std::string_view name = domain.substr(0, domain.size() - 1);
    const std::vector<DomainLevel> levels = levelsOf(name);
    if (levels.empty() || levels.size() > labelsMax) return;

    auto& ofRoot = children_[""];
    // Searched from the shortest suffix, so the match is the outermost domain.
    auto parent = std::find_if(levels.rbegin(), levels.rend(),
                               [&](const DomainLevel& level) { return ofRoot.contains(lowerCased(level.suffix)); });
    if (parent == levels.rend() || parent->suffix == name) {
        ofRoot[lowerCased(name)] = domainNode(displayNameForDomain(levels), name, {});
        return;
    }
    // With "x.y" at the root, "v.w.x.y" puts w below "x.y" and then v below "w.x.y". A level that
    // an earlier domain has made is kept, with its spelling.
    for (auto child = parent + 1; child != levels.rend(); parent = child++) {
        SFNodeRef& node = children_[lowerCased(parent->suffix)][lowerCased(child->label)];
        if (!node) node = domainNode(child->label, child->suffix, parent->suffix);
    }
}

SFNodeList DomainTree::childrenForNode(const SFNode& node) const {
    const bool isRoot = SFNodeIsRoot(node);
    if (!isRoot && !node.hasKind(kSFNodeKindDomain)) return {};
    const auto table = children_.find(isRoot ? "" : lowerCased(node.realName));
    return table == children_.end() ? SFNodeList{} : valuesOf(table->second);
}
