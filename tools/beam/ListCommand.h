/*
 * Declares the parser that turns the list command's arguments into a task.
 */
#pragma once

#include "tools/beam/Command.h"

Result<Task> parseListCommand(Arguments arguments);
