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
    static constexpr std::size_t sizeMax = 16 << 20;  // in memory: some 50,000 registrations

    // Takes the place of an older one with the same token. False: there is no room for it.
    bool add(Registration registration);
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
    std::size_t size_ = 0;
};
