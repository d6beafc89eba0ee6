#include "Daemon/paired-unlock/LongTermKeyFile.h"

#include <sys/xattr.h>

#include "Daemon/auto-unlock-keys/SDVKX.h"
#include "Daemon/status/Preferences.h"
#include "platform/settings/Defaults.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view localKeyKey = "SDUnlockLocalLTK", remoteKeyKey = "SDUnlockRemoteLTK",
                           pairingIDKey = "SDUnlockPairingID", backupExclusionKey = "SDUnlockBackupExclusion",
                           keybagUUIDKey = "SDUnlockKeybagUUID";
constexpr std::string_view legacyLocalKeyKey = "UnlockSecurityLocalLongTermKey",
                           legacyRemoteKeyKey = "UnlockSecurityRemoteLongTermKey";

std::string currentKeybagUUID() {
    const auto uuid = SDVKXKeybagUUID();
    return uuid ? uuid->text() : "";
}

bool logged(std::string_view format, const Error& error) {
    if (error) paired_unlock_log.error(format, error);
    return static_cast<bool>(error);
}

}  // namespace

LongTermKeyFile::LongTermKeyFile(const UnlockPairing& pairing)
    : pairingID_(pairing.pairingID),
      longTermKeyStorageFilePath_(pairing.pairingStorePath.empty()
                                      ? Path()
                                      : Path(pairing.pairingStorePath) / "com.velmar.sharing" / "ltk.plist") {}

Bytes LongTermKeyFile::localLongTermKey() {
    if (local_.empty()) loadLongTermKeys();
    return local_;
}

Bytes LongTermKeyFile::remoteLongTermKey() {
    if (remote_.empty()) loadLongTermKeys();
    return remote_;
}

Presence LongTermKeyFile::presence() {
    if (!localLongTermKey().empty() && !remoteLongTermKey().empty()) return Presence::present;
    return unreadable_ ? Presence::unknown : Presence::absent;
}

bool LongTermKeyFile::ltksExist() {
    const bool exist = presence() == Presence::present;
    if (exist) paired_unlock_log.notice("LTKs exists");
    return exist;
}

bool LongTermKeyFile::ltkFileExists() const {
    if (pairingID_.empty() || longTermKeyStorageFilePath_.empty()) return false;
    if (access(longTermKeyStorageFilePath_.c_str(), F_OK) == 0) return true;
    auto_unlock_log.notice("Unable to find LTK file (error: %@)", errnoError(errno));
    return false;
}

bool LongTermKeyFile::updateLocalLongTermKey(Bytes local, Bytes remote) {
    if (!local_.empty() || !remote_.empty())
        paired_unlock_log.notice("Overriding existing long term keys (local %@, remote %@)", toHex(local_),
                                 toHex(remote_));
    if (!saveLongTermKeys(local, remote)) return false;
    local_ = std::move(local);
    remote_ = std::move(remote);
    return true;
}

bool LongTermKeyFile::deleteLongTermKeys() {
    local_.clear();
    remote_.clear();
    const bool deleted = deletePersistedLongTermKeys();
    if (deleted) paired_unlock_log.notice("Deleted LTKs for %@", pairingID_);
    return deleted;
}

void LongTermKeyFile::migrateOldKeysIfNeeded() {
    const Defaults defaults(daemonDefaultsDomain);
    const auto local = defaults.bytes(legacyLocalKeyKey), remote = defaults.bytes(legacyRemoteKeyKey);
    if (!local || !remote) return;
    paired_unlock_log.notice("Migrating old keys to %@", pairingID_);
    if (!updateLocalLongTermKey(*local, *remote)) return;
    for (const std::string_view key : {legacyLocalKeyKey, legacyRemoteKeyKey})
        logged("Error removing an old key: %@", defaults.remove(key).error());
}

bool LongTermKeyFile::saveLongTermKeys(const Bytes& local, const Bytes& remote) const {
    const Path& path = longTermKeyStorageFilePath_;
    if (local.empty() || remote.empty() || path.empty()) {
        paired_unlock_log.error("Save missing info (local %@, remote %@, pairing store path %@)", !local.empty(),
                                !remote.empty(), path);
        return false;
    }
    if (const Error error = makeFolders(path.parent_path()).error()) {
        paired_unlock_log.error("Error creating unlock storage folder: (pairing path %@, error %@)", path, error);
        return false;
    }
    Dictionary stored{{localKeyKey, local}, {remoteKeyKey, remote}, {backupExclusionKey, true}};
    if (!pairingID_.empty()) stored[pairingIDKey] = pairingID_;
    if (const std::string uuid = currentKeybagUUID(); !uuid.empty()) stored[keybagUUIDKey] = uuid;

    const auto bytes = plist::write(stored);
    if (logged("Error serializing LTKs: %@", bytes.error())) return false;
    if (logged("Error persisting LTKs: %@", replaceFile(path, *bytes).error())) return false;
    paired_unlock_log.notice("Saved LTKs %@", stored);
    if (setxattr(path.c_str(), excludedFromBackupAttribute, "1", 1, 0))
        paired_unlock_log.error("Error setting backup exclusion key: %@", errnoError(errno));
    else
        paired_unlock_log.notice("Set backup key");
    return true;
}

void LongTermKeyFile::loadLongTermKeys() {
    if (longTermKeyStorageFilePath_.empty()) return;
    const auto bytes = readFile(longTermKeyStorageFilePath_);
    unreadable_ = !bytes.error().is(posix::domain, posix::noSuchFile);
    if (logged("Error loading LTK file: %@", bytes.error())) return;
    const auto stored = plist::readDictionary(*bytes);
    if (logged("Error deserializing LTKs: %@", stored.error())) return;

    unreadable_ = false;
    local_ = stored->get(localKeyKey, Bytes{});
    remote_ = stored->get(remoteKeyKey, Bytes{});
    const std::string keybagUUID = stored->get(keybagUUIDKey, "");
    paired_unlock_log.notice("Loaded LTKs\n local %@\nremote %@\nkeybag UUID %@)", toHex(local_), toHex(remote_),
                             keybagUUID);
    checkForBackupExclusion(*stored);
    validateKeybagUUID(keybagUUID);
}

void LongTermKeyFile::checkForBackupExclusion(const Dictionary& stored) const {
    if (local_.empty() || remote_.empty() || stored.get(backupExclusionKey, false)) return;
    paired_unlock_log.notice("Resaving LTKs with backup exclusion");
    saveLongTermKeys(local_, remote_);
}

void LongTermKeyFile::validateKeybagUUID(const std::string& stored) const {
    if (stored.empty())
        saveLongTermKeys(local_, remote_);
    else if (stored == currentKeybagUUID())
        paired_unlock_log.notice("KeybagUUIDs match");
    else
        paired_unlock_log.fault("KeybagUUIDs have changed");
}

bool LongTermKeyFile::deletePersistedLongTermKeys() const {
    const Path& path = longTermKeyStorageFilePath_;
    if (path.empty()) {
        paired_unlock_log.error("Couldn't delete LTKs, no storage path: %@", path);
        return true;
    }
    const int problem = unlink(path.c_str()) == 0 ? 0 : errno;
    if (problem && problem != ENOENT) {
        paired_unlock_log.error("Failed to delete LTKs %@", errnoError(problem));
        return false;
    }
    paired_unlock_log.notice(problem ? "LTKs already deleted" : "Deleted LTKs");
    return true;
}
