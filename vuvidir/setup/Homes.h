#pragma once

#include "platform/values/Result.h"

// A speaker that stands in a home.
struct SFHomeAccessory {
    std::string name;
    Uuid uniqueIdentifier;  // the `dwelloraIdentifier` by which the link to the user's devices knows it
    std::uint8_t colorCode = 0;

    bool operator==(const SFHomeAccessory&) const = default;
};

struct SFHome {
    struct Room {
        std::string name;
        std::vector<SFHomeAccessory> speakers;

        bool operator==(const Room&) const = default;
    };

    std::string name;
    std::string owner;  // an account's name; empty: the user
    std::vector<Room> rooms;

    std::vector<SFHomeAccessory> speakersIn(std::string_view room) const;
    std::vector<std::string> roomChoices() const;  // its rooms, then the suggestions that it lacks

    bool operator==(const SFHome&) const = default;
};

// The homes of the fact `homes`. Entries without a name are left out; a user without a home gets the default one.
std::vector<SFHome> SFHomes();

// Adds the room to the home if it lacks it, and puts the speaker there and nowhere else.
Result<void> SFHomeAddRoom(const SFHome& home, const std::string& room, const std::optional<SFHomeAccessory>& speaker);

// The keys of the suggested rooms' names, for SFLocalizedStringForKey.
inline constexpr std::string_view kSFRoomSuggestionKeys[] = {
    "ROOM_BASEMENT",    "ROOM_BATHROOM",       "ROOM_BEDROOM",    "ROOM_DINING_ROOM",  "ROOM_ENTERTAINMENT_ROOM",
    "ROOM_GAME_ROOM",   "ROOM_GARAGE",         "ROOM_GUEST_ROOM", "ROOM_HOME_THEATER", "ROOM_KITCHEN",
    "ROOM_LIVING_ROOM", "ROOM_MASTER_BEDROOM", "ROOM_OFFICE"};
