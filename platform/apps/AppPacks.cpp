/*
 * Checks by its signatures that a developer's file is a zip archive, then copies it into the
 * device's library under a name that is free there.
 */
#include "platform/apps/AppPacks.h"

#include <fcntl.h>

#include "platform/apps/MoveItem.h"
#include "platform/queues/Device.h"

namespace {

// One begins with a file's header, and has the end of its directory before a comment of at most 64 KiB.
Result<bool> isZipArchive(const Path& path) {
    constexpr off_t tailSizeMax = 22 + 0xffff;
    // Without O_NONBLOCK, opening a named pipe would wait for a writer; O_NOFOLLOW refuses a
    // symbolic link.
    const Descriptor file = TRY(openFile(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK));
    const auto textAt = [&](off_t position, std::size_t sizeMax) {
        std::string text(sizeMax, 0);
        // A failed read gives empty text, which then matches no signature.
        text.resize(std::max<ssize_t>(0, pread(file.get(), text.data(), sizeMax, position)));
        return text;
    };
    // In a file of 100000 bytes the search starts at 34443, which is 65557 before the end; a
    // shorter file is searched from 0.
    const off_t tail = std::max<off_t>(0, lseek(file.get(), 0, SEEK_END) - tailSizeMax);
    return textAt(0, 4) == "PK\3\4" && textAt(tail, tailSizeMax).find("PK\5\6") != std::string::npos;
}

}  // namespace

bool isPreparedForDevelopment() {
    std::error_code absent;
    return is_directory(Device::current().folder / "Devkit/Settings", absent);
}

Result<void> installDeveloperAppPack(const Path& file) {
    if (!TRY(isZipArchive(file))) return posixError(posix::badMessage, "not a zip archive");
    const Path folder = Device::current().libraryFolder() / "Apps/Installed";
    TRY(makeFolders(folder));
    const Path copy = TRY(copyUnderFreeName(file, folder));
    std::error_code ignored;
    permissions(copy, std::filesystem::perms{ownerOnlyFile}, ignored);
    return {};
}
