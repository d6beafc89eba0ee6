#include "tools/device/DeviceTool.h"

#include "platform/devices/Devices.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/RunProcess.h"
#include "platform/queues/Signals.h"
#include "tools/device/Command.h"
#include "tools/device/LifeCommands.h"

namespace {

constexpr std::string_view introduction =
    "usage: device [--device DEVICE] COMMAND\n\n"
    "A device is a folder: given by its path, or by a plain name for one in your data folder.\n"
    "Without --device it is the one that QUOLM_DEVICE names, else your own.";

Result<void> runInProgram(const DeviceCommand& command, const Path& folder, const Arguments& arguments) {
    Program::current().shared<Signals>()->listenToProcess();
    const Error error = launch::joinDevice().error();
    if (error && (error.code != posix::notConnected || command.needs >= DeviceCommand::Needs::runningDevice))
        return error;
    return command.run(folder, arguments);
}

}  // namespace

int runDeviceTool(Arguments arguments) {
    using Needs = DeviceCommand::Needs;
    const cli::Tool tool("device", introduction, allDeviceCommands());
    int status = 0;
    const std::optional<std::size_t> row = tool.takeCommandOrHelp(arguments, status);
    if (!row) return status;
    const DeviceCommand& command = allDeviceCommands()[*row];
    const auto report = [&](const Result<void>& result) { return tool.report(result, *row); };

    Result<Path> folder = existingDevice();
    const bool mayBeNew = command.needs == Needs::nothing || command.needs == Needs::newDevice;
    if (folder.error().code == posix::noSuchFile && mayBeNew) folder = launch::deviceFolderFromEnvironment();
    if (!folder) return report(folder.error());
    if (command.needs <= Needs::folder) return report(command.run(*folder, arguments));
    const bool isNew = !launch::isDeviceFolder(*folder);
    if (isNew && !mayBeNew) return report(launch::noSuchDevice(*folder));
    if (command.needs < Needs::runningDevice) {
        if (const Result<void> created = createDevice(*folder); !created) return report(created);
        if (isNew) tellOfNewDevice(*folder);
    }
    const auto run = [&] { Program::current().exit(report(runInProgram(command, *folder, arguments))); };
    launch::runProcess("device", *folder, [&] {
        command.needs == Needs::freeMainQueue ? Program::current().makeQueue("command")->async(run) : run();
    });
}
