#include "Daemon/flicket/peers/PeerNames.h"

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/contacts/ContactStore.h"
#include "platform/values/Text.h"

namespace {

std::string nameWithoutMiddleName(Contact contact) {
    contact.middleName.clear();
    return contact.fullName();
}

}  // namespace

bool hasFirstAddressOf(const Contact& contact, std::string_view provedHashes) {
    const std::vector<std::string> texts = provableTexts(contact);
    return !texts.empty() && provedHashes.find(combinedHashOf({texts.front()})) != provedHashes.npos;
}

std::optional<Contact> contactForNode(const SFNode& node) {
    if (node.velmarID.empty() || node.accountIdentifier.empty()) return {};
    return SDStatusMonitor::sharedMonitor()->contactForEmailHash(node.emailHash, node.phoneHash);
}

std::optional<std::string> contactsAccountForNode(const SFNode& node) {
    return contactForNode(node) ? std::optional(node.accountIdentifier) : std::nullopt;
}

bool personIsMe(const SFNode& node) {
    return !node.accountIdentifier.empty() &&
           node.accountIdentifier == SDStatusMonitor::sharedMonitor()->myVelmarIDCommonName();
}

std::string provedHashesOf(const SFNode& node) { return node.emailHash + "," + node.phoneHash; }

bool isMeantByNameOf(const Contact& contact, std::string_view provedHashes) {
    constexpr ContactKey keys[] = {ContactKey::fullName, ContactKey::emailAddresses, ContactKey::phoneNumbers};
    const std::string name = nameWithoutMiddleName(contact);
    bool isMeant = true;
    const auto read = ContactStore().enumerateContacts(keys, [&](const Contact& card) {
        isMeant = !equalIgnoringCase(nameWithoutMiddleName(card), name) || hasFirstAddressOf(card, provedHashes);
        return isMeant;
    });
    return read && isMeant;
}

bool multipleNodesForSamePerson(const SFNodeList& nodes, const SFNode& node, bool& sameModel) {
    sameModel = false;
    const auto account = contactsAccountForNode(node);
    if (!account) return false;

    int count = 0;
    for (const SFNodeRef& other : nodes) {
        if (contactsAccountForNode(*other) != account) continue;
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
    std::optional<Contact> known = contactForNode(node);
    if (known && SDStatusMonitor::sharedMonitor()->contactIsBlocked(*known)) known.reset();  // is shown as a stranger
    const Contact contact = known.value_or(Contact{});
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
        if (!personIsMe(node) && !isMeantByNameOf(contact, provedHashesOf(node)))
            node.displayName += " (" + node.velmarID + ")";
        updateSecondaryNameForNode(node, nodes);
        SFNodeRemoveKind(node, kSFNodeKindUnknown);
    }
    setIconForNode(node, cache, vibrant);
}
