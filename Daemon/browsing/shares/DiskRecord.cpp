/*
 * Sorts the items of a TXT record into the service's own entry and its disks.
 */
#include "Daemon/browsing/shares/DiskRecord.h"

#include "Daemon/flicket/peers/ServerRecords.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/values/Text.h"

DiskRecord::DiskRecord(const TxtRecord& txt) {
    for (const auto& [key, value] : txt) {
        if (!isUtf8(key)) continue;
        auto pairs = SDDictionaryFromDiskValue(asBytes(value));
        const std::uint64_t flags = parseFlags(pairs["dkVF"]).value_or(0);
        // Flags of 0x210 contain 0x10 and so count. An item without a dkVN is no disk, but its
        // flags are still looked at here.
        passwordOnly |= (flags & singlePassword) != 0;
        if (key == "sys")
            system = {flags, pairs.contains("dkCC") ? std::optional(pairs["dkCC"]) : std::nullopt};
        else if (pairs.contains("dkVN"))
            disks.push_back({.name = pairs["dkVN"], .diskID = key, .diskType = pairs["dkVT"], .diskFlags = flags});
    }
}
