#include "tools/air/LayoutCommands.h"

#include "platform/values/Text.h"
#include "tools/air/LayoutText.h"
#include "tools/air/Onlooker.h"
#include "tools/cli/Commands.h"

namespace {

namespace directory = ether::directory;
using ether::DeviceID;

// Makes the request of the devices that are named, at most two; the others are empty.
Result<void> changeLayout(const Arguments& names, auto requestFor) {
    Onlooker onlooker;
    std::vector<DeviceID> devices = TRY(onlooker.resolve(names));
    devices.resize(2);
    return onlooker.askDirectory(requestFor(devices[0], devices[1])).error();
}

Result<ether::ServiceID> serviceToCut(const std::string& name) {
    std::vector<std::string> names;
    for (int number = static_cast<int>(ether::ServiceID::air); number <= UINT8_MAX; ++number) {
        const auto service = static_cast<ether::ServiceID>(number);
        if (ether::serviceName(service).empty()) continue;
        if (names.emplace_back(ether::serviceName(service)) == name) return service;
    }
    return cli::misuse("there is no service " + name + "; the services are " + join(names, ", "));
}

}  // namespace

Result<void> listCommand(Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    cli::printList(describeLayout(TRY(Onlooker().askDirectory(directory::List{}))),
                   "There are no devices. `device start NAME` makes one.");
    return {};
}

Result<void> distanceCommand(Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 3));
    const auto metres = parseNumber<double>(arguments.back());
    if (!metres) return cli::misuse();
    arguments.pop_back();
    return changeLayout(arguments, [&](DeviceID a, DeviceID b) { return directory::SetDistance{{a, b, *metres}}; });
}

Result<void> cutCommand(Arguments arguments) {
    std::optional<ether::ServiceID> only;
    if (const auto name = takeOption(arguments, "--only")) only = TRY(serviceToCut(*name));
    arguments = TRY(cli::operands(arguments, 1, 2));
    return changeLayout(arguments, [&](DeviceID a, DeviceID b) { return directory::AddCut{{a, b, only}}; });
}

Result<void> joinCommand(Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 0, 2));
    return changeLayout(arguments, [](DeviceID a, DeviceID b) { return directory::Join{a, b}; });
}

Result<void> forgetCommand(Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    return changeLayout(arguments, [](DeviceID device, DeviceID) { return directory::Forget{device}; });
}
