#include "tools/device/DeviceTool.h"

#include <algorithm>
#include <cstdio>

#include "platform/devices/Devices.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/RunProcess.h"
#include "platform/queues/Signals.h"
#include "platform/values/Text.h"
#include "tools/device/Command.h"

namespace {

constexpr int failureStatus = 1, usageStatus = 2;

std::string usageOf(const Command& command) {
    return std::string(trimmed(std::string(command.name) + " " + std::string(command.arguments)));
}

void printHelp(FILE* out) {
    std::fputs(
        "usage: device [--device DEVICE] COMMAND\n\n"
        "A device is a folder: given by its path, or by a plain name for one in your data folder.\n"
        "Without --device it is the one that QUOLM_DEVICE names, else your own.\n\n",
        out);
    for (const Command& command : allCommands())
        std::fprintf(out, "  %s\n      %s\n", usageOf(command).c_str(), std::string(command.summary).c_str());
}

const Command* takeCommand(Arguments& arguments) {
    for (const Command& command : allCommands()) {
        const std::vector<std::string> words = split(command.name, ' ');
        if (std::ranges::mismatch(words, arguments).in1 != words.end()) continue;
        arguments.erase(arguments.begin(), arguments.begin() + std::ssize(words));
        return &command;
    }
    return nullptr;
}

int report(const Command& command, const Result<void>& result) {
    std::fflush(stdout);
    if (result) return 0;
    if (result.error() == usageError()) {
        std::fprintf(stderr, "usage: device %s\n", usageOf(command).c_str());
        return usageStatus;
    }
    const Error& error = result.error();
    std::fprintf(stderr, "device: %s\n", (error.text.empty() ? error.description() : error.text).c_str());
    return failureStatus;
}

Result<void> runInProgram(const Command& command, const Path& folder, const Arguments& arguments) {
    Program::current().shared<Signals>()->listenToProcess();
    const Error error = launch::joinDevice().error();
    if (error && (error.code != posix::notConnected || command.needs == Command::Needs::runningDevice)) return error;
    return command.run(folder, arguments);
}

}  // namespace

int runDeviceTool(Arguments arguments) {
    const bool namesDevice = !arguments.empty() && arguments[0] == "--device";
    const std::optional<std::string> named = namesDevice ? takeOption(arguments, "--device") : std::nullopt;
    const Command* command = takeCommand(arguments);
    if (!command) {
        const bool asked = arguments == Arguments{"--help"} || arguments == Arguments{"help"};
        printHelp(asked ? stdout : stderr);
        return asked ? 0 : usageStatus;
    }

    const Result<Path> folder = named ? launch::deviceFolder(*named) : launch::deviceFolderFromEnvironment();
    if (!folder) return report(*command, folder.error());
    if (command->needs == Command::Needs::nothing) return report(*command, command->run(*folder, arguments));
    if (command->needs == Command::Needs::device)
        if (const Result<void> created = createDevice(*folder); !created) return report(*command, created);
    launch::runProcess("device", *folder,
                       [&] { Program::current().exit(report(*command, runInProgram(*command, *folder, arguments))); });
}
