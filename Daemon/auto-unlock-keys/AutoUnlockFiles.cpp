#include "Daemon/auto-unlock-keys/AutoUnlockFiles.h"

#include "Daemon/status/FileHelpers.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"

Path autoUnlockFolderPath() {
    const Path folder = SDSharingLibraryFolderPath() / "AutoUnlock";
    if (const auto made = makeFolders(folder); !made)
        auto_unlock_log.error("Error creating Auto Unlock folder: (path %@, error %@)", folder, made.error());
    return folder;
}

AutoUnlockFile::Content AutoUnlockFile::load() const {
    const Result<Bytes> data = readFile(path);
    if (data.error().is(posix::domain, posix::noSuchFile)) return {State::missing};
    if (!data) {
        auto_unlock_log.error(loadFailed, data.error());
        return {State::unreadable};
    }
    Result<Dictionary> entries = plist::readDictionary(*data);
    if (entries) return {State::read, *std::move(entries)};
    auto_unlock_log.error(decodeFailed, entries.error());
    return {State::damaged};
}

bool AutoUnlockFile::save(const std::optional<Dictionary>& entries) const {
    const Result<Bytes> data = plist::write(entries ? Value(*entries) : Value());
    if (!data) {
        auto_unlock_log.error(encodeFailed, data.error());
        return false;
    }
    const Error failure = replaceFile(path, *data).error();
    if (failure) auto_unlock_log.error(saveFailed, failure);
    return !failure;
}

bool AutoUnlockFile::keepAside() const {
    const Path aside = path.native() + ".damaged";
    std::error_code failure;
    rename(path, aside, failure);
    if (failure)
        auto_unlock_log.error("Cannot keep the damaged file aside: %@ (path %@)", failure.message(), path);
    else
        auto_unlock_log.error("Beginning anew without a damaged file, which is kept as %@", aside);
    return !failure;
}

void AutoUnlockFile::remove() const {
    std::error_code failure;
    std::filesystem::remove(path, failure);
    if (failure) auto_unlock_log.error(removeFailed, path, errnoError(failure.value()));
}
