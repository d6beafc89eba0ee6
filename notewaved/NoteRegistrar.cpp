#include "notewaved/NoteRegistrar.h"

#include <algorithm>

#include "platform/notices/NoteProtocol.h"

namespace {

std::size_t sizeOf(const Registration& registration) {
    constexpr std::size_t inTheTables = 256;
    return inTheTables + 2 * registration.name.size() + registration.object.size();
}

}  // namespace

bool NoteRegistrar::add(Registration registration) {
    const auto older = placeOfToken_.find(registration.token);
    const Place place = older == placeOfToken_.end() ? ++lastPlace_ : older->second;
    remove(registration.token);
    if (size_ + sizeOf(registration) > sizeMax) return false;
    size_ += sizeOf(registration);
    placeOfToken_[registration.token] = place;
    placesOfName_[registration.name].insert(place);
    registrations_[place] = std::move(registration);
    return true;
}

void NoteRegistrar::remove(std::uint64_t token) {
    const auto place = placeOfToken_.extract(token);
    if (!place) return;
    const auto removed = registrations_.extract(place.mapped());
    size_ -= sizeOf(removed.mapped());
    const auto places = placesOfName_.find(removed.mapped().name);
    places->second.erase(place.mapped());
    if (places->second.empty()) placesOfName_.erase(places);
}

std::vector<const Registration*> NoteRegistrar::matches(std::string_view name, std::string_view object) const {
    std::vector<Place> candidates;
    const auto collect = [&](std::string_view registeredName) {
        if (const auto places = placesOfName_.find(registeredName); places != placesOfName_.end())
            candidates.insert(candidates.end(), places->second.begin(), places->second.end());
    };
    collect(name);
    if (name != note::anyName) collect(note::anyName);
    std::ranges::sort(candidates);

    std::vector<const Registration*> found;
    for (const Place place : candidates) {
        const Registration& registration = registrations_.at(place);
        if (registration.object == object || registration.object == note::anyObject) found.push_back(&registration);
    }
    return found;
}

std::vector<Registration> NoteRegistrar::all() const {
    std::vector<Registration> all;
    for (const auto& [place, registration] : registrations_) all.push_back(registration);
    return all;
}
