#include "tools/device/ContactCommands.h"

#include <set>

#include "platform/contacts/ContactStore.h"
#include "platform/values/Text.h"

namespace {

struct HandleOption {
    std::string_view name;
    std::vector<std::string> Contact::*values;
};

constexpr HandleOption handleOptions[] = {
    {"--email", &Contact::emailAddresses},
    {"--im", &Contact::instantMessageAddresses},
    {"--phone", &Contact::phoneNumbers},
};

Result<std::set<std::string>> blockedIdentifiers(ContactStore& store) {
    std::set<std::string> identifiers;
    for (const Contact& contact : TRY(store.blockedContacts({}))) identifiers.insert(contact.identifier);
    return identifiers;
}

// The last of several words is the family name.
void setName(Contact& contact, std::string_view name) {
    const std::size_t blank = name.rfind(' ');
    contact.namePrefix = contact.middleName = contact.nameSuffix = "";
    contact.givenName = trimmed(name.substr(0, blank));
    contact.familyName = blank == name.npos ? "" : name.substr(blank + 1);
}

void takeHandles(Arguments& arguments, std::string_view option, std::vector<std::string>& values) {
    std::vector<std::string> given;
    while (auto value = takeOption(arguments, option)) given.emplace_back(trimmed(withoutControlCharacters(*value)));
    if (given.empty()) return;
    std::erase(given, "");
    values = given;
}

}  // namespace

Result<void> contactsListCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    ContactStore store;
    const auto blocked = TRY(blockedIdentifiers(store));
    const auto me = TRY(store.meCard());
    std::vector<std::string> lines;
    TRY(store.enumerateContacts(allContactKeys, [&](const Contact& contact) {
        std::vector<std::string> handles, marks;
        for (const HandleOption& option : handleOptions)
            for (const std::string& value : contact.*option.values) handles.push_back(value);
        if (me && me->identifier == contact.identifier) marks.push_back("me");
        if (blocked.contains(contact.identifier)) marks.push_back("blocked");

        std::vector<std::string> columns{contact.identifier, contact.fullName(), join(handles, ", ")};
        if (!marks.empty()) columns.push_back(join(marks, ", "));
        for (std::string& column : columns) column = withoutControlCharacters(column);
        lines.push_back(join(columns, "\t"));
        return true;
    }));
    cli::printList(lines, "There are no contacts.");
    return {};
}

Result<void> contactsSetCommand(const Path&, Arguments arguments) {
    if (arguments.empty() || arguments.front().starts_with("--")) return cli::misuse("the identifier comes first");
    const std::string identifier = arguments.front();
    if (identifier.find(',') != identifier.npos)
        return posixError(posix::invalidArgument, "the identifier of a contact cannot hold a comma");

    ContactStore store;
    Contact contact = TRY(store.contact(identifier)).value_or(Contact{identifier});
    bool blocked = TRY(blockedIdentifiers(store)).contains(identifier);
    if (const auto name = takeOption(arguments, "--name")) setName(contact, trimmed(*name));
    for (const HandleOption& option : handleOptions) takeHandles(arguments, option.name, contact.*option.values);
    if (takeFlag(arguments, "--blocked"))
        blocked = true;
    else if (takeFlag(arguments, "--unblocked"))
        blocked = false;
    arguments = TRY(cli::operands(arguments, 1));
    return store.save(contact, blocked ? ContactStore::Blocked::yes : ContactStore::Blocked::no);
}

Result<void> contactsRemoveCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    ContactStore store;
    if (!TRY(store.contact(arguments.front())))
        return posixError(posix::noSuchFile, "there is no contact " + arguments.front());
    return store.remove(arguments.front());
}

Result<void> contactsMeCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    return ContactStore().setMeCard(arguments.front());
}
