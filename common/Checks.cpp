#include "common/Checks.h"

#include <cstdio>

namespace vcm {
namespace {

// The folder and the file, without what lay above them where this was built.
std::string_view sourcePath(std::string_view path) {
    const std::size_t folderEnd = path.rfind('/');
    return folderEnd == path.npos ? path : path.substr(path.rfind('/', folderEnd - 1) + 1);
}

}  // namespace

void checkFailed(Origin origin, std::string_view check, VCMStatus value, const char* file, int line) {
    libraryLog.info("%{public}s: CheckFailed: %{public}s (value: 0x%lx), %{public}s file: %{public}s:%d\n", origin,
                    check, static_cast<long>(value), "", sourcePath(file), line);
}

VCMStatus checkStep(Origin origin, VCMStatus status, const char* file, int line) {
    if (status != kVCMErrorSuccess) checkFailed(origin, "err == 0 ", status, file, line);
    return status;
}

VCMStatus printFailure(std::string_view function, VCMStatus status) {
    if (status != kVCMErrorSuccess) {
        std::fputs(formatText("%s: %s: returning, err = %ld.\n", commonOrigin, function, status).c_str(), stdout);
    }
    return status;
}

}  // namespace vcm
