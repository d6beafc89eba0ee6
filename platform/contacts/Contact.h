#pragma once

#include "platform/values/Bytes.h"

// What can be fetched of a contact, besides its identifier.
enum class ContactKey {
    fullName,  // all that Contact::fullName() needs
    namePrefix,
    givenName,
    middleName,
    familyName,
    previousFamilyName,
    nameSuffix,
    nickname,
    organizationName,
    imageData,
    imageDataAvailable,
    thumbnailImageData,
    type,
    phoneNumbers,
    emailAddresses,
    postalAddresses,
    instantMessageAddresses,
};
using ContactKeys = std::span<const ContactKey>;

inline constexpr ContactKey allContactKeys[] = {
    ContactKey::fullName,
    ContactKey::namePrefix,
    ContactKey::givenName,
    ContactKey::middleName,
    ContactKey::familyName,
    ContactKey::previousFamilyName,
    ContactKey::nameSuffix,
    ContactKey::nickname,
    ContactKey::organizationName,
    ContactKey::imageData,
    ContactKey::imageDataAvailable,
    ContactKey::thumbnailImageData,
    ContactKey::type,
    ContactKey::phoneNumbers,
    ContactKey::emailAddresses,
    ContactKey::postalAddresses,
    ContactKey::instantMessageAddresses,
};

// One card of the user's address book. What was not fetched is empty.
struct Contact {
    enum class Type { person, organization };

    std::string identifier;
    std::string namePrefix, givenName, middleName, familyName, previousFamilyName, nameSuffix;
    std::string nickname, organizationName;
    Bytes imageData, thumbnailImageData;
    bool imageDataAvailable = false;
    Type type = Type::person;
    std::vector<std::string> phoneNumbers, emailAddresses, postalAddresses;
    std::vector<std::string> instantMessageAddresses;  // the user names

    // The name to show; empty when the card has none.
    std::string fullName() const;
    std::string description() const;

    bool operator==(const Contact&) const = default;
};
