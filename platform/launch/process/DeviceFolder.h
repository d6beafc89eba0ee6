#pragma once

#include "platform/values/Files.h"

// Where devices are, and the files that make a folder one.
namespace launch {

inline constexpr const char* deviceSetting = "QUOLM_DEVICE";
inline constexpr std::string_view ownDeviceName = "own";

inline constexpr const char* deviceMarkerName = ".device";
inline constexpr const char* socketName = "launcher.sock";
inline constexpr const char* launcherLockName = "launcher.lock";  // held for as long as the launcher runs
inline constexpr const char* outputName = "output.log";           // what started programs print

Result<Path> homeFolder();
Result<Path> namedDevicesFolder();  // in the user's data folder

// An absolute path. A plain name is a folder in namedDevicesFolder(); what has a slash is a path.
Result<Path> deviceFolder(std::string_view nameOrPath);
Result<Path> deviceFolderFromEnvironment();  // the user's own unless QUOLM_DEVICE names one

bool isDeviceFolder(const Path& folder);
std::string typedName(const Path& folder);  // as a command line takes it: a plain name where that is enough
Error noSuchDevice(const Path& folder);
Error deviceNotRunning(const Path& folder);

}  // namespace launch
