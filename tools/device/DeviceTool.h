#pragma once

#include "platform/launch/ProgramEntry.h"

// `device [--device DEVICE] COMMAND ...`. Answers the exit status, unless the command ends the process itself.
int runDeviceTool(Arguments arguments);
