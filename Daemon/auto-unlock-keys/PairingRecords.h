#pragma once

#include <functional>
#include <map>

#include "Daemon/auto-unlock-keys/AutoUnlockFiles.h"

// What a lock knows of each watch that can unlock it, and its file. Until that is loaded there is no table: all is
// absent, and no change is kept. Used from one queue at a time.
class PairingRecords {
public:
    using DeviceID = std::string;

    struct Record {
        std::optional<DeviceID> companionID;   // the watch's phone
        std::optional<std::string> pairingID;  // the session that has set it up

        static void fields(auto& record, auto field) {
            field("Companion ID", record.companionID);
            field("Pairing ID", record.pairingID);
        }
    };
    using Table = std::map<DeviceID, Record>;

    // Without a file it takes over the two older ones. A damaged one is kept aside, and the table begins empty. One
    // that cannot be read just now stays as it is, and unloaded.
    void loadWatchIDsToPairingRecords();
    bool isLoaded() const { return table_.has_value(); }

    std::vector<DeviceID> allPairedWatchDeviceIDs() const;
    Record recordFor(const DeviceID& watchID) const;  // an empty one when there is none

    bool change(const std::function<void(Table&)>& change);  // answers whether it is saved

private:
    void migrateLegacyWatchIDToCompanionIDs();
    bool saveWatchIDsToPairingRecords() const;

    std::optional<Table> table_;
};
