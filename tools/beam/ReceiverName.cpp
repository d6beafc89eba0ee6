#include "tools/beam/ReceiverName.h"

#include <algorithm>

#include "platform/contacts/ContactStore.h"
#include "platform/values/Text.h"
#include "tools/beam/NearbyDevices.h"
#include "tools/cli/Commands.h"

namespace {

std::string_view standingOf(const SFNode& node) {
    if (node.hasKind(kSFNodeKindMe)) return ownStanding;
    return node.hasKind(kSFNodeKindUnknown) ? strangerStanding : contactStanding;
}

std::string inBrackets(std::string_view standing) { return " (" + std::string(standing) + ")"; }

// Whether a contact is listed by that name, perhaps with an address. Whoever has a lost device can call it so, too.
bool isContactsName(std::string_view name) {
    constexpr ContactKey keys[] = {ContactKey::fullName};
    bool isContacts = false;
    const auto read = ContactStore().enumerateContacts(keys, [&](Contact card) {
        card.middleName.clear();
        isContacts = cli::isCalled(card.fullName(), name.substr(0, name.find(" (")));
        return !isContacts;
    });
    return isContacts || !read;
}

}  // namespace

ReceiverName::ReceiverName(std::string_view text) : name_(text) {
    for (const std::string_view standing : {ownStanding, contactStanding, strangerStanding}) {
        const std::string ending = inBrackets(standing);
        if (text.size() <= ending.size() || !equalIgnoringCase(text.substr(text.size() - ending.size()), ending))
            continue;
        name_.resize(text.size() - ending.size());
        standing_ = standing;
    }
}

bool ReceiverName::isShownFor(const SFNode& node) const {
    return cli::isCalled(node.displayName, name_) || equalIgnoringCase(deviceText(node), name_);
}

bool ReceiverName::isSurely(const SFNode& named) const {
    if (isStranger(named)) return standing_ == strangerStanding;
    if (!named.hasKind(kSFNodeKindUnknown) && isShownFor(named)) return true;  // by a card of the user's
    if (named.hasKind(kSFNodeKindMe)) return !standing_.empty() || !isContactsName(name_);
    return standingOf(named) != contactStanding;
}

SFNodeList ReceiverName::among(const SFNodeList& nodes) const {
    SFNodeList sure, others;
    const auto add = [&](const SFNodeRef& node) {
        (node->hasKind(kSFNodeKindMe) || isSurely(*node) ? sure : others).push_back(node);
    };
    for (const SFNodeRef& node : nodes) {
        if (!standing_.empty() && standingOf(*node) != standing_) continue;
        if (isShownFor(*node)) {
            add(node);
            continue;
        }
        for (const SFNodeRef& device : node->siblingNodes.value_or(SFNodeList{node}))
            if (isShownFor(*device) || cli::isCalled(device->computerName, name_)) add(device);
    }
    return sure.empty() ? others : sure;
}

std::vector<std::string> ReceiverName::distinctNames(const SFNodeList& nodes,
                                                     const std::optional<ReceiverName>& asked) {
    std::vector<std::string> names;
    for (const SFNodeRef& node : nodes) {
        const bool wasAskedForByDevice = asked && standingOf(*node) == ownStanding && !asked->isShownFor(*node);
        names.push_back(wasAskedForByDevice ? node->computerName : deviceText(*node));
    }
    const auto isLikeFirst = [&](const SFNodeRef& node) { return standingOf(*node) == standingOf(*nodes.front()); };
    if (std::ranges::all_of(nodes, isLikeFirst)) return names;

    const std::vector<std::string> plain = names;
    for (std::size_t index = 0; index < nodes.size(); ++index) {
        const auto isSame = [&](std::string_view name) { return equalIgnoringCase(name, plain[index]); };
        const std::string_view standing = standingOf(*nodes[index]);
        if (standing == strangerStanding || names[index].ends_with(inBrackets(standing))) continue;
        if (std::ranges::count_if(plain, isSame) > 1 || (asked && isSame(asked->name_)))
            names[index] += inBrackets(standing);
    }
    return names;
}
