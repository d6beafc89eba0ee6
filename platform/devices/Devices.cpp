/*
 * Makes, finds, starts and stops devices, each of which is a folder that a separate launcher
 * process serves. Starting makes the folder if need be, waits for an earlier launcher to end,
 * spawns a new one and reads its complaints from a pipe until that closes. Changes happen under a
 * lock on the device's folder, while the launcher's own lock tells when it has ended. Whether a
 * device runs is found out by connecting to it.
 */
#include "platform/devices/Devices.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cstdlib>
#include <map>

#include "platform/devices/DefaultProfile.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/LineSocket.h"
#include "platform/launch/process/Spawn.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/settings/DeviceClasses.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Spelling.h"
#include "platform/values/Text.h"

using namespace launch;

namespace {

// One at a time makes, starts or stops a device.
Result<Descriptor> lockFolder(const Path& folder) {
    Descriptor opened = TRY(openFile(folder, O_RDONLY | O_DIRECTORY));
    // The lock belongs to this opened descriptor and goes when that is closed. A second call for
    // the same folder would wait even within one process, so a holder must not call anything that
    // locks it again.
    if (TEMP_FAILURE_RETRY(flock(opened.get(), LOCK_EX))) return errnoError(errno, folder.native());
    return opened;
}

bool isUsersOwn(const Path& folder) { return deviceFolder(ownDeviceName).valueOr({}) == folder; }

// What was cut short, as by a full disk, is done again the next time. The class comes last, since that may be another
// then.
Result<void> makeDevice(const Device& device, const std::optional<std::string>& deviceClass) {
    // This file tells a half-made device, which may be completed, from a folder with other
    // content, which must not be touched.
    const Path unfinished = device.folder / ".unfinished-device";
    std::error_code problem;
    if (!exists(unfinished, problem) && !is_empty(device.folder, problem))
        return posixError(posix::notEmpty, device.folder.native() + " is no device, and is not empty");
    TRY(replaceFile(unfinished, {}));
    TRY(applyDefaultProfile(device));
    // The empty part adds a slash at the end, so that /x/desk and /x/desk/ both give the name
    // "desk".
    if (!isUsersOwn(device.folder))
        TRY(Facts(device).set(facts::deviceName, (device.folder / "").parent_path().filename().native()));
    if (deviceClass) TRY(applyDeviceClass(device, *deviceClass));
    // One rename turns the mark of an unfinished device into that of a finished one, so no crash
    // can leave both or neither.
    rename(unfinished, device.folder / deviceMarkerName, problem);
    if (problem) return errnoError(problem.value(), device.folder.native());
    return {};
}

Result<void> awaitLaunchersEnd(const Path& folder) {
    // The lock is dropped again at once, as it only matters that it could be had. Callers hold the
    // folder's lock, which keeps another start from slipping in.
    TRY(lockFile(folder / launcherLockName));
    return {};
}

Result<Path> programsFolder() {
    std::error_code problem;
    // The launcher and the default manifests are looked for beside the running program, wherever
    // it was called from.
    const Path program = std::filesystem::read_symlink("/proc/self/exe", problem);
    if (problem) return errnoError(problem.value(), "/proc/self/exe");
    return program.parent_path();
}

Result<std::vector<std::string>> launcherArguments(const DeviceOptions& options, const Path& programs) {
    std::vector<std::string> arguments;
    if (options.untilExitOf) {
        TRY(watchableProcess(*options.untilExitOf));
        arguments = {"--until-exit-of", std::to_string(*options.untilExitOf)};
    }
    if (options.manifestFolders.empty()) arguments.push_back(programs / "manifests");
    for (const Path& folder : options.manifestFolders) {
        std::error_code problem;
        // The launcher works in another folder, where a relative path would lead elsewhere. This
        // also reports a missing folder before anything is started.
        arguments.push_back(canonical(folder, problem));
        if (problem) return errnoError(problem.value(), folder.native());
    }
    return arguments;
}

std::string readToEnd(const Descriptor& pipe) {
    std::string text;
    char block[1024];
    // Ends when the last writer has closed the pipe; a failing read counts as the end too.
    for (ssize_t size; (size = TEMP_FAILURE_RETRY(read(pipe.get(), block, sizeof block))) > 0;)
        text.append(block, size);
    return text;
}

// The launcher's working folder is the device's own.
std::map<std::string, std::string> launcherSettings(const Path& folder) {
    std::map<std::string, std::string> settings{{deviceSetting, folder}};
    for (const char* name : {"QUOLM_ETHER", "QUOLM_ETHER_SOCKET"}) {
        const char* place = std::getenv(name);
        std::error_code problem;
        // Made absolute here for the same reason: the launcher's working folder is not the
        // caller's.
        if (place && *place) settings[name] = std::filesystem::absolute(place, problem);
        if (problem) settings.erase(name);
    }
    return settings;
}

Result<void> runLauncher(const Path& folder, const Path& programs, const std::vector<std::string>& arguments) {
    const Descriptor input = TRY(openFile("/dev/null", O_RDONLY));
    // Each start empties the output of the one before.
    const Descriptor output = TRY(openFile(folder / outputName, O_WRONLY | O_CREAT | O_TRUNC | O_APPEND));
    int ends[2];
    if (pipe2(ends, O_CLOEXEC)) return errnoError(errno);
    Descriptor complaints(ends[0]), launchersEnd(ends[1]);

    TRY(spawnProcess({
        .program = programs / "launcher",
        .arguments = arguments,
        .settings = launcherSettings(folder),
        .descriptors = {{input.get(), STDIN_FILENO},
                        {launchersEnd.get(), STDOUT_FILENO},
                        {output.get(), STDERR_FILENO}},
        .workingFolder = folder,
        .ownSession = true,
    }));
    // Our copy of the writing end must go first, or the pipe would never end and the reading below
    // would wait for ever.
    launchersEnd = {};
    const std::string complaint(trimmed(readToEnd(complaints)));
    if (!complaint.empty()) return posixError(posix::invalidArgument, complaint);
    // Silence alone proves little: the pipe also closes when the launcher dies without a word.
    // Hence the attempt to connect.
    if (isDeviceRunning(folder)) return {};
    return posixError(posix::inputOutput, "the launcher has ended; see " + (folder / outputName).native());
}

}  // namespace

