#pragma once

#include <map>

#include "Daemon/auto-unlock-keys/AutoUnlockFiles.h"
#include "Daemon/auto-unlock-keys/UnlockKeychain.h"

// The long-term keys of other devices as this one has signed them, and their file. Each change is saved at once. Used
// from one queue at a time.
class RemoteLTKList {
public:
    using DeviceID = std::string;

    struct Copy {
        std::optional<Bytes> key;   // signed
        std::optional<Bytes> hash;  // of the key as the keychain has it
        std::optional<Date> modified;
    };

    struct Entry {
        Copy legacy, modern;
        std::optional<std::string> ltkID;

        const Copy& in(LTKView view) const { return view == LTKView::legacy ? legacy : modern; }

        static void fields(auto& entry, auto field) {
            field("LTK Data", entry.legacy.key);
            field("LTK Hash", entry.legacy.hash);
            field("LTK Mod Date", entry.legacy.modified);
            field("Modern LTK Data", entry.modern.key);
            field("Modern LTK Hash", entry.modern.hash);
            field("Modern LTK Mod Date", entry.modern.modified);
            field("LTK ID", entry.ltkID);
        }
    };

    RemoteLTKList();

    void addRemoteLTK(const DeviceID& deviceID, Entry entry);
    void removeRemoteLTKForDeviceID(const DeviceID& deviceID);
    void clearRemoteLTKs();

    const std::map<DeviceID, Entry>& remoteLTKList() const { return entries_; }
    Entry remoteLTKEntryForDeviceID(const DeviceID& deviceID) const;  // an empty one when there is none
    std::set<DeviceID> signedDevices(LTKView view) const;
    std::string description() const;  // the devices

    std::optional<Bytes> remoteLTKForDeviceID(const DeviceID& deviceID);  // the preferred copy
    bool hashMatchesAnyRemoteLTKForDeviceID(const DeviceID& deviceID, ByteView hash, bool* isPreferred);
    std::int32_t ltkSyncStatusForDeviceID(const DeviceID& deviceID, const std::optional<Bytes>& hash,
                                          LTKView view) const;

    static Path remoteLTKStorageFilePath() { return autoUnlockFolderPath() / "ltk.plist"; }

private:
    void saveRemoteLTKs() const;

    std::map<DeviceID, Entry> entries_;
    std::map<DeviceID, Bytes> preferredRemoteLTKForDeviceID_;
};
