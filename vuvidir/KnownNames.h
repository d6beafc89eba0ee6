#pragma once

#include <set>
#include <string>

// Whether this device is signed in with an account server. Without one it can prove nobody, itself neither.
bool hasProvableAccount();

// The names of the user's contacts and of his own devices, as they are now. Anybody can call a device so, and only a
// proof tells who he is; so where there is none, no name is known. Reads the address book: nothing for a main queue.
class KnownNames {
public:
    KnownNames();

    bool contains(std::string_view name) const;             // as a person would tell them apart
    std::string ofStranger(const std::string& name) const;  // "Ann (not a contact)" for one who has taken such a name

private:
    std::set<std::string> names_;
};
