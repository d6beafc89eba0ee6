#include "tools/air/LayoutCommands.h"

#include "platform/values/Text.h"
#include "tools/air/LayoutText.h"
#include "tools/air/Onlooker.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

namespace {

namespace directory = ether::directory;
using ether::DeviceID;

// Makes the request of the devices that are named, at most two; the others are empty.
Result<void> changeLayout(const Arguments& names, auto requestFor) {
    Onlooker onlooker;
    std::vector<DeviceID> devices = TRY(onlooker.resolve(TRY(cli::operands(names))));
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
    if (!arguments.empty()) return cli::misuse();
    for (const std::string& line : describeLayout(TRY(Onlooker().askDirectory(directory::List{}))))
        Terminal::current()->print(line);
    return {};
}

Result<void> distanceCommand(Arguments arguments) {
    const auto metres = arguments.size() == 3 ? parseNumber<double>(arguments.back()) : std::nullopt;
    if (!metres) return cli::misuse();
    arguments.pop_back();
    return changeLayout(arguments, [&](DeviceID a, DeviceID b) { return directory::SetDistance{{a, b, *metres}}; });
}

Result<void> cutCommand(Arguments arguments) {
    std::optional<ether::ServiceID> only;
    if (const auto name = takeOption(arguments, "--only")) only = TRY(serviceToCut(*name));
    if (arguments.empty() || arguments.size() > 2) return cli::misuse();
    return changeLayout(arguments, [&](DeviceID a, DeviceID b) { return directory::AddCut{{a, b, only}}; });
}

Result<void> joinCommand(Arguments arguments) {
    if (arguments.size() > 2) return cli::misuse();
    return changeLayout(arguments, [](DeviceID a, DeviceID b) { return directory::Join{a, b}; });
}

Result<void> forgetCommand(Arguments arguments) {
    if (arguments.size() != 1) return cli::misuse();
    return changeLayout(arguments, [](DeviceID device, DeviceID) { return directory::Forget{device}; });
}
