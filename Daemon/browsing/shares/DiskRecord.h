#pragma once

#include "platform/dnssd/TxtRecord.h"
#include "platform/values/Bytes.h"

// What the TXT record of a service that shares disks says. Each of its items is a list of pairs: "sys" speaks of the
// service, and any other of one disk.
struct DiskRecord {
    enum Flag : std::uint64_t { singlePassword = 0x10, partialVolumeList = 0x100, askFirst = 0x200 };

    struct System {
        std::uint64_t flags = 0;
        std::optional<std::string> changeCount;
    };
    struct Disk {
        std::string name, diskID, diskType;
        std::uint64_t diskFlags = 0;
    };

    explicit DiskRecord(const TxtRecord& txt);

    std::optional<System> system;
    std::vector<Disk> disks;    // in the record's order
    bool passwordOnly = false;  // any item has the single password
};
