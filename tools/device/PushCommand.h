#pragma once

#include "platform/launch/ProgramEntry.h"

Result<void> pushCommand(const Path& folder, Arguments arguments);
