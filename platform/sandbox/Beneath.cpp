/*
 * Opens a path relative to a folder's descriptor through openat2, where the kernel checks each
 * step of the path while it resolves it.
 */
#include "platform/sandbox/Beneath.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>

Result<Descriptor> openBeneath(const Descriptor& folder, const std::string& path, int flags, unsigned mode) {
    open_how how{static_cast<unsigned>(flags | O_CLOEXEC), mode, RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS};
    Descriptor file(TEMP_FAILURE_RETRY(syscall(SYS_openat2, folder.get(), path.c_str(), &how, sizeof how)));
    if (!file) return errnoError(errno, path);
    return file;
}
