#include "Daemon/auto-unlock-keys/AutoUnlockFiles.h"

#include "Daemon/status/FileHelpers.h"
#include "platform/queues/Program.h"
#include "platform/settings/SettingsFile.h"
#include "vuvidir/Logs.h"

Path autoUnlockFolderPath() {
    const Path folder = SDSharingLibraryFolderPath() / "AutoUnlock";
    if (const auto made = makeFolders(folder); !made)
        auto_unlock_log.error("Error creating Auto Unlock folder: (path %@, error %@)", folder, made.error());
    return folder;
}

Dictionary readAtStart(const Path& path, std::string_view failureFormat) {
    Result<Dictionary> entries = SettingsFile(path).load();
    if (entries) return *std::move(entries);
    auto_unlock_log.error(failureFormat, entries.error());
    if (!isDamage(entries.error())) Program::current().exit(1);
    return {};
}
