#pragma once

#include "platform/values/Error.h"

// How the computer was at the start of an attempt, for the metrics.
struct AttemptCircumstances {
    static AttemptCircumstances now();

    std::int64_t connectedBluetoothDevices = 0;
    std::int64_t timeSinceLastMachineWake = -1;  // seconds
    std::int64_t lastSleepType = 0;

    Dictionary results() const;
    Dictionary baseResultsDictionaryForError(const Error& error) const;
};

double SDAutoUnlockTimeIntervalSinceLastWake();  // 0 when no wake is known

// The platform tells neither of the two.
inline std::int64_t SDAutoUnlockConnectedBluetoothDevices() { return 0; }
inline std::int64_t SDAutoUnlockLastSleepType() { return 0; }
inline std::string_view SDAutoUnlockSleepTypeToString(std::int64_t) { return "UnknownSleepType"; }

std::string SDAutoUnlockStandardLogDate(Date date);  // in local time: "2026-01-31 09:00:00 CET"
