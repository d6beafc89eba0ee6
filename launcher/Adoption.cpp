#include "launcher/Adoption.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include "platform/launch/process/LineSocket.h"
#include "platform/launch/process/SocketPipe.h"
#include "platform/queues/Program.h"

namespace launch {
namespace {

struct FileIdentity {
    dev_t device;
    ino_t inode;
    bool operator==(const FileIdentity&) const = default;
};

// Nothing for a file that another user could have changed.
std::optional<FileIdentity> trustedFile(int folder, const char* name) {
    struct stat status;
    if (fstatat(folder, name, &status, 0) || status.st_mode & (S_IWGRP | S_IWOTH)) return {};
    return FileIdentity{status.st_dev, status.st_ino};
}

}  // namespace

// A process's folder in /proc, kept open: it never means a later process of the same number.
class Adoption::Identity {
public:
    explicit Identity(int process) : folder_(openFile("/proc/" + std::to_string(process), O_DIRECTORY).valueOr({})) {}

    bool lives() const { return faccessat(folder_.get(), "stat", F_OK, 0) == 0; }
    std::optional<FileIdentity> file() const { return trustedFile(folder_.get(), "exe"); }
    void signal(int number) const { syscall(SYS_pidfd_send_signal, folder_.get(), number, nullptr, 0); }

private:
    const Descriptor folder_;
};

Process nobody(int process, std::shared_ptr<MessagePipe> line) {
    return {process, geteuid(), std::move(line), [process](int sender) { return sender == process; }};
}

Result<const Manifest*> Adoption::expect(int process, std::string_view identifier) {
    std::erase_if(expected_, [](const auto& entry) { return !entry.second.identity->lives(); });
    for (const Manifest* manifest : launcher_.manifests()) {
        if (manifest->identifier != identifier) continue;
        expected_[process] = {std::make_shared<Identity>(process), manifest};
        return manifest;
    }
    return posixError(posix::noSuchFile, "the device has no program " + std::string(identifier));
}

std::vector<const Manifest*> Adoption::candidatesFor(int process) {
    const auto expected = expected_.extract(process);
    if (expected && expected.mapped().identity->lives()) return {expected.mapped().manifest};
    return launcher_.manifests();
}

Result<Descriptor> Adoption::adopt(int process) {
    LinePair line = TRY(makeLinePair());
    Process adopted = nobody(process, SocketPipe::make(Program::current().engine, std::move(line.launchers)));
    const auto identity = std::make_shared<Identity>(process);
    const std::optional<FileIdentity> file = identity->file();

    for (const Manifest* manifest : candidatesFor(process)) {
        if (!file || file != trustedFile(AT_FDCWD, manifest->program.c_str())) continue;
        adopted.speaks = [process, identity, file](int sender) {
            return sender == process && identity->file() == file;
        };
        adopted.signal = [identity](int number) { identity->signal(number); };
        launcherLog.info("Adopted process %d as %{public}s", process, manifest->identifier);
        launcher_.admit(std::move(adopted), *manifest);
        return std::move(line.programs);
    }
    launcher_.admit(std::move(adopted), {});
    return std::move(line.programs);
}

}  // namespace launch
