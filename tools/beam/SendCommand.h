/*
 * Declares the parser that turns a send's arguments into a task.
 */
#pragma once

#include "tools/beam/Command.h"

Result<Task> parseSendCommand(Arguments arguments);
