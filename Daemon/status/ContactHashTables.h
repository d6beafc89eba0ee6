#pragma once

#include <map>
#include <set>

#include "platform/contacts/Contact.h"

// The hashes of all contacts in memory, which the status monitor answers from while "FullyEnableNewHashing" is off.
struct ContactHashTables {
    explicit ContactHashTables(Contact ownCard);
    void add(const Contact& contact);  // a hash stays with the first contact that has it

    const std::string* find(std::string_view combinedHash) const;  // the contact's identifier
    bool containsShortHash(std::uint16_t hash) const { return shortHashes_.contains(hash); }

    const Contact meCard;

private:
    void addHandle(const Contact& contact, const std::string& text, std::string_view advertisedText);

    const std::string country_;
    std::map<Bytes, std::string> contacts_;
    std::set<std::uint16_t> shortHashes_;
};
