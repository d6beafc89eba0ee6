#include "tools/air/SimulateCommand.h"

#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/RunProcess.h"
#include "platform/settings/DeviceFacts.h"
#include "tools/air/Onlooker.h"
#include "tools/air/ThingSignIn.h"
#include "tools/air/things/Kinds.h"
#include "tools/cli/Terminal.h"

namespace {

// The neighbourhood knows no folders: it is the device that goes by that name on this machine, or that of QUOLM_DEVICE.
Result<Path> folderOfDevice(const std::string& name, const ether::DeviceID& identifier) {
    for (const Result<Path>& folder : {launch::deviceFolder(name), launch::deviceFolderFromEnvironment()})
        if (folder && launch::isDeviceFolder(*folder) &&
            Facts(Device(Program::current().engine, *folder)).get(facts::deviceID) == identifier)
            return *folder;
    return posixError(posix::noSuchFile, "cannot find the folder of " + name + "; name it in QUOLM_DEVICE");
}

// As a program of that device, so that its other programs hear of the change.
Result<void> enterAsPaired(const Path& folder, const std::vector<bluetooth::PairedThing>& things) {
    Device device(Program::current().engine, folder);
    Program visitor(device, "air");
    return visitor.mainQueue->syncValue([&]() -> Result<void> {
        TRY(launch::joinDevice());
        for (const bluetooth::PairedThing& thing : things) TRY(bluetooth::PairedThings().add(thing));
        return {};
    });
}

}  // namespace

Result<void> simulateCommand(Arguments arguments) {
    const std::optional<std::string> near = takeOption(arguments, "--near"), name = takeOption(arguments, "--name");
    if (arguments.empty()) {
        cli::printLines(things::describeKinds());
        Program::current().exit(EXIT_SUCCESS);
        return {};
    }
    const things::Kind& kind = *TRY(things::kindNamed(arguments[0]));
    const Arguments options(arguments.begin() + 1, arguments.end());
    TRY(cli::checkValues(kind.options, options));
    if (!near) return cli::misuse("say with --near beside which device it lies");
    const ether::DeviceID device = TRY(Onlooker().resolve({*near})).front();

    const auto simulation = std::make_shared<things::Simulation>(things::Body::Setting{
        name.value_or(std::string(kind.usualName)), device,
        [=](const auto& paired) -> Result<void> { return enterAsPaired(TRY(folderOfDevice(*near, device)), paired); },
        signThingIn});
    Program::current().publish<things::Simulation>(simulation);
    return simulation->start(kind, options, things::Simulation::TakesLines{mayReadStandardInput()});
}
