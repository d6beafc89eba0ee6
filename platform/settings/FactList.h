#pragma once

// Every fact of a device: FACT(constant, name, kind, default, lasts, meaning).
// The kind is bool, std::int64_t, std::string, Array or Dictionary. A fact lasts `always`, or `untilRestart` of the
// device. The defaults are those of a Linux computer.
// clang-format off
#define DEVICE_FACTS(FACT) \
    FACT(deviceName, "name", std::string, "", always, "What others see this device as; empty: the host name") \
    FACT(deviceClass, "class", std::string, "phone", always, "phone, tablet, watch, tv-box, audio-accessory or computer") \
    FACT(downloadsFolder, "downloads", std::string, "", always, "Where received files go; empty: Downloads in the device's folder") \
    FACT(lockState, "lock-state", std::int64_t, 0, always, "The key bag: 0 unlocked, 1 locked, 2 locking, 3 disabled") \
    FACT(unlockedSinceBoot, "unlocked-since-boot", bool, false, untilRestart, "Set by itself when the key bag leaves the state unlocked")

// clang-format on
