#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"

namespace ether {

// One of a device's pairings, as that device has it.
struct Pairing {
    DeviceID peer;
    std::string id;  // the same on both sides

    bool operator==(const Pairing&) const = default;
    static void fields(auto& pairing, auto field) {
        field("peer", pairing.peer);
        field("id", pairing.id);
    }
};

struct Resident {
    DeviceInfo info;
    std::vector<Pairing> pairings;
    bool running = false;  // one of its programs has a line
    std::string number;    // its number in the telephone network: the one that it claims, unless that was refused

    bool listsAsPaired(const DeviceID& peer) const;

    static void fields(auto& resident, auto field) {
        field("info", resident.info);
        field("pairings", resident.pairings);
        field("running", resident.running);
        field("number", resident.number);
    }
};

struct Distance {
    DeviceID first, second;
    double metres = 0;

    static void fields(auto& distance, auto field) {
        field("first", distance.first);
        field("second", distance.second);
        field("metres", distance.metres);
    }
};

struct Cut {
    DeviceID first, second;  // without a second the first has no route at all
    std::optional<ServiceID> only;

    bool operator==(const Cut&) const = default;
    static void fields(auto& cut, auto field) {
        field("first", cut.first);
        field("second", cut.second);
        field("only", cut.only);
    }
};

// All devices of the neighbourhood and what lies between them, and from that who reaches whom. A device that is not
// known is nobody's own and reaches nobody, and no device is its own neighbour.
struct Layout {
    static constexpr double usualMetres = 1, nearMetresMax = 30, localMetresMax = 100;

    std::vector<Resident> residents;  // in the order in which they first came
    std::vector<Distance> distances;
    std::vector<Cut> cuts;

    const Resident* find(const DeviceID& device) const;
    Result<DeviceID> resolve(std::string_view nameOrID) const;  // refuses an unknown and an ambiguous name
    Uuid bluetoothIDOf(const DeviceID& device) const;           // all zero where it has none

    bool areOwn(const DeviceID& a, const DeviceID& b) const;
    bool arePaired(const DeviceID& a, const DeviceID& b) const;  // both say so, under one identifier

    double metresBetween(const DeviceID& a, const DeviceID& b) const;
    int signalBetween(const DeviceID& a, const DeviceID& b) const;  // in dBm

    // All these need the devices to run. A cut may hold for one service only; ServiceID::line asks about the others.
    bool areNear(const DeviceID& a, const DeviceID& b, ServiceID service) const;
    bool areNearOverWiFi(const DeviceID& a, const DeviceID& b, ServiceID service) const;
    bool areInWiFiReach(const DeviceID& a, const DeviceID& b, ServiceID service) const;
    bool areLocal(const DeviceID& a, const DeviceID& b, ServiceID service) const;
    bool isOnline(const DeviceID& device, ServiceID service) const;

    const Resident* holderOf(std::string_view number) const;
    bool isOnTelephoneNetwork(const DeviceID& device) const;  // runs with a number and a ready SIM, and is not cut off

    static void fields(auto& layout, auto field) {
        field("residents", layout.residents);
        field("distances", layout.distances);
        field("cuts", layout.cuts);
    }
};

// For a Distance or a Cut, in either order.
bool liesBetween(const auto& entry, const DeviceID& a, const DeviceID& b) {
    return (entry.first == a && entry.second == b) || (entry.first == b && entry.second == a);
}

}  // namespace ether
