/*
 * Turns contacts into rows of the tables contact and handle, and back. One list of columns and one
 * of handle kinds drive both directions. prepare() builds a SELECT of just the wanted columns,
 * contactIn() walks the same list in the same order to pick them out again and adds the handles,
 * and read() and readFirst() run the query. insertContact() and deleteContact() issue several
 * statements each and count on the caller's transaction to hold them together.
 */
#include "platform/contacts/ContactRows.h"

#include <algorithm>

namespace {

// name goes into the SELECT as it stands and may be an expression; where value is set it must be a
// real column, because insertContact() writes to it.
struct Column {
    ContactKey key;
    const char* name;
    void (*read)(Contact&, const sql::Statement& row, int column);
    Value (*value)(const Contact&);  // nullptr: it follows from the others
    bool isInFullName = false;
};

// The member is a template argument, so the lambdas capture nothing and can become plain function
// pointers.
template <std::string Contact::*member>
constexpr Column textColumn(ContactKey key, const char* name, bool isInFullName = true) {
    return {key, name, [](Contact& contact, const sql::Statement& row, int at) { contact.*member = row.text(at); },
            [](const Contact& contact) { return Value(contact.*member); }, isInFullName};
}

template <Bytes Contact::*member>
constexpr Column bytesColumn(ContactKey key, const char* name) {
    return {key, name, [](Contact& contact, const sql::Statement& row, int at) { contact.*member = row.bytes(at); },
            [](const Contact& contact) { return Value(contact.*member); }};
}

// imageDataAvailable is computed in the query, so asking for it does not bring the image along.
// type belongs to the full name because Contact::fullName() decides by it.
constexpr Column columns[] = {
    textColumn<&Contact::namePrefix>(ContactKey::namePrefix, "prefix"),
    textColumn<&Contact::givenName>(ContactKey::givenName, "given"),
    textColumn<&Contact::middleName>(ContactKey::middleName, "middle"),
    textColumn<&Contact::familyName>(ContactKey::familyName, "family"),
    textColumn<&Contact::previousFamilyName>(ContactKey::previousFamilyName, "previous_family", /*isInFullName=*/false),
    textColumn<&Contact::nameSuffix>(ContactKey::nameSuffix, "suffix"),
    textColumn<&Contact::nickname>(ContactKey::nickname, "nickname"),
    textColumn<&Contact::organizationName>(ContactKey::organizationName, "organization"),
    bytesColumn<&Contact::imageData>(ContactKey::imageData, "image"),
    bytesColumn<&Contact::thumbnailImageData>(ContactKey::thumbnailImageData, "thumbnail"),
    {ContactKey::imageDataAvailable, "length(image) > 0",
     [](Contact& contact, const sql::Statement& row, int at) { contact.imageDataAvailable = row.integer(at); },
     nullptr},
    {.key = ContactKey::type,
     .name = "type",
     .read = [](Contact& contact, const sql::Statement& row, int at) { contact.type = Contact::Type(row.integer(at)); },
     .value = [](const Contact& contact) { return Value(static_cast<int>(contact.type)); },
     .isInFullName = true},
};

struct HandleKind {
    ContactKey key;
    std::string_view name;
    std::vector<std::string> Contact::*values;
};

constexpr HandleKind handleKinds[] = {
    {ContactKey::phoneNumbers, "phone", &Contact::phoneNumbers},
    {ContactKey::emailAddresses, "email", &Contact::emailAddresses},
    {ContactKey::postalAddresses, "postal", &Contact::postalAddresses},
    {ContactKey::instantMessageAddresses, "im", &Contact::instantMessageAddresses},
};

bool holds(ContactKeys keys, ContactKey key) { return std::ranges::find(keys, key) != keys.end(); }

bool isWanted(const Column& column, ContactKeys keys) {
    return holds(keys, column.key) || (column.isInFullName && holds(keys, ContactKey::fullName));
}

}  // namespace

