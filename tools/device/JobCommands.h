#pragma once

#include "platform/launch/ProgramEntry.h"

Result<void> jobListCommand(const Path& folder, Arguments arguments);
Result<void> jobRunCommand(const Path& folder, Arguments arguments);
