#pragma once

#include "tools/device/Command.h"

// Takes the passcode from standard input, since other users can read a process's arguments.
Result<void> passcodeCommand(const Path& folder, Arguments arguments);