ContactReader::ContactReader(std::vector<ContactKey> keys, sql::Statement contacts, sql::Statement handles)
    : keys_(std::move(keys)), contacts_(std::move(contacts)), handles_(std::move(handles)) {}

// condition becomes part of the SQL as it stands; values belong in its ? places and come with the
// arguments of read().
Result<ContactReader> ContactReader::prepare(sql::Database& database, ContactKeys keys, const char* condition) {
    std::string names = "id";
    for (const Column& column : columns)
        if (isWanted(column, keys)) names.append(", ").append(column.name);
    auto contacts = TRY(database.prepare("SELECT " + names + " FROM contact WHERE " + condition + " ORDER BY id"));
    auto handles = TRY(database.prepare("SELECT kind, value FROM handle WHERE contact = ? ORDER BY kind, position"));
    return ContactReader({keys.begin(), keys.end()}, std::move(contacts), std::move(handles));
}

Result<Contact> ContactReader::contactIn(const sql::Statement& row) {
    Contact contact{row.text(0)};
    int place = 0;
    // Asks isWanted() just as prepare() did, so that the places agree. For the key fullName alone,
    // id is at 0, prefix at 1 and type, after seven name columns, at 8.
    for (const Column& column : columns)
        if (isWanted(column, keys_)) column.read(contact, row, ++place);

    // Runs once for each contact, while contacts_ is still in the middle of its rows, and so needs
    // a statement of its own. The order by position brings the values back as they were saved.
    TRY(handles_.run({contact.identifier}, [&](const sql::Statement& handle) {
        const std::string name = handle.text(0);
        for (const HandleKind& kind : handleKinds)
            if (kind.name == name && holds(keys_, kind.key)) (contact.*kind.values).push_back(handle.text(1));
        return true;
    }));
    return contact;
}

Result<void> ContactReader::read(const Array& arguments, const ContactStore::Visitor<Contact>& visit) {
    return contacts_.run(arguments,
                         [&](const sql::Statement& row) -> Result<bool> { return visit(TRY(contactIn(row))); });
}

Result<std::optional<Contact>> ContactReader::readFirst(const Array& arguments) {
    std::optional<Contact> first;
    TRY(read(arguments, [&](const Contact& contact) {
        first = contact;
        return false;
    }));
    return first;
}

// Does not replace: an identifier that is already there breaks the primary key, so save() deletes
// first.
Result<void> insertContact(sql::Database& database, const Contact& contact, ContactStore::Blocked blocked) {
    std::string names = "id, blocked", places = "?, ?";
    Array values{contact.identifier, blocked == ContactStore::Blocked::yes};
    for (const Column& column : columns) {
        if (!column.value) continue;
        names.append(", ").append(column.name);
        places.append(", ?");
        values.push_back(column.value(contact));
    }
    TRY(database.run("INSERT INTO contact (" + names + ") VALUES (" + places + ")", values));

    auto insertHandle =
        TRY(database.prepare("INSERT INTO handle (contact, kind, position, value) VALUES (?, ?, ?, ?)"));
    // Positions start at 0 in each kind. They, not the values, are part of the key, so equal
    // values may stand twice.
    for (const HandleKind& kind : handleKinds)
        for (int position = 0; const std::string& value : contact.*kind.values)
            TRY(insertHandle.run({contact.identifier, kind.name, position++, value}));
    return {};
}

// No foreign key ties the handles to the contact, so both are deleted here. book.me is left alone:
// a me card that save() replaces stays the me card, and remove() clears it itself.
Result<bool> deleteContact(sql::Database& database, std::string_view identifier) {
    if (!TRY(database.findsRow("SELECT 1 FROM contact WHERE id = ?", {identifier}))) return false;
    TRY(database.run("DELETE FROM handle WHERE contact = ?", {identifier}));
    TRY(database.run("DELETE FROM contact WHERE id = ?", {identifier}));
    return true;
}