Result<void> createDevice(const Path& folder, const std::optional<std::string>& deviceClass) {
    TRY(makeFolders(folder));
    const Descriptor lock = TRY(lockFolder(folder));
    ThreadEngine engine;
    Device device(engine, folder);
    // Looked up under the lock, so that of two programs that create the same device one makes it
    // and the other finds it.
    if (!isDeviceFolder(folder)) TRY(makeDevice(device, deviceClass));
    const Facts known = TRY(Facts(device).read());
    // A class is compared for a device that was there already, since one is never changed to
    // another class here.
    if (const std::string actual = known.get(facts::deviceClass); deviceClass && actual != *deviceClass)
        return posixError(posix::exists, "the device " + folder.native() + " is there already, of class " + actual +
                                             "; choose another name, or remove that folder");
    return drawDeviceIdentifiers(device);
}

Result<Path> existingDevice(const std::string& nameOrPath) {
    const Path folder = TRY(deviceFolder(nameOrPath));
    // A folder's own name or path goes before the names that devices bear. The user's own device
    // passes even if it is not made yet, since startDevice() makes it.
    if (isDeviceFolder(folder) || isUsersOwn(folder)) return folder;
    ThreadEngine engine;
    std::vector<std::string> names;
    std::vector<Path> bearers;
    std::error_code absent;
    for (const auto& entry : std::filesystem::directory_iterator(TRY(namedDevicesFolder()), absent)) {
        if (!isDeviceFolder(entry)) continue;
        const std::string name = Facts(Device(engine, entry)).get(facts::deviceName);
        if (name == nameOrPath) bearers.push_back(entry);
        // Both the folder's name and the device's name can be what was meant by a misspelt one.
        names.insert(names.end(), {entry.path().filename(), name});
    }
    if (bearers.size() == 1) return bearers.front();
    if (!bearers.empty())
        return posixError(posix::invalidArgument,
                          "several devices are called " + nameOrPath + "; `device list` shows their folders' names");
    Error error = noSuchDevice(folder);
    if (const auto meant = didYouMean(nameOrPath, names)) error.text += ". Did you mean " + *meant + "?";
    return error;
}

Result<Path> existingDevice() {
    const char* named = std::getenv(deviceSetting);
    return existingDevice(named && *named ? named : std::string(ownDeviceName));
}

Result<bool> startDevice(const Path& folder, const DeviceOptions& options) {
    const Path programs = TRY(programsFolder());
    // Checked first, so that a wrong process or manifest folder fails before a device is made.
    const std::vector<std::string> arguments = TRY(launcherArguments(options, programs));
    TRY(createDevice(folder, options.deviceClass));
    // createDevice() has taken and released this same lock, so it cannot be held across that call.
    // Another program may have started the device in between, which is why the next line asks only
    // now.
    const Descriptor lock = TRY(lockFolder(folder));
    if (isDeviceRunning(folder)) return false;
    TRY(awaitLaunchersEnd(folder));  // one that is still stopping
    TRY(runLauncher(folder, programs, arguments));
    return true;
}

Result<void> stopDevice(const Path& folder, StopDevice how) {
    if (!isDeviceFolder(folder)) return noSuchDevice(folder);
    const Descriptor lock = TRY(lockFolder(folder));
    const Error error = askLauncher(folder, {{"op", op::stop}, {"now", how == StopDevice::now}}).error();
    // No connection means that no launcher is listening, yet one may still be ending, so the wait
    // below is needed in that case too.
    if (error && error.code != posix::notConnected) return error;
    return awaitLaunchersEnd(folder);
}

bool isDeviceRunning(const Path& folder) { return static_cast<bool>(connectToDevice(folder)); }

Result<Path> startedDevice() {
    const Path folder = TRY(existingDevice());
    // The answer false, for a device that runs already, is as good as true here.
    TRY(startDevice(folder));
    return folder;
}

Result<void> checkRights(const std::string& identifier) {
    // A bundle means that the launcher has recognized this program, and there is nothing to
    // explain.
    if (!kondu::LauncherLine::current()->self().bundle.empty()) return {};
    const Path& device = Device::current().folder;
    const std::string name = typedName(device);
    const auto known = askLauncher(device, {{"op", op::run}, {"identifier", identifier}});
    // Without an answer for this identifier the cause is not a different folder of programs, or
    // cannot be told, so no error is made up. With one, the message names the program that the
    // launcher would run.
    if (!known) return {};
    const Path program = Path(known->fields.get("program", "")).lexically_normal();
    return posixError(posix::notPermitted, "the device " + name + " was started from " +
                                               program.parent_path().native() +
                                               ", and gives rights only to the programs there. Use " +
                                               program.native() + ", or type `device stop " + quotedForShell(name) +
                                               "` first, and the next start takes the programs beside this one");
}
