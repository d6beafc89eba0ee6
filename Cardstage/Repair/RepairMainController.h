#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "RepairMainController" repairs a speaker of the account. Its user info holds "deviceIdentifier", which also chooses a
// test mode, "colorCode", "repairFlags", "sessionUUID" and "rssi".
ui::CardClasses repairCards();
