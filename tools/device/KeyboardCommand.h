#pragma once

#include "platform/launch/ProgramEntry.h"
#include "platform/values/Result.h"

Result<void> keyboardLearnCommand(const Path& folder, Arguments arguments);
