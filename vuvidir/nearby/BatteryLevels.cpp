#include "vuvidir/nearby/BatteryLevels.h"

BatteryLevels BatteryLevels::of(const SFDevice& device) {
    BatteryLevels levels;
    for (const SFBatteryInfo& battery : device.batteryInfo) {
        double& level = battery.batteryType == SFBatteryInfo::typeLeft    ? levels.left
                        : battery.batteryType == SFBatteryInfo::typeRight ? levels.right
                                                                          : levels.ofCase;
        level = battery.batteryState == SFBatteryInfo::charging ? battery.batteryLevel : -battery.batteryLevel;
    }
    return levels;
}
