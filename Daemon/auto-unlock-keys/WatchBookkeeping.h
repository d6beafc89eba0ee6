#pragma once

#include <mutex>

#include "platform/settings/Defaults.h"

// Remembers in the daemon's defaults whether the user has, or has had, a watch. For any thread.
class WatchBookkeeping {
public:
    explicit WatchBookkeeping(const Device& device);

    // When a watch last came into the eligible list or left it.
    std::optional<Date> lastSeenWatchDate();
    void setLastSeenWatchDate(std::optional<Date> date);
    bool cuffinExistedInUnlockList() { return read(existedInList_); }
    void setWatchExistedInUnlockList(bool existed) { write(existedInList_, existed); }
    bool watchCurrentlyInList() { return read(currentlyInList_); }
    void setWatchCurrentlyInList(bool listed) { write(currentlyInList_, listed); }

    bool cuffinExisted() { return lastSeenWatchDate().has_value(); }
    bool watchSeenRecently();  // within 28 days
    void resetCuffinExisted();

    // After each computation of the eligible list.
    void noteListWithWatch();
    void noteEmptyList(bool activityServiceHasWatch);

private:
    struct Flag {
        std::string_view key, name;
        std::optional<bool> value;
    };

    bool read(Flag& flag);
    void write(Flag& flag, bool value);

    Engine& engine_;
    const Defaults defaults_;

    std::mutex mutex_;
    std::optional<Date> lastSeenWatchDate_;
    Flag existedInList_{"AutoUnlockWatchExistedInUnlockList", "cuffinExistedInUnlockList"};
    Flag currentlyInList_{"AutoUnlockWatchCurrentlyInList", "watchCurrentlyInList"};
};

// Until when each device is left alone about cloud pairing. For any thread.
class CloudPairRetries {
public:
    explicit CloudPairRetries(const Device& device);

    void updateRetryDatesForDeviceIDs(const std::vector<std::string>& deviceIDs);
    bool canRetryCloudPairingForDeviceID(const std::string& deviceID, bool useShortDate) const;

    // Devices pair over the cloud by themselves.
    void triggerCloudPairRetryWithShortRetryDeviceIDs(const std::vector<std::string>&) const {}

private:
    Dictionary loadCloudPairRetries() const;

    Engine& engine_;
    const Defaults defaults_;

    mutable std::mutex mutex_;
    Dictionary cloudPairRetryRecords_ = loadCloudPairRetries();
};
