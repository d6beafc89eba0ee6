#include "tools/device/PairCommands.h"

#include <csignal>
#include <set>

#include "platform/devices/Devices.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/kondu/Connection.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/RunProcess.h"
#include "platform/log/FileLog.h"
#include "platform/pairing/PairingControl.h"
#include "platform/pairing/PairingFile.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Signals.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/News.h"

namespace {

using pairing::Control;

constexpr double usualConfigureSeconds = 3;
constexpr Duration changeLimit = 30s;
constexpr Duration pairingLimit = 90s;  // by then one of the two has given the other up

// This process as a program of one device, with one request to its registry. Pairing needs two of them.
class RegistryVisit {
public:
    RegistryVisit(Engine& engine, const Path& folder, Semaphore answered)
        : device_(engine, folder), answered_(std::move(answered)) {}

    Device& device() { return device_; }
    std::string name() const { return ether::DeviceInfo::of(device_).name; }

    Result<void> join() {
        if (!isDeviceRunning(device_.folder)) return launch::deviceNotRunning(device_.folder);
        TRY(pairing::readRegistry(device_));  // while that fails, no courierd answers
        program_.publish<LogSink>(
            std::make_shared<FileLog>(FileLog::pathIn(device_.folder), FileLog::optionsFromEnvironment()));
        return program_.mainQueue->syncValue([this]() -> Result<void> {
            TRY(launch::joinDevice());
            program_.publish<Control>(
                kondu::Connection::toService(pairing::serviceName, program_.mainQueue)->remote<Control>());
            return {};
        });
    }

    void call(const std::function<void(Control&)>& request) {
        program_.mainQueue->sync([&] { request(*program_.find<Control>()); });
    }
    // A device that stops sends TERM to the programs that have joined it. The process has blocked its signals.
    void abortWhenTerminated() {
        program_.mainQueue->sync([this] {
            const auto signals = program_.shared<Signals>();
            terminations_ = signals->handle(SIGTERM, program_.mainQueue,
                                            [this] { program_.find<Control>()->abort("it was broken off"); });
            signals->listenToProcess();
        });
    }
    Control::Done reply() {
        return [this](const Error& error) {
            answer_ = error;
            if (error.domain == kondu::errorDomain) answer_->text = "the pairing service of " + name() + " was lost";
            answered_.signal();
        };
    }
    std::optional<Error> answer() {
        return program_.mainQueue->syncValue([this] { return answer_; });
    }

private:
    Device device_;
    const Semaphore answered_;
    std::optional<Error> answer_;
    Program program_{device_, "device", [](int status) { std::_Exit(status); }};
    Subscription terminations_;  // its handler needs the program
};

// The user's own device stands for all devices that have a name, so that a watch can be named without its phone.
std::vector<Path> registryFolders(const Path& folder) {
    std::set<Path> folders{folder};
    std::error_code absent;
    if (launch::deviceFolder(launch::ownDeviceName).valueOr({}) == folder)
        folders.insert(std::filesystem::directory_iterator(folder.parent_path(), absent), {});
    std::erase_if(folders, [](const Path& each) { return !launch::isDeviceFolder(each); });
    return {folders.begin(), folders.end()};
}

struct FoundPairing {
    Path folder;
    pairing::Pairing pairing;
};

Result<FoundPairing> findPairing(Engine& engine, const Path& folder, const std::string& peer) {
    const Path peerFolder = launch::deviceFolder(peer).valueOr({});
    const std::string folderID =
        launch::isDeviceFolder(peerFolder) ? ether::DeviceInfo::of(Device(engine, peerFolder)).id : "";
    std::vector<FoundPairing> found;
    for (const Path& each : registryFolders(folder))
        for (const pairing::Pairing& pairing : TRY(pairing::readRegistry(Device(engine, each))).pairings)
            if (pairing.profile.name == peer || equalIgnoringCase(pairing.peer, peer) || pairing.peer == folderID)
                found.push_back({each, pairing});
    if (found.empty()) return posixError(posix::noSuchFile, "there is no pairing with " + peer);
    if (found.size() > 1)
        return posixError(posix::invalidArgument,
                          "several pairings fit " + peer + "; give --device, or its identifier");
    return found.front();
}

Result<void> changePairing(const Path& folder, const Arguments& arguments,
                           void (Control::*change)(Uuid, Control::Done)) {
    const Arguments names = TRY(cli::operands(arguments, 1));
    ThreadEngine engine;
    const FoundPairing found = TRY(findPairing(engine, folder, names[0]));
    const Semaphore answered(engine);
    RegistryVisit visit(engine, found.folder, answered);
    TRY(visit.join());
    visit.call([&](Control& registry) { (registry.*change)(found.pairing.pairingID, visit.reply()); });
    const Result<void> awaited = awaitAnswer(answered, "courierd of " + visit.name());
    return visit.answer().value_or(awaited.error());
}

std::string_view standingOf(const pairing::Pairing& pairing) {
    if (!pairing.paired()) return "pairing";
    return pairing.archived ? "archived" : pairing.active ? "active" : "inactive";
}

}  // namespace

