#include "Daemon/auto-unlock/AttemptCircumstances.h"

#include <ctime>

#include "platform/power/SystemActivity.h"
#include "platform/queues/Program.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/Logs.h"

AttemptCircumstances AttemptCircumstances::now() {
    return {.connectedBluetoothDevices = SDAutoUnlockConnectedBluetoothDevices(),
            .timeSinceLastMachineWake = static_cast<std::int64_t>(SDAutoUnlockTimeIntervalSinceLastWake()),
            .lastSleepType = SDAutoUnlockLastSleepType()};
}

Dictionary AttemptCircumstances::results() const {
    return {{SDAutoUnlockManagerMetricConnectedBluetoothDevicesKey, connectedBluetoothDevices},
            {SDAutoUnlockManagerMetricTimeSinceLastWakeKey, timeSinceLastMachineWake},
            {SDAutoUnlockManagerMetricLastSleepTypeKey, lastSleepType}};
}

Dictionary AttemptCircumstances::baseResultsDictionaryForError(const Error& error) const {
    Dictionary all = results();
    all.merge({{SDAutoUnlockManagerMetricSuccessKey, false},
               {SDAutoUnlockManagerMetricErrorDomainKey, error.domain},
               {SDAutoUnlockManagerMetricErrorCodeKey, error.code},
               {SDAutoUnlockManagerMetricErrorStringKey, error.text}});
    return all;
}

double SDAutoUnlockTimeIntervalSinceLastWake() {
    const std::optional<Date> wake = SystemWakes::current()->lastWakeTime();
    if (!wake) return 0;
    auto_unlock_log.notice("Last machine wake date %@", SDAutoUnlockStandardLogDate(*wake));
    return Program::current().engine.wallTime().secondsSince(*wake);
}

std::string SDAutoUnlockStandardLogDate(Date date) {
    const auto seconds = static_cast<std::time_t>(date.since1970);
    std::tm local{};
    ::localtime_r(&seconds, &local);
    char text[64];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S %Z", &local)};
}
