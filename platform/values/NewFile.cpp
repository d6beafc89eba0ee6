#include "platform/values/NewFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <climits>
#include <cstdlib>

namespace {

std::string linkTo(const Descriptor& file) { return "/proc/self/fd/" + std::to_string(file.get()); }

// A file that is whole has this name for the moment between having none and being in place.
std::string passingNameOf(const Path& path) { return "." + path.filename().native() + ".replacing"; }

}  // namespace

Result<NewFile> NewFile::create(const Path& path, unsigned mode) {
    const Path folder = path.has_parent_path() ? path.parent_path() : ".";
    return create(TRY(openFile(folder, O_RDONLY | O_DIRECTORY)), path, mode);
}

Result<NewFile> NewFile::create(Descriptor folder, const Path& path, unsigned mode) {
    if (!path.has_filename()) return errnoError(EISDIR, path.native());
    NewFile made(path, std::move(folder));
    if (passingNameOf(path).size() <= NAME_MAX)
        made.file_ = Descriptor(openat(made.folder_.get(), ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, mode));
    if (!made.file_) {
        constexpr std::size_t keptOfName = 200;
        made.nameBeside_ = "." + path.filename().native().substr(0, keptOfName) + ".XXXXXX";
        std::string beside = linkTo(made.folder_) + "/" + made.nameBeside_;
        made.file_ = Descriptor(mkostemp(beside.data(), O_CLOEXEC));
        made.nameBeside_ = Path(beside).filename();
    }
    if (!made.file_ || fchmod(made.file_.get(), mode)) return errnoError(errno, path.native());
    return made;
}

NewFile::~NewFile() {
    if (file_ && !nameBeside_.empty()) unlinkat(folder_.get(), nameBeside_.c_str(), 0);
}

Result<Descriptor> NewFile::descriptor() const {
    Descriptor further(fcntl(file_.get(), F_DUPFD_CLOEXEC, 0));
    if (!further) return errnoError(errno);
    return further;
}

Result<void> NewFile::putInPlace() {
    if (fsync(file_.get()) || !(nameBeside_.empty() ? linkInPlace() : moveInPlace(nameBeside_)))
        return errnoError(errno, path.native());
    file_ = {};
    return fsync(folder_.get()) ? errnoError(errno, path.native()) : Error();
}

bool NewFile::moveInPlace(const std::string& name) const {
    return renameat(folder_.get(), name.c_str(), folder_.get(), path.filename().c_str()) == 0;
}

// Another writer, living or killed, may have left his whole file under the passing name. Then we put his in place, and
// ours after it. He does the same for us: when ours has gone from that name, he has put it in place.
bool NewFile::linkInPlace() {
    const std::string nameless = linkTo(file_), passing = passingNameOf(path);
    const auto isMoved = [&] { return moveInPlace(passing) || errno == ENOENT; };
    while (linkat(AT_FDCWD, nameless.c_str(), folder_.get(), passing.c_str(), AT_SYMLINK_FOLLOW))
        if (errno != EEXIST || !isMoved()) return false;
    nameBeside_ = passing;
    return isMoved();
}
