/*
 * Turns what the user typed for a receiver into the nearby devices it stands for, and gives
 * devices names that tell them apart. The constructor splits the text into a name and an optional
 * standing and looks the name up in KnownNames; among() uses both to decide which nodes may match.
 * distinctNames() writes the bracketed endings that the constructor reads, so the two must keep
 * the same form.
 */
#include "tools/beam/ReceiverName.h"

#include <algorithm>

#include "platform/values/Text.h"
#include "tools/beam/NearbyDevices.h"
#include "vuvidir/KnownNames.h"

namespace {

// What a device is to the user.
constexpr std::string_view ownStanding = "your own device", contactStanding = "contact",
                           strangerStanding = kNotAContact;

std::string_view standingOf(const SFNode& node) {
    if (node.hasKind(kSFNodeKindMe)) return ownStanding;
    return node.hasKind(kSFNodeKindUnknown) ? strangerStanding : contactStanding;
}

std::string inBrackets(std::string_view standing) { return " (" + std::string(standing) + ")"; }

}  // namespace

ReceiverName::ReceiverName(std::string_view text) : name_(text) {
    for (const std::string_view standing : {ownStanding, contactStanding, strangerStanding}) {
        const std::string ending = inBrackets(standing);
        // A text that is nothing but an ending stays a name. Of "Ann (contact)", 13 letters less
        // the ending's 10 leave "Ann".
        if (text.size() <= ending.size() || !equalIgnoringCase(text.substr(text.size() - ending.size()), ending))
            continue;
        name_.resize(text.size() - ending.size());
        // This views a constant, not the caller's text, so it stays valid after the constructor.
        standing_ = standing;
    }
    const KnownNames known;
    namesContact_ = (standing_.empty() || standing_ == contactStanding) && known.isContacts(name_);
    namesKnown_ = namesContact_ || (standing_.empty() && known.isOwnDevices(name_));
}

bool ReceiverName::isShownFor(const SFNode& node) const {
    return equalIgnoringCase(node.displayName, name_) || equalIgnoringCase(deviceText(node), name_);
}

SFNodeList ReceiverName::among(const SFNodeList& nodes) const {
    SFNodeList named;
    for (const SFNodeRef& node : nodes) {
        const std::string_view standing = standingOf(*node);
        if (!standing_.empty() && standing != standing_) continue;
        // A stranger's shown name is not enough. Strangers go on to the computer names below, and
        // not even there once the name is known as a contact's or an own device's.
        if (standing != strangerStanding && isShownFor(*node)) {
            named.push_back(node);
        } else if (!namesKnown_ || standing == ownStanding) {
            for (const SFNodeRef& device : node->siblingNodes.value_or(SFNodeList{node}))
                if (equalIgnoringCase(device->computerName, name_) ||
                    equalIgnoringCase(shownTitle(device->computerName), name_))
                    named.push_back(device);
        }
    }
    return named;
}

std::vector<std::string> ReceiverName::distinctNames(const SFNodeList& nodes,
                                                     const std::optional<ReceiverName>& asked) {
    std::vector<std::string> names;
    for (const SFNodeRef& node : nodes) {
        // An own device that does not show the asked name was found by its computer name, so it is
        // called by that.
        const bool wasAskedForByDevice = asked && standingOf(*node) == ownStanding && !asked->isShownFor(*node);
        names.push_back(wasAskedForByDevice ? node->computerName : deviceText(*node));
    }
    const auto isLikeFirst = [&](const SFNodeRef& node) { return standingOf(*node) == standingOf(*nodes.front()); };
    // Without nodes this holds at once, and front() is not called.
    if (std::ranges::all_of(nodes, isLikeFirst)) return names;

    // Duplicates are counted among the names without endings, since the loop changes `names` as it
    // goes.
    const std::vector<std::string> plain = names;
    for (std::size_t index = 0; index < nodes.size(); ++index) {
        const auto isSame = [&](std::string_view name) { return equalIgnoringCase(name, plain[index]); };
        const std::string_view standing = standingOf(*nodes[index]);
        if (names[index].ends_with(inBrackets(standing))) continue;
        if (standing == strangerStanding || std::ranges::count_if(plain, isSame) > 1 || (asked && isSame(asked->name_)))
            names[index] += inBrackets(standing);
    }
    return names;
}
