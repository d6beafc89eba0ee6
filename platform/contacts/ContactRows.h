#pragma once

#include "platform/contacts/ContactStore.h"
#include "platform/database/Database.h"

// How contacts lie in the tables `contact` and `handle`.

// Reads the given keys of the contacts that meet a condition, in the order of their identifiers.
class ContactReader {
public:
    static Result<ContactReader> prepare(sql::Database& database, ContactKeys keys, const char* condition);

    // The arguments are those of the condition.
    Result<void> read(const Array& arguments, const ContactStore::Visitor<Contact>& visit);
    Result<std::optional<Contact>> readFirst(const Array& arguments);

private:
    ContactReader(std::vector<ContactKey> keys, sql::Statement contacts, sql::Statement handles);
    Result<Contact> contactIn(const sql::Statement& row);

    std::vector<ContactKey> keys_;
    sql::Statement contacts_, handles_;
};

Result<void> insertContact(sql::Database& database, const Contact& contact, ContactStore::Blocked blocked);
Result<bool> deleteContact(sql::Database& database, std::string_view identifier);  // whether there was one
