#include "Daemon/paired-unlock/lock/Wrist.h"

#include "platform/log/Log.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/DeviceFacts.h"

bool WatchWrist::inPosition() const { return Facts().get(facts::wrist) == "on"; }

bool WatchWrist::hasMoved() const { return Facts().get(facts::wristMoved); }

bool WatchWrist::detectsWrist() const { return Facts().get(facts::wrist) != "undetected"; }

std::string SDUnlockWakeGestureRecord::description() const {
    return formatText("<SDUnlockWakeGestureRecord: %p, date:%@, on wrist:%@>", this, date, onWrist ? "YES" : "NO");
}
