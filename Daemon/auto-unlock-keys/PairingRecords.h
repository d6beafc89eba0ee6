#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "platform/queues/Backoff.h"
#include "platform/queues/Program.h"
#include "platform/values/Error.h"

// What a lock knows of each watch that can unlock it, and its file. A damaged one counts as empty. For any queue of the
// daemon.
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

    // Without a file it takes over the two older ones. The handler comes after each change, before the call that has
    // made it returns.
    explicit PairingRecords(std::function<void()> changed = {});

    std::vector<DeviceID> allPairedWatchDeviceIDs() const;
    Record recordFor(const DeviceID& watchID) const;  // an empty one when there is none
    std::optional<DeviceID> companionIDForWatchID(const DeviceID& watchID) const {
        return recordFor(watchID).companionID;
    }
    std::optional<std::string> pairingIDForWatchID(const DeviceID& watchID) const {
        return recordFor(watchID).pairingID;
    }

    // These answer whether the change is saved. One that is not is tried again.
    bool change(const std::function<void(Table&)>& change);
    bool setCompanionID(const DeviceID& companionID, const DeviceID& watchID);
    bool setPairingID(const std::string& pairingID, const DeviceID& watchID);
    bool removeCompanionIDForWatchID(const DeviceID& watchID);
    bool removePairingIDForWatchID(const DeviceID& watchID);
    bool removePairingRecordForWatchID(const DeviceID& watchID);

private:
    // With the lock held
    void migrateLegacyWatchIDToCompanionIDs();
    bool saveWatchIDsToPairingRecords();

    const std::function<void()> changed_;

    mutable std::mutex mutex_;  // for the table and its file
    Table table_;
    Backoff saving_{Program::current().mainQueue, [this] {
                        const std::lock_guard lock(mutex_);
                        saveWatchIDsToPairingRecords();
                    }};
};
