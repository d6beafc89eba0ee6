#include "launcher/LauncherProgram.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>

#include <csignal>

#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/LineSocket.h"
#include "platform/launch/process/Spawn.h"
#include "platform/queues/Device.h"
#include "platform/queues/Signals.h"
#include "platform/values/Text.h"

namespace launch {
namespace {

// Each waiting client is a descriptor. The programs inherit the limit.
void allowAllDescriptors() {
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit)) return;
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace

Result<void> LauncherProgram::start(Arguments arguments) {
    Program& program = Program::current();
    if (arguments.size() >= 2 && arguments[0] == "--until-exit-of") {
        TRY(stopAtExitOf(arguments[1]));
        arguments.erase(arguments.begin(), arguments.begin() + 2);
    }
    TRY(claimDevice());
    allowAllDescriptors();

    launcher_.emplace(std::bind_front(&Children::spawn, &children_), [&program] { program.exit(0); });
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

void LauncherProgram::stop(Duration grace) {
    unlink((Device::current().folder / socketName).c_str());
    launcher_->stop(grace);
    // Not even KILL ends a line that a forked child holds.
    Program::current().mainQueue->after(grace + 2 * endingGrace, [] { Program::current().exit(0); });
}

}  // namespace launch
