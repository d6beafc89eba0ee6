#include "launcher/LauncherProgram.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/resource.h>

#include <csignal>

#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/LineSocket.h"
#include "platform/launch/process/Spawn.h"
#include "platform/queues/Device.h"
#include "platform/queues/Signals.h"
#include "platform/settings/Facts.h"
#include "platform/values/Text.h"

namespace launch {
namespace {

constexpr rlim_t descriptorsMin = 64;  // with fewer no program starts, and no request to stop is heard

// Each waiting client is a descriptor. The programs inherit the limit.
Result<void> allowAllDescriptors() {
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit)) return errnoError(errno);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
    if (limit.rlim_max >= descriptorsMin) return {};
    return posixError(posix::notSupported,
                      formatText("only %d files may be open at once (ulimit -n), and a device needs %d", limit.rlim_max,
                                 descriptorsMin));
}

}  // namespace

Result<void> LauncherProgram::start(Arguments arguments) {
    Program& program = Program::current();
    if (arguments.size() >= 2 && arguments[0] == "--until-exit-of") {
        TRY(stopAtExitOf(arguments[1]));
        arguments.erase(arguments.begin(), arguments.begin() + 2);
    }
    TRY(claimDevice());
    TRY(allowAllDescriptors());
    endWithFolder();

    launcher_.emplace(std::bind_front(&Children::spawn, &children_), [&program] { program.exit(0); });
    TRY(Facts(program.device).makeRoomForLock());
    for (const std::string& folder : arguments)
        for (Manifest& manifest : TRY(Manifest::readFolder(folder))) TRY(launcher_->install(std::move(manifest)));
    reception_.emplace(*launcher_, TRY(listenAtDevice(program.device.folder)),
                       std::bind_front(&LauncherProgram::stop, this));
    scheduler_.emplace(*launcher_);

    const auto signals = program.shared<Signals>();
    for (int signal : {SIGHUP, SIGINT, SIGTERM})
        signals_.push_back(signals->handle(signal, program.mainQueue, [this] { stop(endingGrace); }));
    signals->listenToProcess();
    launcherLog.notice("The device has started with the launcher as process %d", getpid());
    return {};
}

Result<void> LauncherProgram::claimDevice() {
    const Path& folder = Device::current().folder;
    if (!isDeviceFolder(folder)) return posixError(posix::noSuchFile, folder.native() + " is no device");
    lock_ = TRY(openFile(folder / launcherLockName, O_RDWR | O_CREAT));
    if (flock(lock_.get(), LOCK_EX | LOCK_NB)) return posixError(posix::busy, "the device is running already");
    return {};
}

Result<void> LauncherProgram::stopAtExitOf(std::string_view process) {
    const std::shared_ptr<Queue> queue = Program::current().mainQueue;
    Descriptor end = TRY(watchableProcess(parseNumber<int>(process).value_or(0)));
    ownersEnd_ = queue->engine.watch(std::move(end), Watch::Event::readable, [this, queue] {
        queue->async([this] { stop(0s); });
        return false;
    });
    ownersEnd_->arm();
    return {};
}

// Without its folder nobody could stop the device any more. The programs end with the launcher, and at once: they would
// only make parts of the folder anew. Where inotify has no watch left the device runs all the same.
void LauncherProgram::endWithFolder() {
    Descriptor events(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    const Path marker = Device::current().folder / deviceMarkerName;
    if (!events || inotify_add_watch(events.get(), marker.c_str(), IN_DELETE_SELF) < 0) return;
    folderEnd_ = Device::current().engine.watch(std::move(events), Watch::Event::readable, [] {
        _exit(EXIT_SUCCESS);
        return false;
    });
    folderEnd_->arm();
}

void LauncherProgram::stop(Duration grace) {
    unlink((Device::current().folder / socketName).c_str());
    launcher_->stop(grace);
    // Not even KILL ends a line that a forked child holds.
    Program::current().mainQueue->after(grace + 2 * endingGrace, [] { Program::current().exit(0); });
}

}  // namespace launch
