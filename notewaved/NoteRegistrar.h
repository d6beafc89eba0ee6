#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

struct Registration {
    std::string name, object;  // or note::anyName, note::anyObject
    std::uint64_t token = 0, options = 0;
};

// One client's registrations. Names and objects match by their bytes, whole.
class NoteRegistrar {
public:
    void add(Registration registration);  // takes the place of an older one with the same token
    void remove(std::uint64_t token);

    // Both in the order of registration. The pointers last until the next change.
    std::vector<const Registration*> matches(std::string_view name, std::string_view object) const;
    std::vector<Registration> all() const;

private:
    using Place = std::uint64_t;

    std::map<Place, Registration> registrations_;
    std::map<std::uint64_t, Place> placeOfToken_;
    std::map<std::string, std::set<Place>, std::less<>> placesOfName_;
    Place lastPlace_ = 0;
};
