#pragma once

#include "platform/values/Files.h"

// Making, starting and stopping real devices. A device is a folder (platform/launch/process/DeviceFolder.h) and, while
// it runs, a launcher. These calls block the thread, and need no Program.

struct DeviceOptions {
    std::vector<Path> manifestFolders;  // none: "manifests" beside the running program
    std::optional<int> untilExitOf;     // the device stops when this process has ended
    std::optional<std::string> deviceClass;
};

// Unless the folder is a device already: makes it one, with the default profile. Refuses one that holds other things.
// A new device is called like its folder, but for the user's own, which goes by the machine's name. With a class it
// gets that class's facts, and one of another class is refused.
Result<void> createDevice(const Path& folder, const std::optional<std::string>& deviceClass = {});

// What a person means by a device's path, its folder's name or the name that others see. The user's own need not be
// there yet. An error names the one that was probably meant.
Result<Path> existingDevice(const std::string& nameOrPath);
Result<Path> existingDevice();  // the one that the environment names, else the user's own

// Creates the device if need be. Answers whether it was started; false: it was running.
Result<bool> startDevice(const Path& folder, const DeviceOptions& options = {});

// Returns when the launcher and its programs have ended. `now`: no time between the announcement and TERM.
enum class StopDevice { gently, now };
Result<void> stopDevice(const Path& folder, StopDevice how = StopDevice::gently);

bool isDeviceRunning(const Path& folder);

// existingDevice(), started if need be:
// `runProgram(argc, argv, startBeam, startedDevice)`.
Result<Path> startedDevice();

// For a program that has joined a device: fails when that knows the program by this identifier, but was started from
// another folder, and so gives this copy no rights. The error says what to do.
Result<void> checkRights(const std::string& identifier);
