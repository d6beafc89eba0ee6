#pragma once

#include "platform/launch/ProgramEntry.h"

// The `account-server` command. Answers its exit status, unless it serves.
int runAccountServerTool(Arguments arguments);
