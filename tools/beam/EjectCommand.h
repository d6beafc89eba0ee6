/*
 * Turns the arguments of the eject command into a task.
 */
#pragma once

#include "tools/beam/Command.h"

Result<Task> parseEjectCommand(Arguments arguments);
