#include "tools/device/LifeCommands.h"

#include <algorithm>
#include <set>

#include "platform/devices/Devices.h"
#include "platform/ether/CourierState.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/LineSocket.h"
#include "platform/launch/process/Spawn.h"
#include "platform/log/Log.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/DynamicStore.h"
#include "platform/values/Text.h"

namespace {

constexpr Duration introductionLimit = 5s, introductionPause = 10ms;

enum class MayBeNew { no, yes };

Result<Path> chosenDevice(const Path& fallback, const Arguments& arguments, MayBeNew mayBeNew) {
    const Arguments names = TRY(cli::operands(arguments, 0, 1));
    if (names.empty()) return fallback;
    if (names[0].starts_with('-')) return cli::misuse("no device has a name that begins with a dash");
    const Result<Path> existing = existingDevice(names[0]);
    const bool isNew = existing.error().code == posix::noSuchFile && mayBeNew == MayBeNew::yes;
    return isNew ? launch::deviceFolder(names[0]) : existing;
}

std::string identifierOf(const Path& folder) {
    ThreadEngine engine;
    const Device device(engine, folder);
    return Facts(device).get(facts::deviceID);
}

// The neighbourhood takes a device and its copy for one, and what is sent to one may reach the other.
void warnOfRunningCopies(const Path& device) {
    const std::string identifier = identifierOf(device);
    const Path siblings = (device / "").parent_path().parent_path();
    std::error_code problem;
    for (const auto& entry : std::filesystem::directory_iterator(siblings, problem)) {
        const Path& other = entry.path();
        if (!launch::isDeviceFolder(other) || equivalent(other, device, problem)) continue;
        if (identifierOf(other) != identifier || !isDeviceRunning(other)) continue;
        cli::printError(
            formatText("%s runs too and has the same identifiers: each misses what reaches the other. "
                       "In the copy, `device unset` device-id, bluetooth-id and bluetooth-address.",
                       other));
    }
}

Result<std::vector<std::pair<int, std::string>>> runningPrograms(const Path& folder) {
    const launch::Message answer = TRY(launch::askLauncher(folder, {{"op", launch::op::programs}}));
    std::vector<std::pair<int, std::string>> programs;
    for (const Value& entry : answer.fields.get("programs", Array{})) {
        const Dictionary program = entry.to<Dictionary>().value_or(Dictionary{});
        programs.emplace_back(program.get("process", 0), program.get("identifier", ""));
    }
    return programs;
}

// So that `air list` and the other devices know of it when the tool ends, or the user knows why they don't. Only
// courierd introduces a device.
void awaitIntroduction(const Path& folder) {
    ThreadEngine engine;
    const Device device(engine, folder);
    const Instant limit = engine.now() + introductionLimit;
    const auto isCourier = [](const auto& program) { return program.second == "com.velmar.courierd"; };
    while (engine.now() < limit && DynamicStore(device).copy(ether::introducedKey).isNull() &&
           std::ranges::any_of(runningPrograms(folder).valueOr({}), isCourier))
        Semaphore(engine).wait(introductionPause);
    if (const auto refusal = DynamicStore(device).copy(ether::introducedKey).to<std::string>())
        cli::printError("No other device sees this one, since " + *refusal + ".");
}

}  // namespace

void tellOfNewDevice(const Path& folder) {
    const bool isUsersOwn = launch::deviceFolder(launch::ownDeviceName).valueOr({}) == folder;
    cli::printLine(isUsersOwn ? "Made your own device." : "Made the new device " + folder.filename().native() + ".");
}

Result<void> startCommand(const Path& folder, Arguments arguments) {
    DeviceOptions options;
    while (const auto manifests = takeOption(arguments, "--manifests")) options.manifestFolders.push_back(*manifests);
    if (const auto process = takeOption(arguments, "--until-exit-of")) {
        options.untilExitOf = parseNumber<int>(*process);
        if (!options.untilExitOf) return cli::misuse();
    }
    options.deviceClass = takeOption(arguments, "--class");
    if (const auto classes = split(facts::deviceClass.words, ' ');
        options.deviceClass && !std::ranges::count(classes, *options.deviceClass))
        return cli::misuse("there is no class " + *options.deviceClass + "; the classes are " + join(classes, ", "));
    const Path device = TRY(chosenDevice(folder, arguments, MayBeNew::yes));
    const bool isNew = !launch::isDeviceFolder(device);
    const bool started = TRY(startDevice(device, options));
    if (isNew) tellOfNewDevice(device);
    if (!started) return posixError(posix::already, "the device " + launch::typedName(device) + " is running already");
    warnOfRunningCopies(device);
    awaitIntroduction(device);
    return {};
}

Result<void> stopCommand(const Path& folder, Arguments arguments) {
    const StopDevice how = takeFlag(arguments, "--now") ? StopDevice::now : StopDevice::gently;
    const Path device = TRY(chosenDevice(folder, arguments, MayBeNew::no));
    if (how == StopDevice::gently && isDeviceRunning(device))
        cli::printLine("The device stops. Its programs have 3 seconds to end.");
    return stopDevice(device, how);
}

Result<void> listCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    std::error_code absent;
    const std::set<Path> folders(std::filesystem::directory_iterator(TRY(launch::namedDevicesFolder()), absent), {});
    std::vector<std::string> lines;
    for (const Path& device : folders)
        if (launch::isDeviceFolder(device))
            lines.push_back(formatText("%s %s  %s", cli::column(device.filename(), 16),
                                       isDeviceRunning(device) ? "running" : "stopped", device));
    cli::printList(lines, "There are no devices. `device start NAME` makes one.");
    return {};
}

Result<void> programsCommand(const Path& folder, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    std::vector<std::string> lines;
    for (const auto& [process, identifier] : TRY(runningPrograms(folder)))
        lines.push_back(formatText("%7d %s", process, identifier));
    cli::printList(lines, "Nothing runs.");
    return {};
}

Result<void> runCommand(const Path& folder, Arguments arguments) {
    if (arguments.empty() || arguments[0].empty()) return cli::misuse("run takes a program's identifier");
    const auto answer = TRY(launch::askLauncher(folder, {{"op", launch::op::run}, {"identifier", arguments[0]}}));
    Arguments line = textsIn(answer.fields.at("arguments"));
    line.insert(line.begin(), answer.fields.get("program", ""));
    line.insert(line.end(), arguments.begin() + 1, arguments.end());
    setenv(launch::deviceSetting, folder.c_str(), true);
    execv(line[0].c_str(), launch::nullTerminated(line).data());
    return errnoError(errno, line[0]);
}
