/*
 * Turns the fact `homes` into `SFHome` values and writes changes back. Both directions go through
 * the `Stored...` records: a read converts them for the caller, while a write decodes the entries
 * afresh inside the update, changes the records and encodes them all again. An entry that the
 * decoding drops is therefore gone from the fact after the next write.
 */
#include "vuvidir/setup/Homes.h"

#include <algorithm>

#include "platform/values/RecordFields.h"
#include "vuvidir/SetupNames.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

// The fact is written by people, so an identifier in it is a text.
struct StoredSpeaker {
    std::string name, identifier;
    std::uint8_t colour = 0;

    static void fields(auto& speaker, auto field) {
        field("name", speaker.name);
        field("identifier", speaker.identifier);
        field("colour", speaker.colour);
    }
};

struct StoredRoom {
    std::string name;
    std::vector<StoredSpeaker> speakers;

    static void fields(auto& room, auto field) {
        field("name", room.name);
        field("speakers", room.speakers);
    }
};

struct StoredHome {
    std::string name, owner;
    std::vector<StoredRoom> rooms;

    static void fields(auto& home, auto field) {
        field("name", home.name);
        field("owner", home.owner);
        field("rooms", home.rooms);
    }
};

std::vector<StoredHome> namedHomesIn(const Array& entries) {
    std::vector<StoredHome> homes;
    for (const Value& entry : entries)
        if (const Dictionary* fields = entry.as<Dictionary>())
            homes.push_back(recordFields::decode<StoredHome>(*fields));
    std::erase_if(homes, [](const StoredHome& home) { return home.name.empty(); });
    return homes;
}

void addRoom(std::vector<StoredHome>& homes, const SFHome& chosen, const std::string& name,
             const std::optional<SFHomeAccessory>& speaker) {
    // Name and owner together tell homes apart, so the user's "Home" and another owner's "Home"
    // stay two entries.
    auto home = std::ranges::find_if(
        homes, [&](const StoredHome& each) { return each.name == chosen.name && each.owner == chosen.owner; });
    // `insert` returns the new element's place; the old iterator is not valid once the vector has
    // grown.
    if (home == homes.end()) home = homes.insert(home, {chosen.name, chosen.owner});
    auto room = std::ranges::find(home->rooms, name, &StoredRoom::name);
    if (room == home->rooms.end()) room = home->rooms.insert(room, {name});
    if (!speaker) return;
    // The speaker first leaves every room, the chosen one included, so that adding it again
    // replaces its name and colour. Only the speakers' vectors change here, so `room` stays valid.
    for (StoredHome& each : homes)
        for (StoredRoom& other : each.rooms)
            std::erase_if(other.speakers, [&](const StoredSpeaker& stored) {
                // Compares values, not spellings. A text that does not parse equals no identifier,
                // so its speaker stays.
                return Uuid::parse(stored.identifier) == speaker->uniqueIdentifier;
            });
    room->speakers.push_back({speaker->name, speaker->uniqueIdentifier.text(), speaker->colorCode});
}

}  // namespace

std::vector<SFHomeAccessory> SFHome::speakersIn(std::string_view room) const {
    const auto found = std::ranges::find(rooms, room, &Room::name);
    return found == rooms.end() ? std::vector<SFHomeAccessory>() : found->speakers;
}

std::vector<std::string> SFHome::roomChoices() const {
    std::vector<std::string> names;
    for (const Room& room : rooms) names.push_back(room.name);
    // With the rooms Kitchen and Attic, and the suggestions Bathroom and Kitchen, the result is
    // Kitchen, Attic, Bathroom.
    for (const std::string& name : SFSuggestedRoomNames())
        if (std::ranges::count(names, name) == 0) names.push_back(name);
    return names;
}

std::vector<SFHome> SFHomes() {
    std::vector<StoredHome> stored = namedHomesIn(Facts().get(facts::homes));
    // The default is only returned, not stored. Once it is chosen, `addRoom` does not find it and
    // inserts it.
    if (stored.empty()) stored = namedHomesIn(facts::oneEmptyHome());
    std::vector<SFHome> homes;
    for (const StoredHome& home : stored) {
        homes.push_back({home.name, home.owner});
        for (const StoredRoom& room : home.rooms) {
            if (room.name.empty()) continue;
            std::vector<SFHomeAccessory> speakers;
            // Speakers whose identifiers do not parse all get the same default `Uuid`.
            for (const StoredSpeaker& speaker : room.speakers)
                speakers.push_back({speaker.name, Uuid::parse(speaker.identifier).value_or(Uuid()), speaker.colour});
            homes.back().rooms.push_back({room.name, speakers});
        }
    }
    return homes;
}

Result<void> SFHomeAddRoom(const SFHome& chosen, const std::string& name,
                           const std::optional<SFHomeAccessory>& speaker) {
    return Facts().update(facts::homes, [&](Array& entries) {
        // Of `chosen` only the name and owner count; its rooms may be older than these entries.
        std::vector<StoredHome> homes = namedHomesIn(entries);
        addRoom(homes, chosen, name, speaker);
        entries.clear();
        for (const StoredHome& home : homes) entries.push_back(recordFields::encode(home));
    });
}
