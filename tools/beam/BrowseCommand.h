/*
 * Turns the arguments of the browse command into a task.
 */
#pragma once

#include "tools/beam/Command.h"

Result<Task> parseBrowseCommand(Arguments arguments);
