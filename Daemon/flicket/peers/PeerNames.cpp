#include "Daemon/flicket/peers/PeerNames.h"

#include "Daemon/status/SDStatusMonitor.h"

namespace {

std::optional<SDVelmarIDVerifiedIdentity> identityOf(const SFNode& node) {
    if (node.velmarID.empty()) return {};
    return SDStatusMonitor::sharedMonitor()->verifiedIdentityForVelmarID(node.velmarID);
}

std::string nameWithoutMiddleName(Contact contact) {
    contact.middleName.clear();
    return contact.fullName();
}

}  // namespace

std::optional<Contact> contactForNode(const SFNode& node) {
    if (!identityOf(node)) return {};
    return SDStatusMonitor::sharedMonitor()->contactForEmailHash(node.emailHash, node.phoneHash);
}

std::optional<std::string> contactIdentifierForNode(const SFNode& node) {
    const auto contact = contactForNode(node);
    return contact ? std::optional(contact->identifier) : std::nullopt;
}

bool personIsMe(const SFNode& node) {
    const auto identity = identityOf(node);
    return identity && !identity->accountIdentifier.empty() &&
           identity->accountIdentifier == SDStatusMonitor::sharedMonitor()->myVelmarIDCommonName();
}

bool multipleNodesForSamePerson(const SFNodeList& nodes, const SFNode& node, bool& sameModel) {
    sameModel = false;
    const auto contact = contactIdentifierForNode(node);
    if (!contact) return false;

    int count = 0;
    for (const SFNodeRef& other : nodes) {
        if (contactIdentifierForNode(*other) != contact) continue;
        ++count;
        sameModel = !node.model.empty() && other->model == node.model && !SFNodeEqual(*other, node);
        if (sameModel) return true;
    }
    return count > 1;
}

void updateSecondaryNameForNode(SFNode& node, const SFNodeList& nodes) {
    const bool me = personIsMe(node);
    bool sameModel = false;
    const bool several = multipleNodesForSamePerson(nodes, node, sameModel);
    if (node.displayName == node.computerName || (!several && !me) || SDStatusMonitor::sharedMonitor()->coalesceMe())
        node.secondaryName.clear();
    else
        node.secondaryName = sameModel ? node.computerName : node.model;

    if (me)
        SFNodeAddKind(node, kSFNodeKindMe);
    else
        SFNodeRemoveKind(node, kSFNodeKindMe);
}

void setDisplayNamesAndIconForNode(SFNode& node, const SFNodeList& nodes, const IconCache& cache, Vibrant vibrant) {
    const Contact contact = contactForNode(node).value_or(Contact{});
    node.contactIdentifier = contact.identifier;
    node.firstName = contact.givenName;
    node.lastName = contact.familyName;
    node.nickName = contact.nickname;

    node.displayName = nameWithoutMiddleName(contact);
    if (node.displayName.empty()) {
        SFNodeAddKind(node, kSFNodeKindUnknown);
        node.displayName = node.computerName;
        node.secondaryName.clear();
    } else {
        updateSecondaryNameForNode(node, nodes);
        SFNodeRemoveKind(node, kSFNodeKindUnknown);
    }
    setIconForNode(node, cache, vibrant);
}
