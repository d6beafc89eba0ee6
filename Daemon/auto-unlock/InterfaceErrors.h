#pragma once

#include "platform/values/Error.h"

// The error of an attempt while a radio is off, and whether the lock screen is still to show it: five times for each
// radio, and then no more, also after a restart. Lives on the session manager's queue.
class InterfaceErrors {
public:
    struct Radios {
        bool bluetooth, wifi;
    };

    InterfaceErrors();

    bool presentedWiFiError() const { return wifi_.presented; }
    bool shouldShowErrorForBluetoothEnabled(bool enabled) { return !enabled && bluetooth_.shouldShow(); }
    bool shouldShowErrorForWiFiEnabled(bool enabled) { return !enabled && wifi_.shouldShow(); }
    void handleBluetoothPowerChanged(bool enabled);

    static Error errorFor(Radios radios, bool shown);  // no error while both are on

private:
    struct Count {
        std::string_view defaultsKey, presentedLine, countFormat;
        int shown = 0;
        bool presented = false;

        bool shouldShow();
        void savePresented(bool value);
    };

    Count bluetooth_{"AutoUnlockPresentedBluetoothError", "Already presented Bluetooth off error",
                     "Bluetooth error count: %d"};
    Count wifi_{"AutoUnlockPresentedWiFiError", "Already presented Wi-Fi off error", "WiFi error count: %d"};
};