Result<void> pairCommand(const Path&, Arguments arguments) {
    const std::optional<std::string> configure = takeOption(arguments, "--configure");
    const std::optional<double> seconds = configure ? parseNumber<double>(*configure) : usualConfigureSeconds;
    const Arguments names = TRY(cli::operands(arguments));
    if (names.size() != 2 || !(seconds >= 0.0)) return cli::misuse();

    Signals::blockInProcess();
    ThreadEngine engine;
    const Semaphore answered(engine);
    RegistryVisit phone(engine, TRY(existingDevice(names[0])), answered);
    RegistryVisit watch(engine, TRY(existingDevice(names[1])), answered);
    if (phone.device().folder == watch.device().folder) return cli::misuse("these are not two devices");
    TRY(phone.join());
    TRY(watch.join());

    const Uuid code = phone.device().random.uuid();
    watch.call([&](Control& registry) { registry.pairWithPhone(code, watch.reply()); });
    phone.call([&](Control& registry) { registry.pairWithWatch(code, *seconds, phone.reply()); });
    phone.abortWhenTerminated();

    if (!answered.wait(fromSeconds(*seconds) + pairingLimit))
        return posixError(posix::timedOut,
                          "courierd of " + phone.name() + " and courierd of " + watch.name() + " do not answer");
    const bool phoneWasFirst = phone.answer().has_value();
    RegistryVisit &first = phoneWasFirst ? phone : watch, &second = phoneWasFirst ? watch : phone;
    Error error = *first.answer();
    // The other side may still be looking for the one that has given up.
    if (error && !second.answer()) second.call([&](Control& registry) { registry.abort(error.text); });
    answered.wait(changeLimit);
    if (!error) error = second.answer().value_or(posixError(posix::timedOut, second.name() + " does not answer"));

    const std::string both = phone.name() + " and " + watch.name();
    if (error) return posixError(posix::connectionAborted, both + " failed to pair: " + error.text);
    cli::printLine(both + " are paired.");
    return {};
}

Result<void> pairListCommand(const Path& folder, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const std::vector<Path> folders = registryFolders(folder);
    ThreadEngine engine;
    std::vector<std::string> lines;
    for (const Path& each : folders)
        for (const pairing::Pairing& pairing : TRY(pairing::readRegistry(Device(engine, each))).pairings)
            lines.push_back(formatText("%s%s %-9s %-11s %-8s %s",
                                       folders.size() > 1 ? cli::column(each.filename().native() + ":", 17) : "",
                                       cli::column(pairing.profile.name, 16), standingOf(pairing),
                                       pairing.profile.model, pairing.profile.systemVersion, pairing.peer));
    cli::printList(lines, "Nothing is paired.");
    return {};
}

Result<void> pairRemoveCommand(const Path& folder, Arguments arguments) {
    return changePairing(folder, arguments, &Control::remove);
}

Result<void> pairActivateCommand(const Path& folder, Arguments arguments) {
    return changePairing(folder, arguments, &Control::activate);
}

Result<void> pairArchiveCommand(const Path& folder, Arguments arguments) {
    return changePairing(folder, arguments, &Control::archive);
}
