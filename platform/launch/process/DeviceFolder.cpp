/*
 * Turns what a person types, or what the environment holds, into the absolute path of a device's
 * folder, and such a path back into a name for messages. deviceFolder() does the first and
 * typedName() the second; both lean on namedDevicesFolder(), so a plain name comes back as it was
 * typed. The errors built here end in a command to paste, hence the shell quoting.
 */
#include "platform/launch/process/DeviceFolder.h"

#include <cstdlib>

#include "platform/values/Text.h"

namespace launch {

Result<Path> homeFolder() {
    const char* home = std::getenv("HOME");
    if (!home || *home != '/') return posixError(posix::noSuchFile, "HOME does not name the user's folder");
    return Path(home);
}

Result<Path> namedDevicesFolder() {
    const char* setting = std::getenv("XDG_DATA_HOME");
    // A relative or empty XDG_DATA_HOME counts as unset. HOME matters just then: /home/u gives
    // /home/u/.local/share/vuvidir/devices.
    const Path data = setting && *setting == '/' ? Path(setting) : TRY(homeFolder()) / ".local/share";
    return data / "vuvidir/devices";
}

Result<Path> deviceFolder(std::string_view nameOrPath) {
    if (nameOrPath.empty()) return posixError(posix::invalidArgument, "a device's name cannot be empty");
    // The last two have no slash, but as names they would lead to the devices folder itself and
    // its parent.
    if (nameOrPath.find('/') == nameOrPath.npos && nameOrPath != "." && nameOrPath != "..")
        return TRY(namedDevicesFolder()) / nameOrPath;
    std::error_code problem;
    Path folder = std::filesystem::absolute(nameOrPath, problem);
    if (problem) return errnoError(problem.value(), nameOrPath);
    return folder;
}

Result<Path> deviceFolderFromEnvironment() {
    const char* named = std::getenv(deviceSetting);
    return deviceFolder(named && *named ? named : ownDeviceName);
}

bool isDeviceFolder(const Path& folder) { return access((folder / deviceMarkerName).c_str(), F_OK) == 0; }

std::string typedName(const Path& folder) {
    // Without a devices folder this compares with an empty path, which is no absolute path's
    // parent, so the whole path is shown.
    return folder.parent_path() == namedDevicesFolder().valueOr({}) ? folder.filename() : folder;
}

Error noSuchDevice(const Path& folder) {
    const std::string name = typedName(folder);
    return posixError(posix::noSuchFile,
                      name == ownDeviceName
                          ? "you have no device of your own yet; `device start` makes it"
                          : "there is no device " + name + "; `device start " + quotedForShell(name) + "` makes it");
}

Error deviceNotRunning(const Path& folder) {
    const std::string name = typedName(folder);
    return posixError(posix::notConnected, name == ownDeviceName
                                               ? "your own device is not running; `device start` starts it"
                                               : "the device " + name + " is not running; `device start " +
                                                     quotedForShell(name) + "` starts it");
}

}  // namespace launch
