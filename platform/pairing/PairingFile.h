#pragma once

#include "platform/queues/Device.h"

// The file in which a device keeps its pairings. courierd alone writes it; any program and any thread may read it.
namespace pairing {

inline constexpr const char* changedName = "com.velmar.pairing.changed";  // a notify name, posted after each write

// Those facts of the peer that the registry follows.
struct Profile {
    std::string name, model, modelNumber, systemVersion;
    std::int64_t enclosureMaterial = 0;

    bool operator==(const Profile&) const = default;
    static void fields(auto& profile, auto field) {
        field("name", profile.name);
        field("model", profile.model);
        field("modelNumber", profile.modelNumber);
        field("systemVersion", profile.systemVersion);
        field("enclosureMaterial", profile.enclosureMaterial);
    }
};

enum class Stage {
    listed,
    configuring,
    committing,  // the phone has told the watch that they are paired, and waits for its word
    paired,
};

struct Pairing {
    Uuid pairingID;
    std::string peer;  // its `device-id`
    Uuid bluetoothID;
    Profile profile;
    bool peerIsWatch = false;
    Stage stage = Stage::listed;
    bool active = false, archived = false;

    bool paired() const { return stage == Stage::paired; }
    bool operator==(const Pairing&) const = default;
    static void fields(auto& pairing, auto field) {
        field("pairingID", pairing.pairingID);
        field("peer", pairing.peer);
        field("bluetoothID", pairing.bluetoothID);
        field("profile", pairing.profile);
        field("peerIsWatch", pairing.peerIsWatch);
        field("stage", pairing.stage);
        field("active", pairing.active);
        field("archived", pairing.archived);
    }
};

// A notification that the device's programs are to post.
struct Event {
    std::uint64_t number = 0;
    std::string name;
    Pairing pairing;
    int compatibilityState = 0;

    static void fields(auto& event, auto field) {
        field("number", event.number);
        field("name", event.name);
        field("pairing", event.pairing);
        field("compatibilityState", event.compatibilityState);
    }
};

struct Registry {
    std::vector<Pairing> pairings;     // the oldest first
    std::vector<Pairing> ended;        // those of which the peer does not know yet that they are over
    std::optional<Uuid> activeBefore;  // while a pairing is under way: the one that it has pushed aside
    std::vector<Event> events;         // the latest ones, numbered without a gap

    int compatibilityState() const;
    std::uint64_t lastEvent() const { return events.empty() ? 0 : events.back().number; }

    static void fields(auto& registry, auto field) {
        field("pairings", registry.pairings);
        field("ended", registry.ended);
        field("activeBefore", registry.activeBefore);
        field("events", registry.events);
    }
};

Result<Registry> readRegistry(const Device& device);  // empty for a device that was never paired
Result<void> writeRegistry(const Device& device, const Registry& registry);
std::vector<Pairing> readPairings(const Device& device);  // none when the file cannot be read

Path storesFolder(const Device& device);  // has a data folder for each pairing, named by its ID

}  // namespace pairing
