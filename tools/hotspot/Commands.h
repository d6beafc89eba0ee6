#pragma once

#include "tools/cli/TaskCommands.h"

std::variant<Task, int> parseHotspotCommandLine(Arguments arguments);

// The hotspots of the user's other devices.
Result<Task> parseSourceList(Arguments arguments);
Result<Task> parseJoin(Arguments arguments);

// This device's Wi-Fi.
Result<Task> parseLeave(Arguments arguments);
Result<Task> parseOn(Arguments arguments);
Result<Task> parseOff(Arguments arguments);
Result<Task> parseStatus(Arguments arguments);
Result<Task> parsePassword(Arguments arguments);
Result<Task> parseRemember(Arguments arguments);
Result<Task> parseForget(Arguments arguments);
