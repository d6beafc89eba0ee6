#include "Daemon/auto-unlock/InterfaceErrors.h"

#include "Daemon/status/Preferences.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFAutoUnlockErrors.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr int showingsMax = 5;

struct RadioError {
    InterfaceErrors::Radios radios;
    autoUnlockCode::Code code;
    std::string_view text, textInWLANRegion;
};

constexpr RadioError radioErrors[] = {
    {{true, false}, autoUnlockCode::wifiOff, "UNLOCK_WIFI_DISABLED", "UNLOCK_WLAN_DISABLED"},
    {{false, true}, autoUnlockCode::bluetoothOff, "UNLOCK_BLUETOOTH_DISABLED", "UNLOCK_BLUETOOTH_DISABLED"},
    {{false, false},
     autoUnlockCode::wifiAndBluetoothOff,
     "UNLOCK_WIFI_BLUETOOTH_DISABLED",
     "UNLOCK_WLAN_BLUETOOTH_DISABLED"},
};

}  // namespace

InterfaceErrors::InterfaceErrors() {
    for (Count* count : {&bluetooth_, &wifi_})
        count->presented = Defaults(daemonDefaultsDomain).boolean(count->defaultsKey).value_or(false);
}

void InterfaceErrors::handleBluetoothPowerChanged(bool enabled) {
    auto_unlock_log.notice("Bluetooth power changed (interface on: %@)", enabled);
    if (!enabled) return;
    bluetooth_.shown = 0;
    bluetooth_.savePresented(false);
}

Error InterfaceErrors::errorFor(Radios radios, bool shown) {
    for (const RadioError& row : radioErrors) {
        if (row.radios.bluetooth != radios.bluetooth || row.radios.wifi != radios.wifi) continue;
        return autoUnlockError(row.code,
                               SFLocalizedStringForKey(SFIsFennamoorDevice() ? row.textInWLANRegion : row.text),
                               {{SDAutoUnlockShowScreenLockErrorKey, shown}});
    }
    return {};
}

bool InterfaceErrors::Count::shouldShow() {
    if (presented) {
        auto_unlock_log.notice(presentedLine);
    } else if (shown >= showingsMax) {
        savePresented(true);
    } else {
        auto_unlock_log.notice(countFormat, ++shown);
    }
    return !presented;
}

void InterfaceErrors::Count::savePresented(bool value) {
    presented = value;
    if (const Error error = Defaults(daemonDefaultsDomain).set(defaultsKey, value).error())
        auto_unlock_log.error("Failed to save %{public}@: %@", defaultsKey, error);
}
