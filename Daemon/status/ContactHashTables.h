#pragma once

#include <map>
#include <set>

#include "platform/contacts/Contact.h"

// The hashes of all contacts in memory, which the status monitor answers from while "FullyEnableNewHashing" is off.
struct ContactHashTables {
    struct Handle {
        std::string contactIdentifier, addressOrNumber;
    };

    explicit ContactHashTables(Contact ownCard);
    void add(const Contact& contact);  // a hash stays with the first contact that has it

    const Handle* find(std::string_view combinedHash) const;
    bool containsShortHash(std::uint16_t hash) const { return shortHashes_.contains(hash); }

    const Contact meCard;

private:
    void addHandle(const Contact& contact, const std::string& text, std::string_view advertisedText);

    const std::string country_;
    std::map<Bytes, Handle> handles_;
    std::set<std::uint16_t> shortHashes_;
};
