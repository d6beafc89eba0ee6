#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "vuvidir/nearby/SFBLEDevice.h"

// What sessions hear of their BLE connection.

// A BLE connection has come up.
struct BLEConnectionReport {
    SFBLEDevice device;
    Date start;
    double seconds = 0;
};

// An envelope that has come over BLE, opened.
struct UnlockFrame {
    SFBLEDevice sender;
    Uuid sessionID;
    SDAutoUnlockSessionWrapper wrapper;
    bool wasEncrypted = false;

    // No stranger can have made it: the link is encrypted exactly when the messages are not.
    bool isProtected() const { return wasEncrypted || sender.encrypted; }
};
