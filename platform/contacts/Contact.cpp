/*
 * Derives the one name that a contact is shown by; an organization without an organization name is
 * named like a person.
 */
#include "platform/contacts/Contact.h"

#include "platform/values/Text.h"

std::string Contact::fullName() const {
    if (type == Type::organization && !organizationName.empty()) return organizationName;
    std::vector<std::string> parts{namePrefix, givenName, middleName, familyName, nameSuffix};
    // Empty parts would leave stray spaces.
    std::erase(parts, "");
    if (!parts.empty()) return join(parts, " ");
    return nickname.empty() ? organizationName : nickname;
}

std::string Contact::description() const { return "<Contact " + identifier + " \"" + fullName() + "\">"; }
