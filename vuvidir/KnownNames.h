#pragma once

#include <set>
#include <string>

// The names of the user's contacts and of his own devices, as they are now. Anybody can call a device so; only a proof
// tells who he is. Reads the address book, so it is nothing for a main queue.
class KnownNames {
public:
    KnownNames();

    // As a person would tell them apart.
    bool isContacts(std::string_view name) const;
    bool isOwnDevices(std::string_view name) const;
    bool contains(std::string_view name) const { return isContacts(name) || isOwnDevices(name); }

private:
    std::set<std::string> contacts_, ownDevices_;
};

// Stands in brackets behind the name of a stranger who has taken one of these.
inline constexpr std::string_view kNotAContact = "not a contact";
