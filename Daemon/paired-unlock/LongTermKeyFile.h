#pragma once

#include "Daemon/paired-unlock/UnlockPairing.h"
#include "platform/values/Files.h"

inline constexpr const char* excludedFromBackupAttribute = "user.com.velmar.excluded-from-backup";

// The two long-term keys of a pairing and their file, which is read when a key is first missed. Memory and file change
// together. An empty key is none; neither is a secret. For the main queue.
class LongTermKeyFile {
public:
    explicit LongTermKeyFile(const UnlockPairing& pairing);

    Bytes localLongTermKey();
    Bytes remoteLongTermKey();  // the peer's, signed with ours
    Presence presence();        // of both
    bool ltksExist();
    bool ltkFileExists() const;

    bool updateLocalLongTermKey(Bytes local, Bytes remote);  // false: not saved, and the old pair stays
    bool deleteLongTermKeys();                               // whether they are gone
    void migrateOldKeysIfNeeded();

private:
    bool saveLongTermKeys(const Bytes& local, const Bytes& remote) const;
    void loadLongTermKeys();
    void checkForBackupExclusion(const Dictionary& stored) const;
    void validateKeybagUUID(const std::string& stored) const;
    bool deletePersistedLongTermKeys() const;

    const std::string pairingID_;
    const Path longTermKeyStorageFilePath_;  // empty without a pairing
    Bytes local_, remote_;
    bool unreadable_ = false;  // at the last try
};
