#include "tools/device/PowerCommand.h"

#include "platform/devices/Devices.h"
#include "platform/log/Log.h"
#include "platform/power/PowerFacts.h"
#include "platform/power/SFPowerSource.h"
#include "platform/values/Text.h"

namespace {

void listPowerSources(const Path& folder) {
    const Device& device = Device::current();
    for (const SFPowerSource& source :
         isDeviceRunning(folder) ? allPowerSources(device) : std::vector{internalBattery(device)}) {
        const std::string name = source.partID.empty() ? source.name : source.name + " (" + source.partID + ")";
        const char* state = source.charging                         ? "charging"
                            : source.state == kSFPowerSourceStateAC ? "plugged in"
                                                                    : "on battery";
        cli::printLine(formatText("%s %3.0f%%   %-10s   %s", cli::column(name, 24), source.chargeLevel * 100, state,
                                  source.accessoryCategory.empty() ? source.type : source.accessoryCategory));
    }
}

}  // namespace

Result<void> powerCommand(const Path& folder, Arguments arguments) {
    if (arguments.empty()) {
        listPowerSources(folder);
        return {};
    }
    const std::optional<std::string> level = takeOption(arguments, "--level");
    const bool plugged = takeFlag(arguments, "--plugged"), unplugged = takeFlag(arguments, "--unplugged");
    TRY(cli::operands(arguments, 0));
    if (plugged && unplugged) return cli::misuse();
    if (level) {
        const int percent = parseNumber<int>(*level).value_or(-1);
        if (percent < 0 || percent > 100) return cli::misuse("the level is a whole number from 0 to 100");
        TRY(Facts().set(facts::batteryLevel, percent));
    }
    if (plugged || unplugged) TRY(Facts().set(facts::externalPower, plugged));
    return {};
}
